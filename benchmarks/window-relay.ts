import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { ForkedProcess, PortRelay, TestWindow, VirtualScreen } from '@zelmora/desktop/test-support'
import { buildSync } from 'esbuild'

/** How long a request of the window takes to a process and back, beside a message channel inside the page. */

const ECHO = `
import { openParentPort } from './parent-port.ts'
openParentPort().on('message', ({ ports: [port] }) => {
  port.on('message', ({ data }) => port.postMessage(data))
  port.start()
})`
const ROUNDS = 100
/** So many requests are timed together, since the page's clock is too coarse for a single one. */
const TRIPS_PER_ROUND = 20
/** This script runs in the page; `port` is the port to measure. */
const MEASURE = `
const times = []
for (let round = 0; round < ${ROUNDS}; round += 1) {
  const start = performance.now()
  for (let trip = 0; trip < ${TRIPS_PER_ROUND}; trip += 1) {
    const answer = new Promise((resolve) => { port.onmessage = resolve })
    port.postMessage({ id: trip, method: 'tags.read', params: { names: ['Line1.Pump1.Speed'] } })
    await answer
  }
  times.push((performance.now() - start) / ${TRIPS_PER_ROUND})
}
return times.sort((a, b) => a - b)`
const BARE_CHANNEL = `
const { port1: port, port2: other } = new MessageChannel()
other.onmessage = ({ data }) => other.postMessage(data)
`

const screen = await VirtualScreen.start()
process.env.DISPLAY = screen.display
const page = new TestWindow()
const script = join(page.folder, 'echo.mjs')
buildSync({
  stdin: {
    contents: ECHO,
    resolveDir: dirname(createRequire(import.meta.url).resolve('@zelmora/desktop/child')),
  },
  bundle: true,
  platform: 'node',
  format: 'esm',
  outfile: script,
})
const echo = new ForkedProcess(script, { name: 'Echo', env: process.env })
try {
  await page.open()
  new PortRelay().connect(page.window, 'port', echo, {})
  const relay = (await page.run(MEASURE)) as number[]
  const bare = (await page.run(BARE_CHANNEL + MEASURE)) as number[]
  const median = (times: number[]) => times[ROUNDS / 2]!
  const rounded = (value: number) => Number(value.toPrecision(3))
  console.log(
    JSON.stringify({
      name: 'a round trip of the window to a process, against a channel inside the page',
      milliseconds: rounded(median(relay)),
      baselineMilliseconds: rounded(median(bare)),
      ratio: rounded(median(relay) / median(bare)),
    }),
  )
} finally {
  echo.kill()
  await page.close()
  await screen.stop()
}
