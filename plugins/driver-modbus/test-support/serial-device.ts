import { createServer, type Server } from 'node:net'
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
      socket.write(Buffer.concat([answer, checksum(answer)]))
    })
  })
}

function checksum(telegram: Buffer): Buffer {
  let sum = 0xffff
  for (const byte of telegram) {
    sum ^= byte
    for (let bit = 0; bit < 8; bit += 1) sum = sum & 1 ? (sum >> 1) ^ 0xa001 : sum >> 1
  }
  return Buffer.from([sum & 0xff, sum >> 8])
}
