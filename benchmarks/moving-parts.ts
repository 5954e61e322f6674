import { amount, printFigure } from './measure.ts'
import { openMeasuredPage } from './measured-page.ts'

/** What 200 turning fans cost the window in a second, beside bare nodes that turn as often. */

const ROUNDS = amount(5)
const SECONDS = amount(2, 0.1)

const { page, metric, close } = await openMeasuredPage('turning-fans.tsx')

/** For how many milliseconds the main thread works in a second. */
async function workPerSecond(): Promise<number> {
  await page.waitForTimeout(200)
  const before = await metric('TaskDuration')
  await page.waitForTimeout(1000 * SECONDS)
  return (1000 * ((await metric('TaskDuration')) - before)) / SECONDS
}

const ours: number[] = []
const bare: number[] = []
for (let round = 0; round < ROUNDS; round++) {
  await page.evaluate(() => window.fans.drawScreen())
  await page.waitForSelector('g[transform^="rotate"]', { state: 'attached' })
  ours.push(await workPerSecond())
  const turning = await page.evaluate(() => window.fans.drawBare())
  if (turning !== 200) throw new Error(`${turning} fans turn`)
  bare.push(await workPerSecond())
}
printFigure('200 turning fans, in a second', Math.min(...ours), Math.min(...bare))

await close()
