import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { BrowserWindow } from '../src/browser/app-window.ts'
import type { PortPeer } from '../src/browser/page-channel.ts'
import { FrameLink } from '../src/page/frame-link.ts'
import { PortRelay } from '../src/processes/port-relay.ts'
import { ForkedProcess } from '../src/processes/utility-process.ts'

const CHILD = `
import { openParentPort } from './parent-port.ts'
const parent = openParentPort()
parent.on('message', ({ data, ports: [port] }) => {
  if (port) {
    port.on('message', ({ data }) => port.postMessage({ echo: data }))
    port.on('close', () => parent.postMessage('port closed'))
    port.start()
  } else if (data.bytes) parent.postMessage([data.bytes.length, data.bytes.at(-1), data.name])
})
parent.on('close', () => process.exit(0))
parent.postMessage('hello')
`

let folder: string
let script: string
const children: ForkedProcess[] = []

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'child-test-'))
  script = join(folder, 'child.mjs')
  buildSync({
    stdin: { contents: CHILD, resolveDir: join(import.meta.dirname, '..', 'src', 'child') },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: script,
  })
})
afterAll(() => {
  for (const child of children) child.kill()
  rmSync(folder, { recursive: true, force: true })
})

function start() {
  const child = new ForkedProcess(script, { name: 'Test child', env: process.env })
  children.push(child)
  const messages: unknown[] = []
  const exits: unknown[] = []
  child.on('message', (message: unknown) => messages.push(message))
  child.on('exit', (code: unknown) => exits.push(code))
  return { child, messages, exits }
}

const eventually = (check: () => void) => vi.waitFor(check, { timeout: 30_000, interval: 5 })

/** The page's end of a port, in the form in which the window's channel holds it. */
function fakePage() {
  const frames: unknown[] = []
  let peer: PortPeer | undefined
  let closed = 0
  const link = new FrameLink({
    post: (text) => peer?.receive(text),
    deliver: (frame) => frames.push(JSON.parse(frame)),
  })
  const window = {
    openPort(_channel: string, given: PortPeer): PortPeer {
      peer = given
      return {
        receive: (text) => link.receive(text),
        close: () => {
          closed += 1
        },
      }
    },
  } as unknown as BrowserWindow
  return {
    window,
    frames,
    send: (frame: unknown) => link.send(JSON.stringify(frame)),
    close: () => peer?.close(),
    closed: () => closed,
  }
}

test('messages arrive, and bytes of any length with them', async () => {
  const { child, messages } = start()
  const bytes = new Uint8Array(5_000_001).fill(7)
  child.post({ bytes, name: 'long' })
  child.post({ bytes: bytes.subarray(0, 3), name: 'short' })
  await eventually(() => expect(messages).toHaveLength(3))
  expect(messages).toEqual(expect.arrayContaining(['hello', [5_000_001, 7, 'long'], [3, 7, 'short']]))
})

test('a port carries frames both ways until its page or its process ends', async () => {
  const { child, messages, exits } = start()
  const relay = new PortRelay()
  const [first, second] = [fakePage(), fakePage()]
  relay.connect(first.window, 'port', child, {})
  relay.connect(second.window, 'port', child, {})
  const long = 'y'.repeat(12_000_000)
  first.send({ long })
  second.send(2)
  await eventually(() => expect(first.frames).toHaveLength(1))
  expect(first.frames[0]).toEqual({ echo: { long } })
  expect(second.frames).toEqual([{ echo: 2 }])

  first.close()
  await eventually(() => expect(messages).toContain('port closed'))
  child.kill()
  await eventually(() => expect(exits).toEqual(['SIGKILL']))
  expect([first.closed(), second.closed()]).toEqual([0, 1])
})
