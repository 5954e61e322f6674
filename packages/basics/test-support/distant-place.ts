import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

const ADD_SWITCH = ['link', 'add', 'switch', 'type', 'bridge']

/** Whether this program may make networks, as only an administrator can. In CI, everything is tried. */
export const canMakeNetworks =
  process.env.CI === 'true' || spawnSync('unshare', ['--net', 'ip', ...ADD_SWITCH]).status === 0

const PORT = 502
/** The hardware addresses of the two ends of the cable. */
const CARDS = ['02:00:00:00:00:01', '02:00:00:00:00:02'] as const
const LISTENING = ':01F6 00000000:0000 0A'
/** So many networks of four addresses each fit into 198.18.0.0 to 198.19.255.255, which are set aside for tests. */
const NETWORKS = 2 ** 15

/**
 * Puts a server of this machine into a network of its own, behind a switch where the cable can be pulled: packets get
 * lost, and neither end of a connection is told. The place takes one connection at a time; others wait for its end.
 */
export class DistantPlace {
  static #made = 0
  readonly host: string
  readonly port = PORT
  readonly #folder = mkdtempSync(join(tmpdir(), 'distant-place-'))
  readonly #sockets = new Set<Socket>()
  readonly #server
  /** The process that keeps the network. It ends with its input, and so with this program. */
  readonly #network: ChildProcess

  static async of(serverPort: number): Promise<DistantPlace> {
    const place = new DistantPlace(serverPort)
    await place.#build()
    return place
  }

  private constructor(serverPort: number) {
    DistantPlace.#made += 1
    const network = (8 * process.pid + DistantPlace.#made) % NETWORKS
    this.host = `198.${18 + (network >> 14)}.${(network >> 6) & 255}.${4 * (network & 63) + 2}`
    // A socket in the file system leads from one network to the other.
    const door = join(this.#folder, 'door')
    this.#server = createServer((near) => this.#join(near, connect(serverPort, '127.0.0.1'))).listen(door)
    const gateway = `socat TCP4-LISTEN:${PORT},reuseaddr,fork,max-children=1 UNIX-CONNECT:${door}`
    this.#network = spawn('unshare', ['--net', 'sh', '-c', `read built; ${gateway} & cat; kill $!`], {
      stdio: ['pipe', 'ignore', 'ignore'],
    })
  }

  #join(near: Socket, far: Socket): void {
    for (const [from, to] of [
      [near, far],
      [far, near],
    ] as const) {
      this.#sockets.add(from)
      from.on('data', (data) => to.write(data))
      from.on('error', () => {})
      from.on('close', () => {
        this.#sockets.delete(from)
        to.destroySoon()
      })
    }
  }

  async #build(): Promise<void> {
    const pid = String(this.#network.pid)
    const networkOf = (process: string) => readlinkSync(`/proc/${process}/ns/net`)
    while (networkOf(pid) === networkOf('self')) await pause(10)
    const ownEnd = `distant${pid}`
    const ownAddress = this.host.replace(/\d+$/, (last) => String(Number(last) - 1))
    ip('link', 'add', ownEnd, 'type', 'veth', 'peer', 'name', 'cable', 'netns', pid)
    ip('address', 'add', `${ownAddress}/30`, 'dev', ownEnd)
    ip('link', 'set', ownEnd, 'address', CARDS[0], 'up')
    this.#run('ip', ...ADD_SWITCH)
    // With another port in use, the server's side doesn't see that the cable was pulled.
    this.#run('ip', 'link', 'add', 'other', 'type', 'veth', 'peer', 'name', 'neighbour')
    this.#run('ip', 'link', 'set', 'neighbour', 'up')
    for (const port of ['cable', 'other']) this.#run('ip', 'link', 'set', port, 'master', 'switch', 'up')
    this.#run('ip', 'address', 'add', `${this.host}/30`, 'dev', 'switch')
    this.#run('ip', 'link', 'set', 'switch', 'address', CARDS[1], 'up')
    // A system that looks for a lost neighbour soon finds out that it is gone. Behind a router, as here, there is no
    // neighbour to look for.
    ip('neighbour', 'replace', this.host, 'lladdr', CARDS[1], 'dev', ownEnd)
    this.#run('ip', 'neighbour', 'replace', ownAddress, 'lladdr', CARDS[0], 'dev', 'switch')
    this.#network.stdin!.write('built\n')
    while (!readFileSync(`/proc/${pid}/net/tcp`, 'utf8').includes(LISTENING)) await pause(10)
  }

  /** What this machine's system still knows of its connections to this place. */
  connections(): string {
    return execFileSync('ss', ['--no-header', '--tcp', '--all', '--numeric', 'dst', this.host], {
      encoding: 'utf8',
    })
  }

  pullCable(): void {
    this.#run('bridge', 'link', 'set', 'dev', 'cable', 'state', 'disabled')
  }

  plugCableIn(): void {
    this.#run('bridge', 'link', 'set', 'dev', 'cable', 'state', 'forwarding')
  }

  close(): void {
    this.#network.stdin!.end()
    this.#server.close()
    for (const socket of this.#sockets) socket.destroy()
    rmSync(this.#folder, { recursive: true, force: true })
  }

  #run(...command: string[]): void {
    execFileSync('nsenter', ['--target', String(this.#network.pid), '--net', ...command])
  }
}

function ip(...command: string[]): void {
  execFileSync('ip', command)
}
