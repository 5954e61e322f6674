import { connect, createServer, type Socket } from 'node:net'

/** A way to a server that can fall silent, as behind a firewall that drops everything: neither end is told. */
export interface SilentLink {
  port: number
  silent: boolean
  /** When this answers true for data that a client sends, the server still gets it, but the client is cut off. */
  cutsAfter?: ((sent: string) => boolean) | undefined
  close(): Promise<void>
}

export async function linkTo(
  target: { host: string; port: number },
  address = '127.0.0.1',
): Promise<SilentLink> {
  const sockets = new Set<Socket>()
  const keep = (socket: Socket) => sockets.add(socket.on('error', () => {}))
  const listener = createServer((near) => {
    const far = connect(target)
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      keep(from)
      from.on('data', (bytes) => {
        if (link.silent) return
        to.write(bytes)
        if (from !== near || !link.cutsAfter?.(bytes.toString('latin1'))) return
        link.cutsAfter = undefined
        near.removeAllListeners('close').destroy()
        to.end()
      })
      from.on('close', () => {
        if (!link.silent) to.destroy()
      })
    }
  })
  await new Promise<void>((resolve) => listener.listen(0, address, resolve))
  const link: SilentLink = {
    port: (listener.address() as { port: number }).port,
    silent: false,
    async close() {
      for (const socket of sockets) socket.destroy()
      await new Promise((resolve) => listener.close(resolve))
    },
  }
  return link
}
