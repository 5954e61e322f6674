import { createServer, type Server } from 'node:net'
import { checksum } from '../src/serial-telegram.ts'
import type { Responder } from './modbus-device.ts'

/** A device on a serial line, whose bytes come and go over a socket. */
export function serialDevice(respond: Responder): Server {
  return createServer((socket) => {
    let received = Buffer.alloc(0)
    socket.setNoDelay()
    socket.on('error', () => socket.destroy())
    socket.on('data', async (data) => {
      received = Buffer.concat([received, data])
      const length = received[1]! < 15 ? 8 : 9 + (received[6] ?? 0)
      if (received.length < length) return
      const request = received.subarray(0, length)
      received = received.subarray(length)
      const answer = Buffer.concat([request.subarray(0, 1), await respond(request.subarray(1, -2))])
      const sum = checksum(answer)
      socket.write(Buffer.concat([answer, Buffer.from([sum & 0xff, sum >> 8])]))
    })
  })
}
