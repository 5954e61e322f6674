import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'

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
