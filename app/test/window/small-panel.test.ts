/*
 * Checks that an operator can work on small windows: what has to be pressed lies in view,
 * keyboards on the screen cover no buttons, and nothing is cut off or overlaps. The tests open the
 * demo project or a small station, walk through the real screens and then measure boxes. Where
 * being reachable is the point, they use `press`, which looks at the position before it clicks.
 */
import { opc, screen } from '@zelmora/engine/test-support'
import { demoProject } from '@zelmora/project-schema/demo'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { noticed } from '@zelmora/ui/test-support'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { openWindow } from '../../test-support/open-window.ts'

const PANEL = { width: 800, height: 480 }

/** Presses a target. Fails when a part of it lies outside the panel or under something else. */
async function press(target: Locator): Promise<void> {
  await target.waitFor()
  // The place is measured before the click, because Playwright would scroll a hidden target into
  // view by itself. Waiting for the target first makes sure that it has a box.
  const { x, y, width, height } = (await target.boundingBox())!
  const name = await target.innerText()
  // The name is compared with itself only so that a failure tells which target it was.
  expect([name, x >= 0, y >= 0, x + width <= PANEL.width, y + height <= PANEL.height]).toEqual([
    name,
    true,
    true,
    true,
    true,
  ])
  await target.click()
}

test.each([1, 1.5])(
  'on the smallest panel, with texts × %d, an operator signs in, acknowledges and loads a recipe',
  async (scale) => {
    // Only the typography is replaced; the other styles of the demo project stay.
    const project = { ...demoProject(), styles: { ...demoProject().styles, typography: { scale } } }
    const { page, engine, enter } = await openWindow(project as ProjectDocument, { viewport: PANEL })
    const button = (name: string) => page.getByRole('button', { name, exact: true }).first()
    const goTo = async (screen: string) => {
      await press(page.getByRole('button', { name: /^More screens/ }))
      await press(page.locator('.hmi-nav-more').getByText(screen, { exact: true }))
    }
    await press(button('Sign in'))
    await enter('eve')
    // The dialog has to be gone before the next press, which would otherwise meet it instead of
    // the menu.
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    engine.parts.tags.set('WetWell.Level', { v: 99, q: 'good', ts: Date.now() })
    await goTo('Alarms')
    await press(button('Ack'))
    await goTo('Recipes')
    await press(page.getByRole('button', { name: /^Storm/ }))
    await press(button('Load to process'))
    // Any of the three outcomes ends the test, a failed load too, since it is about reaching the
    // buttons and not about the values.
    await page
      .getByText(/delta|verified|failed/)
      .first()
      .waitFor()
  },
)

test('on the smallest panel, whoever mistypes a PIN to deploy has the buttons above the keyboard', async () => {
  const project = demoProject() as ProjectDocument
  const settings = { ...project.settings, login: { keyboard: 'on' } } as ProjectDocument['settings']
  const { page } = await openWindow({ ...project, settings }, { viewport: PANEL })
  await page.locator('.hmi-stage').first().waitFor()
  await page.evaluate(() => window.played.handOver({ name: 'northfield-v12.zmdeploy', data: '' }))
  const sheet = await noticed(page.getByRole('dialog', { name: 'Sign in' }))
  await sheet.getByRole('button', { name: 'PIN' }).click()
  await sheet.getByLabel('Username').fill('eve')
  await sheet.getByLabel('PIN', { exact: true }).fill('1234')
  await page.keyboard.press('Enter')
  // The buttons are measured only when the refusal is shown, as its text takes up room in the
  // sheet as well.
  await sheet.getByRole('alert').waitFor()
  const keyboard = (await page.locator('[data-osk-panel]').boundingBox())!
  for (const name of ['Cancel', 'Sign in']) {
    const { y, height } = (await sheet.getByRole('button', { name }).boundingBox())!
    // The lower edge of each button may touch the keyboard's upper edge but not go below it.
    expect(y + height).toBeLessThanOrEqual(keyboard.y)
  }
})

test('on the smallest panel, a password for a connection can be saved beside the keyboard of signs', async () => {
  const project: ProjectDocument = {
    id: 'station',
    name: 'Pump station',
    settings: { startScreen: 'main', anonymousRole: 'viewer', login: { keyboard: 'on' } },
    connections: [{ ...opc, params: { ...opc.params, secretRef: 'wet-well' } }],
    screens: [screen('main')] as ProjectDocument['screens'],
  }
  const { page, enter } = await openWindow(project, { viewport: PANEL, hasTouch: true, isMobile: true })
  await page.locator('.hmi-stage').waitFor()
  await page.keyboard.press('Control+Alt+Shift+F10')
  await enter('eve')
  await page.getByRole('button', { name: 'Set…' }).click()
  const dialog = page.getByRole('dialog', { name: 'Password for wet-well' })
  // The press puts the focus into the field, which brings up the keyboard; '123' then changes it
  // to the signs, and '@' shows that the change is done.
  await dialog.getByLabel('Password').click()
  await page.locator('[data-osk-panel]').getByText('123').click()
  await page.locator('[data-osk-panel]').getByText('@').waitFor()
  // A difference of 0 means that the dialog has nothing left to scroll beside the keyboard.
  expect(await dialog.locator('.body').evaluate((body) => body.scrollHeight - body.clientHeight)).toBe(0)
})

test('what the window is too large for can be scrolled to', async () => {
  const { page } = await openWindow(demoProject() as ProjectDocument, { viewport: PANEL })
  // The window's bridge sets this where there is no kiosk.
  await page
    .locator('html')
    .evaluate(({ style }) => Object.assign(style, { minWidth: '1024px', minHeight: '640px' }))
  // The page is 1024 − 800 = 224 pixels too wide, so a turn of 400 reaches its right end. `press`
  // then fails if the button is still outside the panel.
  await page.mouse.wheel(400, 0)
  await press(page.getByRole('button', { name: 'Sign in' }))
})

test('an opened audit record has its values as wide as the page', async () => {
  const { page, enter } = await openWindow(demoProject() as ProjectDocument, {
    viewport: { width: 1024, height: 600 },
  })
  await page.getByRole('button', { name: 'Sign in' }).click()
  await enter('eve')
  await page.getByRole('button', { name: /^More screens/ }).click()
  await page.getByRole('button', { name: 'Audit' }).click()
  const deploy = page.getByRole('row').filter({ hasText: 'project.deploy' })
  await deploy.click()
  // In a window 1024 wide, more than 900 is possible only if the values leave their column and use
  // the whole row.
  expect((await deploy.locator('.new').boundingBox())!.width).toBeGreaterThan(900)
})

test('no tab of the alarms lies under what stands beside it, however narrow the panel is', async () => {
  const { page, enter } = await openWindow(demoProject() as ProjectDocument, { viewport: PANEL })
  await page.getByRole('button', { name: 'Sign in' }).click()
  await enter('eve')
  await page.getByRole('button', { name: /^More screens/ }).click()
  await page.getByRole('button', { name: 'Alarms' }).click()
  await page.getByRole('button', { name: 'Acknowledge all' }).waitFor()
  const tabs = page.locator('.zm-alarms > header .zm-seg')
  const count = page.locator('.zm-alarms .tools > .note')
  // The height of 1024 leaves plenty of room, so that only the width puts the header to the test.
  for (const width of [800, 768, 720, 600]) {
    await page.setViewportSize({ width, height: 1024 })
    const [left, right] = [(await tabs.boundingBox())!, (await count.boundingBox())!]
    // The tabs may end to the left of the note or above it, so a header that wraps into two lines
    // passes too. The width is listed to show which size failed.
    expect([width, left.x + left.width <= right.x || left.y + left.height <= right.y]).toEqual([width, true])
  }
})
