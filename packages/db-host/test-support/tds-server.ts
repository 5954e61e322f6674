import { createServer, type Socket } from 'node:net'
import { Duplex } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { TLSSocket } from 'node:tls'

/** What the played server answers to a statement. */
export interface TdsAnswer {
  columns?: { name: string; type: keyof typeof TYPES }[]
  rows?: Iterable<unknown[]>
  affected?: number
  error?: { number: number; message: string }
  /** The server never answers, not even that it has cancelled the statement. */
  silent?: boolean
  /** The server answers only when the statement is cancelled. */
  slow?: boolean
}

export interface TdsServer {
  port: number
  /** Every statement as it arrived, with the types of its parameters, and the ends of transactions. */
  heard: string[]
  /** The number of rows that were sent to the client. */
  sentRows: number
  answer: (statement: string) => TdsAnswer
  stop(): Promise<void>
}

const utf16 = (text: string) => Buffer.from(text, 'utf16le')
const short = (text: string) => Buffer.concat([Buffer.from([text.length]), utf16(text)])
const uint16 = (value: number) => Buffer.from([value & 255, value >> 8])
const sized = (bytes: Buffer) => Buffer.concat([uint16(bytes.length), bytes])
const bytesOf = (length: number, write: (bytes: Buffer) => unknown) => {
  const bytes = Buffer.alloc(length + 1)
  bytes[0] = length
  write(bytes.subarray(1))
  return bytes
}

/** For each type of column, its description and the bytes of its values. */
const TYPES = {
  int: [[0x26, 4], (value: number) => bytesOf(4, (to) => to.writeInt32LE(value))],
  bigint: [[0x26, 8], (value: bigint) => bytesOf(8, (to) => to.writeBigInt64LE(value))],
  real: [[0x6d, 4], (value: number) => bytesOf(4, (to) => to.writeFloatLE(value))],
  money: [[0x6e, 4], (value: number) => bytesOf(4, (to) => to.writeInt32LE(value * 10_000))],
  nvarchar: [[0xe7, 0x40, 0x1f, 9, 4, 0xd0, 0, 0x34], (value: string) => sized(utf16(value))],
} as const satisfies Record<string, [number[], (value: never) => Buffer]>

function done(token: number, status: number, count = 0): Buffer {
  const bytes = Buffer.alloc(13)
  bytes[0] = token
  bytes.writeUInt16LE(status, 1)
  bytes.writeBigUInt64LE(BigInt(count), 5)
  return bytes
}

const environment = (type: number, ...values: Buffer[]) =>
  Buffer.concat([Buffer.from([0xe3]), sized(Buffer.concat([Buffer.from([type]), ...values]))])

function errorToken({ message, number }: { number: number; message: string }): Buffer {
  const head = Buffer.alloc(6, 1)
  head.writeInt32LE(number)
  head[5] = 16
  const text = Buffer.concat([uint16(message.length), utf16(message)])
  return Buffer.concat([Buffer.from([0xaa]), sized(Buffer.concat([head, text, Buffer.alloc(6)]))])
}

/** Speaks as much of SQL Server's protocol as a client needs for logins, statements, transactions and cancelling. */
export async function startTdsServer(tls?: { key: Buffer; cert: Buffer }): Promise<TdsServer> {
  const sockets = new Set<Socket>()
  const listener = createServer((socket) => {
    sockets.add(socket.on('close', () => sockets.delete(socket)).on('error', () => {}))
    serve(socket, server, tls)
  })
  await new Promise<void>((resolve) => listener.listen(0, '127.0.0.1', resolve))
  const server: TdsServer = {
    port: (listener.address() as { port: number }).port,
    heard: [],
    sentRows: 0,
    answer: () => ({}),
    async stop() {
      for (const socket of sockets) socket.destroy()
      await new Promise((resolve) => listener.close(resolve))
    },
  }
  return server
}

function serve(socket: Socket, server: TdsServer, tls?: { key: Buffer; cert: Buffer }): void {
  let link: Duplex = socket
  let cancelled = false
  let busy: Promise<void> = Promise.resolve()

  const send = (...parts: Buffer[]) => {
    const body = Buffer.concat(parts)
    for (let at = 0; at === 0 || at < body.length; at += 4088) {
      link.write(packet(4, body.subarray(at, at + 4088), at + 4088 >= body.length))
    }
  }

  async function reply(text: string): Promise<void> {
    server.heard.push(text)
    const { affected, columns, error, rows = [], silent, slow } = server.answer(text)
    if (silent) return
    while (slow && !cancelled) await nextTurn()
    if (columns) {
      const described = columns.map(({ name, type }) =>
        Buffer.concat([Buffer.alloc(4), uint16(9), Buffer.from(TYPES[type][0]), short(name)]),
      )
      link.write(packet(4, Buffer.concat([Buffer.from([0x81]), uint16(columns.length), ...described]), false))
      for (const row of rows) {
        const cells = row.map((cell, index) => TYPES[columns[index]!.type][1](cell as never))
        link.write(packet(4, Buffer.concat([Buffer.from([0xd1]), ...cells]), false))
        server.sentRows += 1
        if (server.sentRows % 50 === 0) await nextTurn()
        if (cancelled) break
      }
    }
    if (error) send(errorToken(error), done(0xfe, 2))
    else send(done(0xff, affected === undefined ? 1 : 0x11, affected), done(0xfe, 0))
  }

  function login(): void {
    const versions = Buffer.from([1, 0x74, 0, 0, 4, ...short('Played'), 16, 0, 0, 0])
    send(Buffer.from([0xad]), sized(versions), done(0xfd, 0))
  }

  /**
   * Answers a cancellation: first comes the end of the answer that was under way, and then a message of its own that it
   * was cancelled.
   */
  async function cancel(): Promise<void> {
    cancelled = true
    await busy
    cancelled = false
    send(done(0xfd, 0x20))
  }

  function run(text: string): void {
    // The driver makes these settings by itself after the login.
    if (/^\s*set /i.test(text)) send(done(0xfd, 0))
    else busy = reply(text)
  }

  function receive(type: number, body: Buffer): void {
    if (type === 0x12) beginLogin(body)
    else if (type === 0x10) login()
    else if (type === 6) cancel()
    else {
      const request = body.subarray(body.readUInt32LE(0))
      if (type === 0x0e) endTransaction(request.readUInt16LE(0))
      else run(type === 1 ? request.toString('utf16le') : statementOf(request))
    }
  }

  function endTransaction(kind: number): void {
    server.heard.push({ 5: 'BEGIN', 7: 'COMMIT', 8: 'ROLLBACK' }[kind] ?? `transaction ${kind}`)
    const id = Buffer.from([8, 1, 0, 0, 0, 0, 0, 0, 0])
    const change = kind === 5 ? [8, id, Buffer.alloc(1)] : [kind === 7 ? 9 : 10, Buffer.alloc(1), id]
    send(environment(...(change as [number, Buffer, Buffer])), done(0xfd, 0))
  }

  function beginLogin(body: Buffer): void {
    const wanted = encryptionWanted(body)
    const answer = tls && wanted !== 2 ? 1 : 2
    const offered = [0, 0, 11, 0, 6, 1, 0, 17, 0, 1, 0xff, 16, 0, 0, 0, 0, 0, answer]
    send(Buffer.from(offered))
    if (answer === 1) link = secured(socket, tls!, read)
  }

  const read = packetReader(receive)
  socket.on('data', (bytes) => {
    if (link === socket) read(bytes)
  })
}

/** A TLS link of this protocol: the handshake travels inside packets, everything after it does not. */
function secured(socket: Socket, tls: { key: Buffer; cert: Buffer }, read: (bytes: Buffer) => void): Duplex {
  let handshake = true
  const unpack = packetReader((_type, body) => inner.push(body))
  const inner = new Duplex({
    read() {},
    write(bytes, _encoding, sent) {
      socket.write(handshake ? packet(0x12, bytes, true) : bytes, () => sent())
    },
  })
  socket.on('data', (bytes) => {
    // The server's last message of the handshake still goes out in a packet, after the link already counts as secure.
    handshake &&= bytes[0] === 0x12
    if (handshake) unpack(bytes)
    else inner.push(bytes)
  })
  const link = new TLSSocket(inner, { ...tls, isServer: true, maxVersion: 'TLSv1.2' })
  link.on('data', read).on('error', () => socket.destroy())
  return link
}

function packet(type: number, body: Buffer, last: boolean): Buffer {
  const head = Buffer.from([type, last ? 1 : 0, 0, 0, 0, 0, 1, 0])
  head.writeUInt16BE(body.length + 8, 2)
  return Buffer.concat([head, body])
}

/** Puts messages together from the packets of a stream. */
function packetReader(receive: (type: number, body: Buffer) => void): (bytes: Buffer) => void {
  let waiting = Buffer.alloc(0)
  let parts: Buffer[] = []
  return (bytes) => {
    waiting = Buffer.concat([waiting, bytes])
    while (waiting.length >= 8 && waiting.length >= waiting.readUInt16BE(2)) {
      const length = waiting.readUInt16BE(2)
      const [type, last] = waiting
      parts.push(waiting.subarray(8, length))
      waiting = waiting.subarray(length)
      if (!((last as number) & 1)) continue
      const body = Buffer.concat(parts)
      parts = []
      receive(type as number, body)
    }
  }
}

function encryptionWanted(body: Buffer): number {
  for (let at = 0; body[at] !== 0xff; at += 5) if (body[at] === 1) return body[body.readUInt16BE(at + 1)]!
  return 2
}

/**
 * The text of a statement. It is the first parameter of the procedure that runs statements; the second one names the
 * statement's own parameters.
 */
function statementOf(request: Buffer): string {
  let at = request.readUInt16LE(0) === 0xffff ? 6 : 4 + 2 * request.readUInt16LE(0)
  const texts: string[] = []
  while (at < request.length && texts.length < 2) {
    at += 1 + 2 * request[at]! + 1
    const long = request.readUInt16LE(at + 1) === 0xffff
    at += 8
    const length = long ? request.readUInt32LE(at + 8) : request.readUInt16LE(at)
    at += long ? 12 : 2
    texts.push(request.toString('utf16le', at, at + length))
    at += length + (long ? 4 : 0)
  }
  return texts.filter(Boolean).join(' | ')
}
