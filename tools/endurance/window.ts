import { launchBrowser } from '@zelmora/ui/test-support/installed-browser'
import { servePage } from '@zelmora/ui/test-support/page-server'
import type { Page } from 'playwright-core'
import type {} from '../../app/test/pages/operator-window.tsx'
import { ageOf, type DeviceName, deviceOf, readValue, tagName } from './plant.ts'

export interface ShownValue {
  number: number
  device: DeviceName
  /** In seconds; `undefined` where no value is shown, or it is marked as not to be trusted. */
  age: number | undefined
}

/** The operator's window in a browser, on the screen with all shown tags. */
export class OperatorWindow {
  readonly #page: Page
  readonly #end: () => Promise<void>
  /** Errors that the page threw, and values at a wrong place. */
  readonly errors: string[] = []

  private constructor(page: Page, end: () => Promise<void>) {
    this.#page = page
    this.#end = end
    page.on('pageerror', ({ message }) => this.errors.push(message))
  }

  static async open(address: string, entry: URL): Promise<OperatorWindow> {
    const server = await servePage(entry, { connect: new URL(address).origin })
    const browser = await launchBrowser()
    const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
    const window = new OperatorWindow(page, async () => {
      await browser.close()
      await server.close()
    })
    await page.goto(`${server.url}?engine=${encodeURIComponent(address)}`)
    return window
  }

  /** Tells the page that the engine has started again, as its host does. */
  engineRestarted(): Promise<void> {
    return this.#page.evaluate(() => window.played.tell('engineRestarted'))
  }

  async values(): Promise<ShownValue[]> {
    const shown = await this.#page.evaluate(() =>
      Array.from(document.querySelectorAll<HTMLElement>('[data-el]'), (element) => ({
        id: element.dataset.el!,
        text: element.querySelector('.hmi-main-text')?.textContent ?? '',
        isMarked: element.querySelector('[data-quality]') !== null,
      })),
    )
    return shown.map(({ id, isMarked, text }) => {
      const number = Number(id.slice(1))
      const value = Number(text)
      const device = deviceOf(number)
      if (isMarked || text === '' || Number.isNaN(value)) return { number, device, age: undefined }
      const reading = readValue(value)
      if (reading.number !== number) this.errors.push(`${id} shows the value of ${tagName(reading.number)}`)
      return { number, device, age: ageOf(reading.second) }
    })
  }

  /** The page's memory after it has collected its garbage. */
  async megabytes(): Promise<number> {
    const tools = await this.#page.context().newCDPSession(this.#page)
    try {
      await tools.send('HeapProfiler.collectGarbage')
      const { usedSize } = await tools.send('Runtime.getHeapUsage')
      return usedSize / 2 ** 20
    } finally {
      await tools.detach()
    }
  }

  screenshot(path: string): Promise<unknown> {
    return this.#page.screenshot({ path })
  }

  close(): Promise<void> {
    return this.#end()
  }
}
