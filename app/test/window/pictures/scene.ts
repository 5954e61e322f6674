import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { noticed } from '@zelmora/ui/test-support'
import type { LivePageOptions } from '@zelmora/widgets/test-support'
import type { Page } from 'playwright-core'
import type { OperatorWindow } from '../../../test-support/open-window.ts'

/** A station in one condition, and the scenes of which pictures are taken. */
export interface PicturedStation {
  project: ProjectDocument | null
  options?(): LivePageOptions | Promise<LivePageOptions>
  /** Called once, before the first picture. */
  prepare?(window: OperatorWindow): void | Promise<void>
  /**
   * The scenes by name. Two endings have a meaning: "…-touch" is seen on a touch panel, and "…-whole" in a window that
   * is high enough for a whole page of the console.
   */
  scenes: Record<string, Scene>
}

/** Brings a new window to the view of which the picture is taken. */
export type Scene = (window: OperatorWindow) => Promise<void>

export const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first()

export const signedIn =
  (user: string, then?: Scene): Scene =>
  async (window) => {
    const { page, enter } = window
    await button(page, 'Sign in').click()
    await enter(user)
    await page.getByRole('dialog', { name: 'Sign in' }).waitFor({ state: 'detached' })
    await dismissToasts(page)
    await then?.(window)
  }

/** Opens a screen of the menu, and makes the given presses there. */
export const at =
  (screen: string, ...presses: string[]): Scene =>
  async ({ page }) => {
    const menu = page.locator('.hmi-nav')
    // The number of alarms may stand behind the name.
    const items = page.locator('.hmi-nav-item:not(.left-out)', { hasText: new RegExp(`^${screen}`) })
    await menu.waitFor()
    if ((await items.count()) === 0) await menu.getByRole('button', { name: 'More screens' }).click()
    await items.first().click()
    for (const press of presses) await page.getByText(press, { exact: true }).first().click()
  }

export const inConsole =
  (tab: string, then?: Scene): Scene =>
  async (window) => {
    const { page, enter } = window
    await page.locator('.hmi-stage').first().waitFor()
    await page.keyboard.press('Control+Alt+Shift+F10')
    await enter('eve')
    await page.getByRole('dialog', { name: 'Station console' }).waitFor()
    await dismissToasts(page)
    await button(page, tab).click()
    await then?.(window)
  }

/** Opens the first page of the console, and makes the given presses there. */
export const inSystem = (...presses: string[]) =>
  inConsole('Project & system', async ({ page }) => {
    for (const press of presses) await button(page, press).click()
  })

export const fileHandedOver =
  (name: string, content: () => Uint8Array, then?: Scene): Scene =>
  async (window) => {
    const { page } = window
    await page.locator('.zm-shell > *').first().waitFor()
    const data = Buffer.from(content()).toString('base64')
    await page.evaluate((file) => globalThis.window.played.handOver(file), { name, data })
    await noticed(page.locator('.zm-dialog, .zm-toast').first())
    await then?.(window)
  }

function dismissToasts(page: Page): Promise<void> {
  return page.locator('.zm-toast > button').evaluateAll((buttons) => {
    for (const button of buttons as HTMLElement[]) button.click()
  })
}
