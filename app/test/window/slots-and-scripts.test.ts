/*
 * Runs small projects in a real window and checks where popups stand among the slots of a layout,
 * whose rights count for what a screen does by itself, and whether texts of alarms are shown
 * whole. The tests on slots start from `dairy`, which `openDairy` opens, and press buttons by
 * their texts. Some of them swap or extend its first screens by position, so the order of 'frame'
 * and 'tall' in `dairy` must stay.
 */
import { element, memoryTag, packageOf, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openWindow, ROLES } from '../../test-support/open-window.ts'

/**
 * The keys become the ids of the scripts in the project and, through `Deed`, the names that a
 * button may give.
 */
const SCRIPTS = {
  open: 'nav.popup("face")',
  close: 'nav.closePopup()',
  leave: 'nav.goto("second"); nav.popup("note")',
  secret: 'nav.popup("secret")',
}
type Deed = keyof typeof SCRIPTS | object[]

/**
 * A string runs the script of that id; an array is taken as the actions themselves. The element's
 * id is the text without spaces, so two buttons with the same text on one screen would share an
 * id.
 */
const button = (text: string, y: number, deed: Deed) =>
  element(text.replaceAll(' ', ''), 'core.text', {
    ...{ x: 4, y, w: 116, h: 40, props: { text } },
    events: { click: typeof deed === 'string' ? [{ type: 'script', scriptId: deed }] : deed },
  })
/**
 * `fields` comes last so that it can replace the size: 'hint' is made 126 wide, like the side
 * slot.
 */
const popup = (id: string, buttons: object[], fields: object = {}) =>
  screen(id, buttons as never, { kind: 'popup', width: 300, height: 200, ...fields })
const slot = (name: string, x: number, w: number) =>
  element(`slot-${name}`, 'core.screenSlot', { x, w, h: 480, props: { slot: name } })
/**
 * An element that acts without a press. It is bound to 'Level', so a new value of that tag sets
 * off its valueChange.
 */
const byItself = (id: string, events: object) =>
  element(id, 'core.text', {
    bindings: { value: { tag: 'Level' } },
    events: { click: [], ...events },
  })

/** A narrow slot beside the main one, whose first screen is three times as high as the window. */
const dairy: ProjectDocument = {
  id: 'dairy',
  name: 'Dairy',
  settings: { startScreen: 'tall', anonymousRole: 'viewer', display: { layoutId: 'frame' } },
  roles: ROLES,
  tags: [memoryTag('Level'), memoryTag('Valve', { dataType: 'bool' })],
  scripts: Object.entries(SCRIPTS).map(([id, code]) => ({ id, name: id, code, trigger: { type: 'action' } })),
  screens: [
    screen('frame', [slot('side', 0, 126), slot('main', 126, 674)], {
      ...{ kind: 'layout', width: 800, height: 480 },
    }),
    screen(
      'tall',
      [
        button('Side', 0, [{ type: 'navigate', screenId: 'side', target: 'side' }]),
        button('Script opens', 1000, 'open'),
        button('Opens', 1060, [{ type: 'openPopup', screenId: 'face' }]),
        button('Next', 1120, [{ type: 'navigate', screenId: 'second' }]),
        button('Main note', 1180, [{ type: 'openPopup', screenId: 'note' }]),
      ],
      { width: 674, height: 1440, scaleMode: 'scroll' },
    ),
    screen('second', [button('Arrived', 0, []), button('Asks too much', 60, 'secret')], {
      width: 674,
      height: 480,
    }),
    screen(
      'side',
      [
        button('Aside script', 0, 'open'),
        button('Aside face', 60, [{ type: 'openPopup', screenId: 'face' }]),
        button('Aside hint', 120, [{ type: 'openPopup', screenId: 'hint' }]),
      ],
      { width: 126, height: 480 },
    ),
    popup('face', [button('OK', 0, 'close'), button('Leave', 60, 'leave')]),
    popup('note', [button('Noted', 0, 'close')], { popup: { mode: 'floating', chrome: 'none' } }),
    popup('hint', [button('Seen', 0, 'close')], { width: 126, popup: { mode: 'floating', chrome: 'none' } }),
    popup('secret', [], { permission: 'engineer' }),
  ] as ProjectDocument['screens'],
}

/**
 * A loose match ignores case and accepts parts of a text: 'Opens' would also find 'Script opens',
 * and a click that finds two elements fails.
 */
const tap = (page: Page, text: string) => page.getByText(text, { exact: true }).click()
const dialogs = (page: Page) => page.locator('.hmi-popup')
const toasts = (page: Page) => page.locator('.zm-toast')

/**
 * Returns once the button 'Side' is there, so a project given here needs one on its start screen.
 * `user` is for projects that show no screen before someone signs in; there the wait for 'Side'
 * would otherwise never end well.
 */
async function openDairy(project = dairy, user?: string) {
  const window = await openWindow(project, { viewport: { width: 800, height: 480 } })
  if (user) {
    await window.page.locator('.zm-system-login, .hmi-stage').first().waitFor()
    window.signIn(user)
  }
  await window.page.getByText('Side', { exact: true }).waitFor()
  return window
}

// 'Opens' lies at 1060 in a window 480 high, so the main slot has been scrolled when its popup
// comes. The other two ways start in the side slot.
test('a popup stands in the middle of what is seen of the main slot, whatever opens it in a narrow one', async () => {
  const { page, signIn } = await openDairy()
  signIn('olga')
  await tap(page, 'Side')
  for (const way of ['Opens', 'Aside face', 'Aside script']) {
    await tap(page, way)
    await dialogs(page).waitFor()
    // The main slot begins at 126 and is 674 wide, which gives x = 126 + 374 / 2 = 313. The popup
    // is 240 high, 40 more than its screen, which gives y = 120.
    expect(await dialogs(page).boundingBox()).toMatchObject({ x: 126 + (674 - 300) / 2, y: (480 - 240) / 2 })
    // A sooner press would count for what stood there before the popup.
    await page.waitForTimeout(500)
    await tap(page, way === 'Aside script' ? 'Leave' : 'OK')
    // Only 'face' has an 'OK'. After 'Leave' the popup 'note' stands there instead, so a wait for
    // no popup at all would fail.
    await dialogs(page).getByText('OK').waitFor({ state: 'detached' })
  }
  await page.getByText('Arrived').waitFor()
  await dialogs(page).getByText('Noted').waitFor()
})

test('a script closes the popup that was pressed last, whichever slot it is in', async () => {
  const { page, signIn } = await openDairy()
  signIn('olga')
  await tap(page, 'Side')
  await tap(page, 'Aside hint')
  await tap(page, 'Main note')
  await dialogs(page).nth(1).waitFor()
  // 'hint' is the older of the two popups, so a script that simply closed the newest one would
  // take 'note' away here.
  await tap(page, 'Seen')
  await dialogs(page).getByText('Seen').waitFor({ state: 'detached' })
  await tap(page, 'Noted')
  await dialogs(page).waitFor({ state: 'detached' })
})

test('only what a press began is refused with a notice, also through a script', async () => {
  const events = {
    screenOpen: [{ type: 'write', tag: 'Valve', value: true }],
    screenClose: [{ type: 'write', tag: 'Valve', value: false }],
    valueChange: [{ type: 'toggle', tag: 'Valve' }],
  }
  // These act while only the anonymous viewer is at the window. They write, and they ask for a
  // popup and a screen that need the permission 'engineer'.
  const asking = [
    byItself('writes', events),
    byItself('shows', { valueChange: [{ type: 'openPopup', screenId: 'secret' }] }),
    byItself('leads', { valueChange: [{ type: 'navigate', screenId: 'closed' }] }),
    element('level', 'core.value', { x: 200, w: 200, h: 60, bindings: { value: { tag: 'Level' } } }),
  ]
  const [frame, tall, ...others] = dairy.screens!
  const { page, engine, signIn } = await openDairy({
    ...dairy,
    screens: [
      frame!,
      { ...tall!, elements: [...tall!.elements!, ...asking] },
      ...others,
      screen('closed', [], { permission: 'engineer' }),
    ] as ProjectDocument['screens'],
  })
  // The first value has to be shown before the tag is set, so that the 7 arrives as a change and
  // sets off valueChange.
  await page.getByText('0.0').waitFor()
  engine.parts.tags.set('Level', { v: 7, q: 'good', ts: Date.now() })
  await page.getByText('7.0').waitFor()
  // Leaving 'tall' sets off its screenClose as well, so the count of notices below covers all
  // three events.
  await tap(page, 'Next')
  await page.getByText('Arrived').waitFor()
  expect([await toasts(page).count(), await page.getByRole('dialog').count()]).toEqual([0, 0])

  signIn('olga')
  await tap(page, 'Asks too much')
  await toasts(page).getByText('Your role cannot open this screen.').waitFor()
})

/** A screen that does something when it opens and when it closes, and one that leads there. */
function jogScreens(events: object) {
  // 'tall' is skipped because `start` takes over its id, and with it the role of start screen. Its
  // button is called 'Side' since `openDairy` waits for that text.
  const [frame, , ...others] = dairy.screens!
  const jogging = screen('jogging', [
    byItself('jog', events),
    button('Sign out', 60, [{ type: 'logout' }]),
    button('Leave', 120, [{ type: 'navigate', screenId: 'second' }]),
    button('Off', 180, [{ type: 'write', tag: 'Valve', value: false }]),
  ])
  const start = screen('tall', [button('Side', 0, [{ type: 'navigate', screenId: 'jogging' }])])
  return { frame, start, jogging, others }
}

test('what a screen has switched on goes off with it, though its operator has signed out', async () => {
  const { frame, start, jogging, others } = jogScreens({
    screenOpen: [{ type: 'write', tag: 'Valve', value: true }],
    screenClose: [{ type: 'write', tag: 'Valve', value: false }],
  })
  const screens = [frame, start, jogging, ...others] as ProjectDocument['screens']
  const { engine, page, tag, signIn } = await openDairy({ ...dairy, screens })
  signIn('olga')
  await tap(page, 'Side')
  // The wait for true comes first, since the later wait for false could otherwise be met before
  // the screen had written anything.
  await expect.poll(() => tag('Valve')).toBe(true)
  await tap(page, 'Sign out')
  // 'Off' writes the same tag. Once it is disabled, the window has gone over to the viewer's
  // rights, and only then does leaving the screen test anything.
  await page.locator('[data-el="Off"].disabled').waitFor()
  await tap(page, 'Leave')
  await expect.poll(() => tag('Valve')).toBe(false)
  const [last] = engine.parts.stores.audit.query({ action: 'tag.write' })
  expect([last!.user, await toasts(page).count()]).toEqual(['olga', 0])
})

// With 'viewer', signing out leads to the screen 'second'; with 'none', the window asks for a new
// sign-in. Both take the jogging screen away without a press on 'Leave'.
test.each([
  ['viewer', { afterLogout: 'second' }],
  ['none', {}],
])(
  'signing out waits for the script by which a screen switches off (role without it: %s)',
  async (anonymousRole, login) => {
    const { frame, start, jogging, others } = jogScreens({
      screenOpen: [{ type: 'write', tag: 'Valve', value: true }],
      screenClose: [{ type: 'script', scriptId: 'off' }],
    })
    const off = { id: 'off', name: 'off', code: 'tags.write("Valve", false)', trigger: { type: 'action' } }
    const project = {
      ...dairy,
      settings: { ...dairy.settings, anonymousRole, login },
      scripts: [off] as ProjectDocument['scripts'],
      screens: [frame, start, jogging, ...others] as ProjectDocument['screens'],
    }
    const { page, tag } = await openDairy(project, 'olga')
    await tap(page, 'Side')
    await expect.poll(() => tag('Valve')).toBe(true)
    await tap(page, 'Sign out')
    await expect.poll(() => tag('Valve')).toBe(false)
    expect(await toasts(page).count()).toBe(0)
  },
)

test('an open list of alarms cuts none of its texts once a deploy has enlarged them', async () => {
  const alarm = {
    id: 'hi',
    type: 'HI',
    limit: 8,
    classId: 'process',
    message: 'Cheese cellar far too warm again',
  }
  const size = { width: 800, height: 480 }
  // The ids 'frame' and 'tall' are kept because the settings of `dairy` name them. The tag starts
  // at 14, above the limit of 8, so there is an alarm from the beginning.
  const enlarged = (scale: number): ProjectDocument => ({
    ...{ id: 'dairy', name: 'Dairy', roles: ROLES, settings: dairy.settings },
    styles: { typography: { scale } } as ProjectDocument['styles'],
    alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 2, color: '#f00' }],
    tags: [memoryTag('Cellar.Temp', { source: { type: 'memory', initial: 14 }, alarms: [alarm] as never })],
    screens: [
      screen('frame', [slot('main', 0, 800)], { kind: 'layout', ...size }),
      screen('tall', [button('Next', 0, [{ type: 'navigate', screenId: 'alarms' }])], size),
      screen('alarms', [element('list', 'core.alarmList', { w: 400, h: 200 })], size),
    ] as ProjectDocument['screens'],
  })
  const { page, engine, users } = await openWindow(enlarged(1), { viewport: size })
  await tap(page, 'Next')
  const message = page.getByText(alarm.message)
  await message.waitFor()
  await engine.deployPackage(packageOf(enlarged(1.5), users), 'test')
  // 19.5px is 13px × 1.5. Waiting for it makes sure that the widths are measured after the deploy
  // has reached the window.
  await expect.poll(() => message.evaluate((text) => getComputedStyle(text).fontSize)).toBe('19.5px')
  for (const text of [message, page.getByText('Active alarms')]) {
    expect(await text.evaluate((text) => text.scrollWidth <= text.clientWidth)).toBe(true)
  }
})

// The last number is the width of the alarm page itself: 1480 of 1920 pixels, or 850 of 1024.
test.each([
  ['a large window', 1920, 1480],
  ['a panel', 1024, 850],
])('a page beside other things of %s shows its alarms whole', async (_, width, left) => {
  const alarm = { id: 'hi', type: 'HI', limit: 8, classId: 'process', message: 'Cheese cellar far too warm' }
  const { page } = await openWindow(
    {
      ...{ id: 'dairy', name: 'Dairy', settings: { startScreen: 'alarms', anonymousRole: 'operator' } },
      // The columns of pages are made for the window's own font.
      styles: { typography: { fontFamily: 'monospace' } } as ProjectDocument['styles'],
      roles: ROLES,
      alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 2, color: '#f00' }],
      tags: [memoryTag('Cellar.Temp', { source: { type: 'memory', initial: 14 }, alarms: [alarm] as never })],
      screens: [
        screen('alarms', [element('page', 'core.page', { w: left, h: 480, props: { page: 'alarms' } })], {
          width,
          height: 500,
        }),
      ] as ProjectDocument['screens'],
    },
    { viewport: { width, height: 600 } },
  )
  for (const text of [alarm.message, 'Cellar.Temp']) {
    const cell = page.getByRole('cell', { name: text, exact: true })
    await cell.waitFor()
    // A text that is cut is wider than its box. The second value guards against a column that has
    // shrunk to almost nothing.
    expect(await cell.evaluate((box) => [box.scrollWidth <= box.clientWidth, box.clientWidth > 60])).toEqual([
      true,
      true,
    ])
    expect(await cell.evaluate((box) => getComputedStyle(box).fontFamily)).toMatch(/^"Inter/)
  }
})
