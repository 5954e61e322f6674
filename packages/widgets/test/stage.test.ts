import { element, engineer, packageOf, plant, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { letPass } from '@zelmora/ui/test-support'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

const press = (text: string, x: number, y: number, ...click: object[]) =>
  element(text.replaceAll(' ', ''), 'core.text', { x, y, w: 120, h: 48, props: { text }, events: { click } })
const popup = (id: string, mode: string, fields: object = {}) =>
  screen(id, [press(`${id} act`, 20, 20, { type: 'toggle', tag: 'Mixer' })], {
    kind: 'popup',
    width: 300,
    height: 200,
    popup: { mode, chrome: 'system', title: `${id} {pump}` },
    params: [{ name: 'pump', type: 'number', default: 1 }],
    ...fields,
  })
const open = (screenId: string, pump?: number) => ({
  type: 'openPopup',
  screenId,
  params: pump ? { pump } : {},
})

const project: ProjectDocument = {
  ...plant,
  strings: [{ id: 'note_title', values: { de: 'note {pump}' } }],
  roles: [{ id: 'operator', name: 'Operator', permissions: ['view', 'operate'], areas: ['*'] }],
  screens: [
    screen(
      'main',
      [
        press('Face', 0, 0, open('face', 3)),
        press('Note', 0, 60, open('note')),
        press('Note two', 0, 120, open('note', 2)),
        press('Secret', 0, 180, open('secret')),
        press('Valve', 670, 0, { type: 'toggle', tag: 'Valve' }),
        press('Next', 0, 240, { type: 'navigate', screenId: 'second' }),
        press('Direct', 0, 300, { type: 'navigate', screenId: 'note' }),
        element('sealed', 'core.faceplate', {
          x: 640,
          y: 300,
          w: 150,
          h: 100,
          props: { screenId: 'secret' },
        }),
      ],
      { width: 800, height: 450 },
    ),
    screen('second', [press('Back', 0, 0, { type: 'back' })], { width: 800, height: 450 }),
    popup('face', 'modal'),
    popup('note', 'floating', {
      popup: { mode: 'floating', chrome: 'system', title: 'string:{kind}_title' },
      params: [
        { name: 'pump', type: 'number', default: 1 },
        { name: 'kind', type: 'string', default: 'note' },
      ],
    }),
    popup('secret', 'modal', { permission: 'engineer' }),
  ],
}
const olga = { username: 'olga', roles: ['operator'] }
const openStage = () =>
  openLivePage(new URL('pages/stage.tsx', import.meta.url), project, {
    users: [olga],
    // The window has twice the size of the screen.
    viewport: { width: 1600, height: 900 },
  })
const tap = (page: Page, text: string) => page.getByText(text, { exact: true }).click()
const dialog = (page: Page, name: string) => page.getByRole('dialog', { name })
const titles = (page: Page) => page.locator('.hmi-popup h2').allTextContents()

test('a modal popup takes the screen out of use until its backdrop is clicked, which presses nothing', async () => {
  const { page, tag } = await openStage()
  await tap(page, 'Face')
  await dialog(page, 'face 3').getByText('face act').click()
  await expect.poll(() => tag('Mixer')).toBe(true)
  const valve = (await page.getByText('Valve').boundingBox())!
  await page.mouse.move(valve.x + 20, valve.y + 20)
  await page.mouse.down()
  expect(await titles(page)).toEqual(['face 3'])
  await page.mouse.up()
  await expect.poll(() => titles(page)).toEqual([])
  // A sooner press would be the second half of a double click on the backdrop.
  await letPass(page, 600)
  await tap(page, 'Valve')
  // The valve was pressed only once: the click that has closed the popup did not reach it.
  await expect.poll(() => tag('Valve')).toBe(true)
})

test('a modal popup takes the space beside its screen out of use as well', async () => {
  const { page } = await openStage()
  for (const [width, height] of [
    [1600, 1100],
    [1900, 900],
  ] as const) {
    await page.setViewportSize({ width, height })
    await tap(page, 'Face')
    await dialog(page, 'face 3').waitFor()
    await page.mouse.click(width - 10, height - 10)
    await expect.poll(() => titles(page)).toEqual([])
    // A sooner press would be the second half of a double click.
    await letPass(page, 600)
  }
})

test.each<[string, object, (page: Page) => Promise<void>]>([
  ['pulse', { ms: 60_000 }, (page) => tap(page, 'Cut')],
  // The popup closes before the key goes up.
  ['momentary', { pulseMs: 60_000 }, (page) => page.locator('[data-el="Cut"]').press('Enter')],
])(
  'a %s action with %j outlives the popup that its button closes, but not the window',
  async (type, length, act) => {
    const cut = press('Cut', 20, 20, { type, tag: 'Valve', ...length }, { type: 'closePopup' })
    const mix = press('Mix', 0, 60, { type: 'toggle', tag: 'Mixer' })
    const { page, tag, devices } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), {
      ...plant,
      screens: [
        screen('main', [press('Ask', 0, 0, open('ask')), mix]),
        popup('ask', 'modal', { elements: [cut] }),
      ],
    })
    await tap(page, 'Ask')
    await act(page)
    await expect.poll(() => titles(page)).toEqual([])
    // On a busy machine, the popup may seem to have closed by itself: what lay behind it then takes no press at first.
    await letPass(page, 600)
    await tap(page, 'Mix')
    // If closing the popup had ended anything, the engine would have been told before.
    await expect.poll(() => tag('Mixer')).toBe(true)
    expect(devices[0]!.written).toEqual([['Valve', true]])
    await page.close()
    await expect.poll(() => devices[0]!.written.at(-1)).toEqual(['Valve', false])
  },
)

test('a popup whose screen a new project no longer has leaves nothing in the way', async () => {
  const { page, engine } = await openStage()
  await tap(page, 'Face')
  await dialog(page, 'face 3').waitFor()
  const screens = project.screens?.filter(({ id }) => id !== 'face')
  await engine.deployPackage(packageOf({ ...project, screens } as ProjectDocument, [engineer, olga]), 'test')
  await tap(page, 'Valve')
  expect(await page.locator('.hmi-backdrop').count()).toBe(0)
})

test('floating popups leave the screen usable, follow the finger, and come to the top when pressed', async () => {
  const { page, tag } = await openStage()
  await tap(page, 'Note')
  await tap(page, 'Direct')
  await tap(page, 'Note two')
  const [first, second] = [dialog(page, 'note 1'), dialog(page, 'note 2')]
  const place = async () => (await first.boundingBox())!
  const before = await place()
  expect((await second.boundingBox())!.x - before.x).toBe(28 * 2)
  await page.mouse.move(before.x + 40, before.y + 20)
  await page.mouse.down()
  await page.mouse.move(before.x - 60, before.y + 120, { steps: 3 })
  await page.mouse.up()
  expect(await place()).toMatchObject({ x: before.x - 100, y: before.y + 100 })
  // The press has raised this popup, so that Escape closes it first.
  await first.getByText('note act').click()
  await expect.poll(() => tag('Mixer')).toBe(true)
  await page.keyboard.press('Escape')
  await expect.poll(() => titles(page)).toEqual(['note 2'])
  await tap(page, 'Next')
  await expect.poll(() => titles(page)).toEqual([])
  await tap(page, 'Back')
  await page.getByText('Next').waitFor()
})

test('a popup that was dragged away keeps a piece in reach, and opens again whole', async () => {
  const { page } = await openStage()
  const note = dialog(page, 'note 1')
  const place = async () => (await note.boundingBox())!
  for (const [x, y, seen] of [
    [-900, 600, { x: 2 * (96 - 300) }],
    [1900, 1400, { x: 1600 - 2 * 96, y: 900 - 2 * 40 }],
  ] as const) {
    await tap(page, 'Note')
    const { x: left, y: top } = await place()
    await page.mouse.move(left + 40, top + 20)
    await page.mouse.down()
    await page.mouse.move(x, y, { steps: 3 })
    await page.mouse.up()
    expect(await place()).toMatchObject(seen)
  }
  await tap(page, 'Note')
  await expect.poll(place).toMatchObject({ x: 1600 - 2 * 300, y: 900 - 2 * (200 + 40) })
})

test('a popup or a faceplate shows a screen only to those who may see it', async () => {
  const { page, signIn } = await openStage()
  await page.locator('[data-el="sealed"]').getByText('Not permitted').waitFor()
  await tap(page, 'Secret')
  await page.getByText('Your role cannot open this screen.').waitFor()
  expect(await titles(page)).toEqual([])
  signIn('eve')
  await expect
    .poll(async () => {
      await tap(page, 'Secret')
      return titles(page)
    })
    .toEqual(['secret 1'])
  await page.locator('[data-el="sealed"]').getByText('secret act').waitFor()
  signIn('olga')
  await expect.poll(() => titles(page)).toEqual([])
})

test('a screen that only takes another size is not opened again, and keeps what is held', async () => {
  const opened = { screenOpen: [{ type: 'write', tag: 'Valve', value: true }], click: [] }
  const right = { events: opened, constraints: { h: 'right', v: 'top' } }
  const screens = [
    screen(
      'main',
      [
        press('Hold', 0, 0, { type: 'momentary', tag: 'Mixer' }),
        element('edge', 'core.text', { x: 700, w: 100, h: 48, props: { text: 'Edge' }, ...right }),
      ],
      { width: 800, height: 450, scaleMode: 'none' },
    ),
  ]
  const { page, tag, devices } = await openLivePage(
    new URL('pages/stage.tsx', import.meta.url),
    { ...plant, screens },
    { viewport: { width: 800, height: 450 } },
  )
  await expect.poll(() => devices[0]!.written).toEqual([['Valve', true]])
  await page.getByText('Hold', { exact: true }).hover()
  await page.mouse.down()
  await expect.poll(() => tag('Mixer')).toBe(true)
  await page.setViewportSize({ width: 1000, height: 450 })
  await expect.poll(async () => (await page.locator('[data-el="edge"]').boundingBox())!.x).toBe(900)
  expect(await page.locator('.held').count()).toBe(1)
  await page.mouse.up()
  await expect.poll(() => tag('Mixer')).toBe(false)
  // If the new size had begun anything, the engine would have been told before.
  expect(devices[0]!.written).toHaveLength(1)
})

test('a script leads the window to another screen, also from one with a faceplate', async () => {
  const faceplate = element('face', 'core.faceplate', { w: 300, h: 200, props: { screenId: 'unit' } })
  const screens = [
    screen('main', [faceplate], { width: 800, height: 450 }),
    screen('unit', [press('Unit', 0, 0)], { width: 300, height: 200 }),
    screen('second', [press('Arrived', 0, 0)], { width: 800, height: 450 }),
  ]
  const { page, engine } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), {
    ...plant,
    screens,
  })
  await page.getByText('Unit').waitFor()
  engine.parts.events.broadcast('uiAction', {
    id: 'one',
    type: 'navigate',
    screenId: 'second',
    scriptId: 's',
    cid: 'c',
  })
  await page.getByText('Arrived').waitFor()
})
