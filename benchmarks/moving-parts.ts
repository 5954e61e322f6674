import { launchBrowser } from '@zelmora/ui/test-support/installed-browser'
import { servePage } from '@zelmora/ui/test-support/page-server'
import { printFigure } from './measure.ts'

/** What 200 turning fans cost the window in a second, beside bare nodes that turn as often. */

const PAGE = new URL('../../../benchmarks/pages/turning-fans.tsx', import.meta.url)
const ROUNDS = 5
const SECONDS = 2

const server = await servePage(PAGE)
const browser = await launchBrowser()
const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
await page.goto(server.url)
const tools = await page.context().newCDPSession(page)
await tools.send('Performance.enable', { timeDomain: 'threadTicks' })

/** Milliseconds that the main thread works in a second; time in which other programs ran does not count. */
async function workPerSecond(): Promise<number> {
  const used = async () => {
    const { metrics } = await tools.send('Performance.getMetrics')
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value
  }
  await page.waitForTimeout(200)
  const before = await used()
  await page.waitForTimeout(1000 * SECONDS)
  return ((await used()) - before) / SECONDS
}

const ours: number[] = []
const bare: number[] = []
for (let round = 0; round < ROUNDS; round++) {
  await page.evaluate(() => window.fans.drawScreen())
  ours.push(await workPerSecond())
  const turning = await page.evaluate(() => window.fans.drawBare())
  if (turning !== 200) throw new Error(`${turning} fans turn`)
  bare.push(await workPerSecond())
}
printFigure('200 turning fans, in a second', Math.min(...ours), Math.min(...bare))

await browser.close()
await server.close()
