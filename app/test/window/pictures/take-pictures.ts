import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Browser, Page } from 'playwright-core'
import { test } from 'vitest'
import { type OperatorWindow, openWindow } from '../../../test-support/open-window.ts'
import { busyStation } from './busy-station.ts'
import { calmStation, largeStation } from './calm-station.ts'
import { closedStation, emptyStation, freshStation } from './fresh-station.ts'
import type { Scene } from './scene.ts'

const stations = {
  calm: calmStation,
  large: largeStation,
  busy: busyStation,
  fresh: freshStation,
  empty: emptyStation,
  closed: closedStation,
}

const FOLDER = 'node_modules/.cache/pictures'
const THEMES = ['dark', 'light'] as const
const SIZES = [
  { width: 1920, height: 1080 },
  { width: 1600, height: 960 },
  { width: 1280, height: 800 },
  { width: 1024, height: 600 },
  { width: 800, height: 480 },
] as const
const wanted = process.env.PICTURES ?? ''

for (const [station, { project, options, prepare, scenes }] of Object.entries(stations)) {
  const chosen = Object.entries(scenes)
    .map(([name, scene]) => [`${station}-${name}`, scene] as const)
    .filter(([name]) => name.includes(wanted))
  test.skipIf(chosen.length === 0)(station, async () => {
    mkdirSync(FOLDER, { recursive: true })
    const window = await openWindow(project, await options?.())
    await prepare?.(window)
    const address = window.page.url()
    const browser = window.page.context().browser()!
    await window.page.close()
    const failures: string[] = []
    for (const [name, scene] of chosen) {
      const takes = THEMES.map((theme) =>
        takePictures({ window, browser, address, theme, name, scene }).catch(({ message }: Error) =>
          failures.push(`${name}, ${theme}: ${message}`),
        ),
      )
      await Promise.all(takes)
    }
    // A failure in one scene must not keep the others from being looked at.
    if (failures.length > 0) throw new Error(failures.join('\n'))
  })
}

interface Take {
  window: OperatorWindow
  browser: Browser
  address: string
  theme: (typeof THEMES)[number]
  name: string
  scene: Scene
}

async function takePictures({ window, browser, address, theme, name, scene }: Take): Promise<void> {
  const isTouch = name.endsWith('touch')
  // Touch panels are small. They come first, since a field that the keyboard covers is moved only once, when it gets
  // the focus.
  const sizes = isTouch ? SIZES.toReversed() : SIZES
  const context = await browser.newContext({
    viewport: sizes[0]!,
    hasTouch: isTouch,
    isMobile: isTouch,
    reducedMotion: 'reduce',
  })
  try {
    await context.addInitScript((theme) => {
      for (const key of ['zm-theme', 'zm-hmi-theme']) localStorage.setItem(key, theme)
    }, theme)
    const page = await context.newPage()
    await page.goto(address)
    const path = join(FOLDER, `${name}-${theme}`)
    await scene({ ...window, page, enter: (user) => enter(page, user) }).catch(async (failure) => {
      await page.screenshot({ path: `${path}-failed.png` })
      throw failure
    })
    for (const size of sizes) {
      await page.setViewportSize(size)
      if (name.endsWith('whole')) {
        const rest = await page
          .locator('.zm-console .content')
          .evaluate((box) => box.scrollHeight - box.clientHeight)
        // Dialogs leave a part of the window free, so that it has to grow by a little more.
        await page.setViewportSize({ ...size, height: size.height + Math.ceil(rest * 1.2) })
      }
      // Charts and layouts follow a new size after a moment, and an alarm's details come half a second later.
      await page.waitForTimeout(700)
      await page.screenshot({ path: `${path}-${size.width}.png` })
    }
  } finally {
    await context.close()
  }
}

async function enter(page: Page, name: string): Promise<void> {
  await page.getByLabel('Username').fill(name)
  await page.getByLabel('Password').fill(name)
  await page.keyboard.press('Enter')
}
