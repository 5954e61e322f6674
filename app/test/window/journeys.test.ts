import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { VirtualScreen } from '@zelmora/desktop/test-support'
import { element, memoryTag, packageOf, screen, signer } from '@zelmora/engine/test-support'
import { type PackedUser, type ProjectDocument, packKit } from '@zelmora/project-schema/test-support'
import type { Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { buildApplication, DesktopApp } from '../../test-support/desktop-app.ts'
import { enter, packedPeople, ROLES } from '../../test-support/open-window.ts'

/** The application as it is built, in its own window on its own engine, from the first kit to a kiosk. */

const station: ProjectDocument = {
  id: 'station',
  name: 'Pump station',
  roles: ROLES,
  settings: { startScreen: 'pumps', anonymousRole: 'viewer' },
  tags: [memoryTag('Speed', { max: 100 })],
  screens: [
    screen(
      'pumps',
      [
        element('speed', 'core.setpoint', { w: 200, h: 80, bindings: { value: { tag: 'Speed' } } }),
        element('user', 'core.userBadge', { x: 700, w: 200, h: 60 }),
        element('alarms', 'core.page', { y: 100, w: 1000, h: 500, props: { page: 'alarms' } }),
      ],
      { width: 1000, height: 600 },
    ),
  ] as ProjectDocument['screens'],
}

let build: string
let display: VirtualScreen
let app: DesktopApp
let users: PackedUser[]

beforeAll(async () => {
  build = await buildApplication()
  display = await VirtualScreen.start()
  users = await packedPeople()
})
beforeEach(() => {
  app = new DesktopApp(build, display.display)
})
afterEach(() => app.end())
afterAll(async () => {
  await display.stop()
  rmSync(build, { recursive: true, force: true })
})

/** Opens a kit as a file manager does. */
function openKit(name: string): void {
  const file = join(app.userData, `${name}.zmdeploy`)
  writeFileSync(file, packKit({ packageBytes: packageOf({ ...station, name }, users), signer }))
  app.launch(file)
}

async function setSpeed(page: Page, value: string): Promise<void> {
  await page.locator('[data-el="speed"].clickable').click()
  await page.keyboard.type(value)
  await page.keyboard.press('Enter')
  await page.locator('[data-el="speed"]').getByText(value).waitFor()
}

test('a station gets its first kit, outlives an engine that dies over it, and takes the next one from an engineer', async () => {
  const page = await app.open()
  await page.getByTestId('first-run').waitFor()
  openKit('First')
  const deploy = page.getByTestId('deploy-confirm')
  await deploy.waitFor()
  // The engine is stopped first, so that it dies during the deploy.
  app.kill('Zelmora Engine', 'SIGSTOP')
  await deploy.click()
  await page.keyboard.press('Escape')
  expect(await deploy.textContent()).toBe('Deploying…')
  app.kill('Zelmora Engine')
  await page.getByText('Deploy failed').waitFor()
  // It takes a moment until the window is connected to the next engine.
  const pressable = page.locator('[data-testid="deploy-confirm"]:enabled')
  await expect
    .poll(async () => {
      if ((await pressable.count()) > 0) await pressable.click()
      return page.getByText('First is running.').isVisible()
    })
    .toBe(true)

  await page.getByText('Sign in').click()
  await enter(page, 'olga')
  await setSpeed(page, '42')

  openKit('Second')
  await page.getByText('Sign in as an engineer to deploy Second.zmdeploy.').waitFor()
  await enter(page, 'eve')
  await deploy.click()
  await page.getByText('Second is running.').waitFor()
  expect(await page.locator('[data-el="speed"].clickable').count()).toBe(0)
})

/** Somebody signed in on a kiosk with its first project. */
async function openKiosk(user: string): Promise<Page> {
  const page = await app.open('--kiosk')
  await page.getByTestId('first-run').waitFor()
  openKit('Plant')
  await page.getByTestId('deploy-confirm').click()
  await page.getByText('Plant is running.').waitFor()
  await page.getByText('Sign in').click()
  await enter(page, user)
  return page
}

test('an operator on a kiosk saves what he sees without a dialog, and gets no further', async () => {
  const page = await openKiosk('olga')
  await setSpeed(page, '42')

  await page.getByText('History').click()
  await page.getByText('Export CSV').click()
  await page.getByText('Saved to the station exports folder').waitFor()
  expect(readdirSync(join(app.dataDir, 'exports'))).toEqual(['alarm-history.csv'])
  await page.keyboard.press('Control+Alt+Shift+F10')
  await page.getByText('Station console needs an engineer').waitFor()
})

test("on a kiosk, an engineer's file dialog closes when the sign-in ends", async () => {
  const page = await openKiosk('eve')
  await page.getByText('History').click()
  await page.getByText('Export CSV').click()
  const dialog = 'Save alarm-history.csv'
  await expect.poll(() => display.windowTitles()).toContain(dialog)
  // Waits as long as somebody needs to look for a folder.
  await page.waitForTimeout(3000)
  expect(display.windowTitles()).toContain(dialog)
  // Dispatched by the test, since a real press on the page would close the dialog as well.
  await page.locator('.hmi-user .badge').dispatchEvent('click')
  await page.getByText('Sign out').dispatchEvent('click')
  await expect.poll(() => display.windowTitles()).not.toContain(dialog)
  expect(await page.getByText('Sign in').count()).toBe(1)
})
