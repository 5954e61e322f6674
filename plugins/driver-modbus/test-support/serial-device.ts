import { createServer, type Server, type Socket } from 'node:net'
import { checksum } from '../src/serial-telegram.ts'
import type { Responder } from './modbus-device.ts'

/** Devices on a serial line, whose bytes come and go over a socket: one for all unit ids, or one for each. */
export function serialDevice(devices: Responder | Record<number, Responder>): Server {
  return createServer((socket) => {
    let received = Buffer.alloc(0)
    socket.setNoDelay()
    socket.on('error', () => socket.destroy())
    socket.on('data', (data) => {
      received = Buffer.concat([received, data])
      // On a busy machine, several requests arrive at once.
      while (true) {
        const length = received[1]! < 15 ? 8 : 9 + (received[6] ?? 0)
        if (received.length < length) return
        const respond = typeof devices === 'function' ? devices : devices[received[0]!]
        if (respond) void answer(socket, received.subarray(0, length), respond)
        received = received.subarray(length)
      }
    })
  })
}

async function answer(socket: Socket, request: Buffer, respond: Responder): Promise<void> {
  const telegram = Buffer.concat([request.subarray(0, 1), await respond(request.subarray(1, -2))])
  const sum = checksum(telegram)
  socket.write(Buffer.concat([telegram, Buffer.from([sum & 0xff, sum >> 8])]))
}
