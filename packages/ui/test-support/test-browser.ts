import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { afterAll, onTestFinished } from 'vitest'
import { servePage } from './page-server.ts'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

/** The installed browser: the one that ZELMORA_BROWSER names, else the first that is found on the path. */
export function browserPath(): string {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const found =
    process.env.ZELMORA_BROWSER ?? NAMES.flatMap((name) => folders.map((f) => join(f, name))).find(existsSync)
  if (!found) throw new Error('No browser found; name one in ZELMORA_BROWSER')
  return found
}

export function launchBrowser(): Promise<Browser> {
  return chromium.launch({ executablePath: browserPath(), chromiumSandbox: false })
}

let browser: Promise<Browser> | undefined
afterAll(async () => {
  await (await browser)?.close()
})

export interface TestPageOptions extends BrowserContextOptions {
  /** The origin of an engine. */
  connect?: string
  /** What follows the page's address: "?…". */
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
