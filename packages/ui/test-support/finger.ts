import type { Locator, Page } from 'playwright-core'
import { painted } from './page-time.ts'

/** A short press by "mouse" or "finger", on what can be seen at that place. */
export async function pressAt(page: Page, by: string, x: number, y: number): Promise<void> {
  await painted(page)
  await (by === 'finger' ? page.touchscreen.tap(x, y) : page.mouse.click(x, y))
}

/**
 * One finger, with the browser's own recognition of gestures: a touch can become a long one, which the touches of
 * `tap()` never do.
 */
export async function fingerOn(page: Page) {
  const browser = await page.context().newCDPSession(page)
  await browser.send('Emulation.setEmitTouchEventsForMouse', { enabled: true, configuration: 'mobile' })
  // The window does the same, since the browser's menu would take over the finger.
  await page.evaluate(() => addEventListener('contextmenu', (event) => event.preventDefault()))
  let [x, y] = [0, 0]
  const send = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased') =>
    browser.send('Input.emulateTouchFromMouseEvent', { type, x, y, button: 'left', clickCount: 1 })
  const down = async (target: Locator) => {
    const box = (await target.boundingBox())!
    x = Math.round(box.x + box.width / 2)
    y = Math.round(box.y + box.height / 2)
    await painted(page)
    await send('mousePressed')
  }
  const up = () => send('mouseReleased')
  return {
    down,
    up,
    async move(right: number, below: number) {
      x += right
      y += below
      await send('mouseMoved')
    },
    /** Rests on the target until the browser has taken it for a long touch. */
    async rest(target: Locator) {
      const isLong = page.evaluate(
        () =>
          new Promise((resolve) => addEventListener('contextmenu', resolve, { once: true, capture: true })),
      )
      await down(target)
      await isLong
      await up()
    },
  }
}
