import { createServer, type Server, type Socket } from 'node:net'

export type Area = 'coil' | 'di' | 'ir' | 'hr'

/** What a device holds, by area and offset. */
export interface DeviceMemory {
  /** The value of a register or bit; `undefined` where there is none. */
  read(area: Area, offset: number): number | undefined
  /** Writes a value. Answers whether there is such a place, and the value fits it. */
  write(area: Area, offset: number, value: number): boolean
}

const READ_AREAS: ReadonlyMap<number, Area> = new Map([
  [1, 'coil'],
  [2, 'di'],
  [3, 'hr'],
  [4, 'ir'],
])
const ILLEGAL_FUNCTION = 1
const ILLEGAL_ADDRESS = 2
const HEADER_LENGTH = 7

/** Answers a request. Both are without the frame of a telegram. */
export type Responder = (request: Buffer, unitId?: number) => Buffer | Promise<Buffer>

/** A Modbus TCP device. */
export function modbusDevice(respond: Responder): Server {
  return createServer((socket) => {
    let received = Buffer.alloc(0)
    socket.setNoDelay()
    socket.on('error', () => socket.destroy())
    socket.on('data', (data) => {
      received = Buffer.concat([received, data])
      while (received.length >= HEADER_LENGTH) {
        const end = 6 + received.readUInt16BE(4)
        if (received.length < end) return
        void answer(socket, received.subarray(0, end), respond)
        received = received.subarray(end)
      }
    })
  })
}

async function answer(socket: Socket, frame: Buffer, respond: Responder): Promise<void> {
  const body = await respond(frame.subarray(HEADER_LENGTH), frame[HEADER_LENGTH - 1])
  const header = Buffer.from(frame.subarray(0, HEADER_LENGTH))
  header.writeUInt16BE(body.length + 1, 4)
  socket.write(Buffer.concat([header, body]))
}

/** The answer to one request, both without their headers. */
export function answerTo(request: Buffer, memory: DeviceMemory): Buffer {
  const code = request.readUInt8(0)
  const refuse = (exception: number) => Buffer.from([code | 0x80, exception])
  const area = READ_AREAS.get(code)
  if (!area && ![5, 6, 15, 16].includes(code)) return refuse(ILLEGAL_FUNCTION)
  const start = request.readUInt16BE(1)
  if (area) {
    const count = request.readUInt16BE(3)
    const values = Array.from({ length: count }, (_, index) => memory.read(area, start + index))
    if (!values.every((value) => value !== undefined)) return refuse(ILLEGAL_ADDRESS)
    const data = code <= 2 ? packBits(values) : packWords(values)
    return Buffer.concat([Buffer.from([code, data.length]), data])
  }
  const written = writtenValues(code, request)
  const target = code === 5 || code === 15 ? 'coil' : 'hr'
  const taken = written.every((value, index) => memory.write(target, start + index, value))
  return taken ? Buffer.from(request.subarray(0, 5)) : refuse(ILLEGAL_ADDRESS)
}

function writtenValues(code: number, request: Buffer): number[] {
  if (code === 5) return [request.readUInt16BE(3) === 0xff00 ? 1 : 0]
  if (code === 6) return [request.readUInt16BE(3)]
  return Array.from({ length: request.readUInt16BE(3) }, (_, index) =>
    code === 15
      ? (request.readUInt8(6 + (index >> 3)) >> (index & 7)) & 1
      : request.readUInt16BE(6 + 2 * index),
  )
}

function packBits(bits: readonly number[]): Buffer {
  const data = Buffer.alloc(Math.ceil(bits.length / 8))
  for (const [index, bit] of bits.entries()) data[index >> 3]! |= (bit & 1) << (index & 7)
  return data
}

function packWords(words: readonly number[]): Buffer {
  const data = Buffer.alloc(2 * words.length)
  for (const [index, word] of words.entries()) data.writeUInt16BE(word, 2 * index)
  return data
}
