import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { afterAll, onTestFinished } from 'vitest'
import { launchBrowser } from './installed-browser.ts'
import { servePage } from './page-server.ts'

let browser: Promise<Browser> | undefined
afterAll(async () => {
  await (await browser)?.close()
})

export interface TestPageOptions extends BrowserContextOptions {
  /** The origin of an engine to which the page may connect. */
  connect?: string
  /** The query at the end of the page's address: "?…". */
  query?: string
}

/** Opens the page that `entry` draws. It ends with the test, which fails when the page threw anything. */
export async function openTestPage(
  entry: URL,
  { connect = '', query = '', ...options }: TestPageOptions = {},
): Promise<Page> {
  browser ??= launchBrowser()
  const server = await servePage(entry, { connect })
  const context = await (await browser).newContext({ viewport: { width: 1024, height: 640 }, ...options })
  const errors: Error[] = []
  onTestFinished(async () => {
    await context.close()
    await server.close()
    if (errors.length > 0) throw new AggregateError(errors, errors.map(({ message }) => message).join('\n'))
  })
  const page = await context.newPage()
  page.on('pageerror', (error) => errors.push(error))
  await page.goto(server.url + query)
  return page
}
