import { once } from 'node:events'
import type { AddressInfo, Socket } from 'node:net'
import { type Area, answerTo, type DeviceMemory, modbusDevice } from './modbus-device.ts'

/** A device that a test can fill with values, observe and silence. */
export class TestDevice implements DeviceMemory {
  /** The values by address, such as "hr:100". Requests for other addresses are refused. */
  readonly places = new Map<string, number>()
  /** What was written, in order, as "hr:100 = 7". */
  readonly written: string[] = []
  /** The requests that came: "3:100+10" reads ten registers from 100. */
  readonly requests: string[] = []
  /** A request is carried out only once this has completed. */
  gate: (request: Buffer) => Promise<void> | undefined = () => undefined
  readonly #links = new Set<Socket>()
  readonly #server = modbusDevice((request) => this.respond(request))

  constructor() {
    this.#server.on('connection', (link) => {
      this.#links.add(link)
      link.on('close', () => this.#links.delete(link))
    })
  }

  /** How many masters are connected. */
  get links(): number {
    return this.#links.size
  }

  respond = async (request: Buffer): Promise<Buffer> => {
    this.requests.push(`${request.readUInt8(0)}:${request.readUInt16BE(1)}+${request.readUInt16BE(3)}`)
    await this.gate(request)
    return answerTo(request, this)
  }

  read(area: Area, offset: number): number | undefined {
    return this.places.get(`${area}:${offset}`)
  }

  write(area: Area, offset: number, value: number): boolean {
    const address = `${area}:${offset}`
    if (!this.places.has(address)) return false
    this.places.set(address, value)
    this.written.push(`${address} = ${value}`)
    return true
  }

  fill(area: Area, start: number, ...values: number[]): void {
    for (const [index, value] of values.entries()) this.places.set(`${area}:${start + index}`, value)
  }

  async listen(port = 0): Promise<number> {
    this.#server.listen(port, '127.0.0.1')
    await once(this.#server, 'listening')
    return this.port
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port
  }

  /** Sends bytes that nobody has asked for. */
  babble(...bytes: number[]): void {
    for (const link of this.#links) link.write(Buffer.from(bytes))
  }

  dropLinks(): void {
    for (const link of this.#links) link.destroy()
  }

  close(): void {
    this.dropLinks()
    this.#server.close()
  }
}
