import type { DriverDiagnostics, DriverWriteItem, DriverWriteResult } from '@zelmora/plugin-api'
import { parseAddress } from '@zelmora/project-schema'
import { exceptionName, messageOf, modbusCause } from './modbus-failure.ts'
import type { ModbusLink, ModbusSettings } from './modbus-link.ts'
import { encodeRegisters } from './register-codec.ts'

interface WritingParts {
  settings: ModbusSettings
  link: ModbusLink
  diagnostics: DriverDiagnostics
}

/** Writes values to one device. */
export class Writing {
  readonly #parts: WritingParts
  /**
   * By register, the last write to one of its bits that waits until the register can be read. Later writes to the
   * register wait for it.
   */
  readonly #waitingBits = new Map<number, Promise<void>>()

  constructor(parts: WritingParts) {
    this.#parts = parts
  }

  /** All writes enter the queue at once, so that they take effect in the order in which they were asked for. */
  write(items: readonly DriverWriteItem[], startBefore: number): Promise<DriverWriteResult[]> {
    return Promise.all(items.map((item) => this.#write(item, startBefore)))
  }

  async #write(item: DriverWriteItem, startBefore: number): Promise<DriverWriteResult> {
    const { diagnostics, link } = this.#parts
    const { id } = item
    try {
      const send = this.#prepareWrite(item, startBefore)
      const earlier = this.#waitBefore(item, startBefore)
      if (earlier) await earlier
      await link.queue.run(send)
      diagnostics.writes += 1
      return { id, ok: true }
    } catch (failure) {
      diagnostics.errors += 1
      return { id, ok: false, error: exceptionName(failure) ? modbusCause(failure) : messageOf(failure) }
    }
  }

  /** What a write has to wait for before it enters the queue, or `undefined`. */
  #waitBefore({ address }: DriverWriteItem, startBefore: number): Promise<void> | undefined {
    const { link } = this.#parts
    const { area, bit, offset } = parseAddress(address)
    const earlier = area === 'hr' ? this.#waitingBits.get(offset) : undefined
    if (bit === undefined || (!earlier && link.isReadable)) return earlier
    const wait = (earlier ?? Promise.resolve())
      .then(() => link.untilReadable(area, offset, 1, startBefore))
      .finally(() => {
        if (this.#waitingBits.get(offset) === wait) this.#waitingBits.delete(offset)
      })
    this.#waitingBits.set(offset, wait)
    return wait
  }

  /** Makes the request for a write. Fails for every write that can be refused without asking the device. */
  #prepareWrite({ address, dataType, value }: DriverWriteItem, startBefore: number): () => Promise<void> {
    const { link, settings } = this.#parts
    const { area, bit, offset } = parseAddress(address)
    if (value === null || value === undefined) throw new Error('Refusing to write an empty (null) value')
    if (area === 'coil') return () => link.writeCoil(offset, Boolean(value), startBefore)
    if (area !== 'hr') throw new Error(`Area ${area} is read-only`)
    if (bit !== undefined) {
      return async () => {
        const [word = 0] = await link.read('hr', offset, 1, startBefore)
        const mask = 1 << bit
        await link.writeRegisters(offset, [value ? word | mask : word & ~mask], startBefore)
      }
    }
    const type = dataType === 'bool' ? 'uint16' : dataType
    const words = encodeRegisters(Number(value), type, settings.params.byteOrder)
    return () => link.writeRegisters(offset, words, startBefore)
  }
}
