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
    // The clock still creeps, so that the order of events can be told by their times.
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

/** Waits for so long, and brings a held clock on by the same time. */
export async function letPass(page: Page, ms: number): Promise<void> {
  await page.waitForTimeout(ms)
  await painted(page)
  await page.evaluate((detail) => dispatchEvent(new CustomEvent('letpass', { detail })), ms)
}

/** Waits until somebody can see what was drawn. A press that begins sooner is meant for what was there before. */
export async function painted(page: Page): Promise<void> {
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))))
}

/**
 * Waits until somebody can react to something that has appeared by itself, like an alarm. A sooner press is meant for
 * what was there before.
 */
export async function noticed(target: Locator): Promise<Locator> {
  await target.waitFor()
  await painted(target.page())
  await letPass(target.page(), 600)
  return target
}
