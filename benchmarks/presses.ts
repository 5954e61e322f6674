/*
 * Reloads the page for each side in every round, then measures a press at rest, the hiding, and a
 * press straight after it. `measure` keeps the lowest cost under side and name, from which the
 * figures are printed at the end.
 */
import { amount, printFigure } from './measure.ts'
import { openMeasuredPage } from './measured-page.ts'

/** What presses and hidden buttons cost on a screen of 1,500, beside bare nodes, on a panel with a slow processor. */

const ROUNDS = amount(4)
/**
 * A trial gets the rate 1, which does not slow the processor.
 */
const SLOWER = amount(6)

const { page, tools, metric, close } = await openMeasuredPage('many-buttons.tsx')
await tools.send('Emulation.setCPUThrottlingRate', { rate: SLOWER })

const settled = () => page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 700)))
const costs = new Map<string, number>()
async function measure(name: string, work: () => Promise<unknown>): Promise<void> {
  const before = await metric('TaskDuration')
  await work()
  // Waits for a frame and a task after it, so that the drawing which the work caused is counted
  // too.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
  const cost = 1000 * ((await metric('TaskDuration')) - before)
  costs.set(name, Math.min(cost, costs.get(name) ?? cost))
}

const PRESS = 'press on a screen of 1,500 buttons'
const HIDE = '300 of 1,500 buttons hidden at once'
const PRESS_AFTER = 'press right after 300 buttons have gone'
for (let round = 0; round < ROUNDS; round++) {
  for (const side of ['ours', 'bare']) {
    await page.reload()
    await page.evaluate(() => window.buttons.drawScreen())
    await page.evaluate((side) => window.buttons[side === 'ours' ? 'clickByTouch' : 'drawBare'](), side)
    // Moves the pointer there beforehand, so that the work of hovering stays out of the press.
    await page.mouse.move(1000, 500)
    await settled()
    await measure(`${side} ${PRESS}`, () => page.mouse.click(1000, 500))
    await settled()
    await measure(`${side} ${HIDE}`, () => page.evaluate(() => window.buttons.show(false)))
    // No `settled` before this one, since work left over from the hiding should count.
    await measure(`${side} ${PRESS_AFTER}`, () => page.mouse.click(1000, 500))
    const left = await page.evaluate(() => window.buttons.count())
    if (left !== 1200) throw new Error(`${left} buttons are left`)
  }
}
for (const name of [PRESS, HIDE, PRESS_AFTER])
  printFigure(name, costs.get(`ours ${name}`)!, costs.get(`bare ${name}`)!)

await close()
