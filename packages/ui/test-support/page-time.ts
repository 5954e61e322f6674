import type { Locator, Page } from 'playwright-core'

/**
 * From now on the page's clock all but stands still, so that presses follow each other quickly however busy the machine
 * is. Only `letPass` brings it on. Timers and painting keep their pace.
 */
export async function holdTime(page: Page): Promise<void> {
  await page.evaluate(() => {
    const now = performance.now.bind(performance)
    const stampOf = Object.getOwnPropertyDescriptor(Event.prototype, 'timeStamp')!.get!
    const began = now()
    let passed = 0
    // It creeps, so that what came first still did.
    const held = (time: number) => began + (time - began) / 1000 + passed
    performance.now = () => held(now())
    Object.defineProperty(Event.prototype, 'timeStamp', {
      get() {
        return held(stampOf.call(this))
      },
    })
    addEventListener('letpass', (event) => {
      passed += (event as CustomEvent<number>).detail
    })
  })
}

/** Waits that long, also by a clock that is held. */
export async function letPass(page: Page, ms: number): Promise<void> {
  await page.waitForTimeout(ms)
  await painted(page)
  await page.evaluate((detail) => dispatchEvent(new CustomEvent('letpass', { detail })), ms)
}

/** Until somebody can see what has been drawn: a press that begins sooner is meant for what was there before. */
export async function painted(page: Page): Promise<void> {
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
}

/** Until somebody can act on what has come by itself, like an alarm: a sooner press is meant for what was there before. */
export async function noticed(target: Locator): Promise<Locator> {
  await target.waitFor()
  await painted(target.page())
  await letPass(target.page(), 600)
  return target
}
