/*
 * Checks which presses on a live panel count when one closely follows another, or when the thing
 * under the pointer has just changed. The tests share one panel document, open it afresh through
 * openPanel, press at page coordinates and read tags back to learn which button took the press.
 * Places are measured before the press that changes the screen, so that a later press can hit the
 * same spot whatever lies there by then. The waits between presses matter as much as the presses:
 * adding or dropping a pause changes what a test proves.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { holdTime, letPass, noticed, pressAt } from '@zelmora/ui/test-support'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** Presses that come right after others, and presses on elements that have just appeared by themselves. */

const size = { width: 1000, height: 600 }
/**
 * A button is 120 by 60 unless the caller overrides it, so its centre lies 60 right of and 30
 * below its corner. The fixed coordinates in the tests depend on this: the buttons at 300, 10 are
 * pressed at 360, 40. With no actions given, as for the lamp, the click list is empty.
 */
const button = (id: string, x: number, y: number, ...click: object[]) =>
  element(id, 'core.text', { x, y, w: 120, h: 60, props: { text: id }, events: { click } })
/**
 * A toggle reveals how many presses counted: from false, one press gives true and a second gives
 * false again. A plain write of true would hide the extra press.
 */
const toggle = { type: 'toggle', tag: 'Pump' }
const write = (tag: string, value: boolean) => ({ type: 'write', tag, value })

/**
 * Positions are chosen so that elements meet. "next" and "other" share a place on two screens, and
 * "standing" and "running" share one on the same screen, shown by different tags. "stop" begins at
 * y 72, two pixels below the end of "start" at 70. "area" spans x 700 to 940, with "spot" over 880
 * to 900 and "cover" over 700 to 820. "watch" opens the popup when Alert changes, which gives the
 * tests a popup that no press asked for. Moving an element can leave a test passing without its
 * overlap.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  tags: [
    memoryTag('Level', { source: { type: 'memory', initial: 62 }, min: 0, max: 90 }),
    ...['Pump', 'Alert', 'Fan', 'Stopped', 'Standing', 'Covered'].map((name) =>
      memoryTag(name, { dataType: 'bool' }),
    ),
  ],
  scripts: [
    { id: 'popup', name: 'popup', code: 'nav.popup("face")', trigger: { type: 'action' } },
    { id: 'goto', name: 'goto', code: 'nav.goto("second")', trigger: { type: 'action' } },
  ] as ProjectDocument['scripts'],
  screens: [
    screen(
      'main',
      [
        button('popup', 150, 400, { type: 'script', scriptId: 'popup' }),
        button('goto', 150, 480, { type: 'script', scriptId: 'goto' }),
        button('toggle', 10, 10, toggle),
        button('face', 440, 270, { type: 'openPopup', screenId: 'face', params: {} }),
        button('start', 150, 10, write('Fan', true)),
        { ...button('stop', 150, 72, write('Stopped', true)), bindings: { enabled: { tag: 'Fan' } } },
        { ...button('standing', 300, 10, toggle), bindings: { visible: { tag: 'Standing' } } },
        { ...button('running', 300, 10, toggle), bindings: { visible: { tag: 'Fan' } } },
        { ...button('new', 300, 100, toggle), bindings: { visible: { tag: 'Fan' } } },
        { ...button('area', 700, 10, toggle), w: 240 },
        { ...button('spot', 880, 10, write('Stopped', true)), w: 20 },
        { ...button('cover', 700, 10, write('Covered', false)), bindings: { visible: { tag: 'Covered' } } },
        button('next', 10, 270, { type: 'navigate', screenId: 'second' }),
        button('level', 440, 400, { type: 'setpoint', tag: 'Level' }),
        element('slider', 'core.slider', {
          x: 600,
          y: 447,
          w: 390,
          h: 80,
          bindings: { value: { tag: 'Level' } },
        }),
        element('watch', 'core.text', {
          bindings: { text: { tag: 'Alert' } },
          events: { click: [], valueChange: [{ type: 'openPopup', screenId: 'face', params: {} }] },
        }),
      ],
      size,
    ),
    screen(
      'second',
      [
        button('other', 10, 270, toggle),
        { ...button('lamp', 300, 10), bindings: { visible: { tag: 'Alert' } } },
      ],
      size,
    ),
    screen('face', [element('run', 'core.text', { w: 400, h: 300, events: { click: [toggle] } })], {
      kind: 'popup',
      width: 400,
      height: 300,
      popup: { mode: 'modal', chrome: 'none' },
    }),
  ] as ProjectDocument['screens'],
}

async function openPanel(by = 'mouse', viewport = size) {
  const live = await openLivePage(new URL('pages/stage.tsx', import.meta.url), panel, {
    viewport,
    hasTouch: by === 'finger',
  })
  const { page } = live
  // Alert starts as false and is shown as OFF, so the panel has its first tag values before a test
  // acts. A later change of Alert is then a real change for "watch".
  await noticed(page.locator('[data-el="watch"]').getByText('OFF'))
  await holdTime(page)
  return { ...live, press: (x: number, y: number) => pressAt(page, by, x, y) }
}

/**
 * The result is a pair of plain numbers, not a locator, so it stays usable after the element has
 * gone. Playwright waits for the element to exist but returns null for one that is not visible,
 * and the destructuring then fails the test.
 */
const centreOf = async (page: Page, selector: string) => {
  const { x, y, width, height } = (await page.locator(selector).boundingBox())!
  return [x + width / 2, y + height / 2] as const
}
/** Waits so long that another press no longer counts as the end of the first one. */
const pause = (page: Page) => letPass(page, 600)

test.each([
  ['mouse', 'face', 'run'],
  ['finger', 'face', 'run'],
  ['mouse', 'next', 'other'],
  ['finger', 'next', 'other'],
])('the second press of a double one, by %s on "%s", leaves "%s" alone', async (by, first, second) => {
  const { page, press, tag } = await openPanel(by)
  const place = await centreOf(page, `[data-el="${first}"]`)
  await press(...place)
  await page.locator(`[data-el="${second}"]`).waitFor()
  // This press falls on what the first one opened, at the same spot: for "face" that is 500, 300,
  // now inside the popup. Waiting for the second element first makes sure that there is something
  // to hit.
  await press(...place)
  // The pause has two uses: a wrongly accepted toggle gets time to reach Pump, and the press after
  // it stands on its own.
  await pause(page)
  expect(tag('Pump')).toBe(false)
  await press(...place)
  await expect.poll(() => tag('Pump')).toBe(true)
})

test.each(['mouse', 'finger'])(
  'half a second after a page has opened, its button takes a press by %s, though something blinks beside it',
  async (by) => {
    const { page, press, engine, tag } = await openPanel(by)
    const place = await centreOf(page, '[data-el="next"]')
    await press(...place)
    await page.locator('[data-el="other"]').waitFor()
    const lamp = page.locator('[data-el="lamp"]')
    // Three rounds of 200 ms make 600 ms since the page opened, while the lamp appears, vanishes
    // and appears again. If each such change started the waiting time anew, the press below would
    // be lost.
    for (const isLit of [true, false, true]) {
      engine.parts.tags.set('Alert', { v: isLit, q: 'good', ts: Date.now() })
      await lamp.waitFor({ state: isLit ? 'attached' : 'detached' })
      await letPass(page, 200)
    }
    await press(...place)
    await expect.poll(() => tag('Pump')).toBe(true)
  },
)

test.each([
  ['popup', 'run'],
  ['goto', 'other'],
])('what the script of a button opens by "%s" can be pressed at once', async (opener, id) => {
  const { page, press, tag } = await openPanel()
  await press(...(await centreOf(page, `[data-el="${opener}"]`)))
  const opened = page.locator(`[data-el="${id}"]`)
  await opened.waitFor()
  const { x, y } = (await opened.boundingBox())!
  // The offset is taken from the corner of the opened element and leads away from the opener,
  // whose centre was pressed before. There is no pause in between, since a press at another place
  // needs none.
  await press(x + 60, y + 30)
  await expect.poll(() => tag('Pump')).toBe(true)
})

test.each(['mouse', 'finger'])(
  'whoever comes back from elsewhere by %s means what lies there now',
  async (by) => {
    const { page, press, tag } = await openPanel(by)
    const place = await centreOf(page, '[data-el="next"]')
    await press(...place)
    await page.locator('[data-el="other"]').waitFor()
    // Nothing on the second screen lies at 500, 100. This press only moves the pointer away, so
    // that the next one at the old place is no longer the second half of a double press, even
    // without a pause.
    await press(500, 100)
    await press(...place)
    await expect.poll(() => tag('Pump')).toBe(true)
  },
)

test.each([
  ['mouse', size],
  ['finger', size],
  ['finger', { width: 800, height: 480 }],
])('a number typed at once by %s on a panel of %j arrives whole, and once', async (by, viewport) => {
  const { page, press, tag } = await openPanel(by, viewport)
  const key = (name: string) => centreOf(page, `.zm-keypad .keys > :text-is("${name}")`)
  const opener = await centreOf(page, '[data-el="level"]')
  await press(...opener)
  // The second press comes without waiting for the keypad and must neither enter a digit nor close
  // it.
  await press(...opener)
  await press(...(await key('3')))
  await press(...(await key('0')))
  // The place of OK has to be measured now, because the first press on it removes the keypad.
  const ok = await key('OK')
  await press(...ok)
  await page.locator('.zm-keypad').waitFor({ state: 'detached' })
  // This press falls on whatever the closed keypad had covered. Level must stay at 30: a lost
  // digit would have left 3 or 0, and an untouched tag 62.
  await press(...ok)
  await pause(page)
  expect(tag('Level')).toBe(30)
})

test('a keypad without room beside the finger takes no number that lacks a digit', async () => {
  const { page, press, tag } = await openPanel('finger', { width: 500, height: 500 })
  // The place of this press is the one at which a key of the keypad will appear.
  const opener = await centreOf(page, '[data-el="level"]')
  await press(...opener)
  const keys = page.locator('.zm-keypad .digit')
  await keys.first().waitFor()
  await press(...opener)
  // Playwright can tap only in a page opened with touch, hence the "finger" above. Both digits are
  // entered after the dropped press, yet the keypad keeps asking for the number again and OK stays
  // disabled until Clear.
  for (const digit of ['3', '0']) await keys.getByText(digit, { exact: true }).tap()
  await page.getByText('Press C and enter the number again').waitFor()
  expect(await page.getByRole('button', { name: 'OK' }).isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'Clear' }).tap()
  await keys.getByText('3', { exact: true }).tap()
  await page.getByRole('button', { name: 'OK' }).tap()
  await expect.poll(() => tag('Level')).toBe(3)
})

test.each(['mouse', 'finger'])('each of many quick presses by %s on one button counts', async (by) => {
  const { page, press, tag } = await openPanel(by)
  const place = await centreOf(page, '[data-el="toggle"]')
  for (const isOn of [true, false, true, false, true]) {
    await press(...place)
    // The short polling interval keeps the presses close together. A lost press leaves Pump at its
    // former value, and the poll runs out.
    await expect.poll(() => tag('Pump'), { interval: 5 }).toBe(isOn)
    // The element is drawn anew, as after a change.
    await page
      .locator('[data-el="toggle"] *')
      .first()
      .evaluate((drawn) => drawn.replaceWith(drawn.cloneNode(true)))
  }
})

test('what opens by itself takes no press that is on its way', async () => {
  const { page, press, engine, tag } = await openPanel()
  engine.parts.tags.set('Alert', { v: true, q: 'good', ts: Date.now() })
  await page.locator('[data-el="run"]').waitFor()
  // The popup came from the change of Alert, so no earlier press explains it. A press this soon
  // after it appears is dropped, and the same press after the pause counts.
  await press(500, 300)
  await pause(page)
  expect(tag('Pump')).toBe(false)
  await press(500, 300)
  await expect.poll(() => tag('Pump')).toBe(true)
})

test.each(['mouse', 'finger'])(
  '"Stop" right beside "Start" counts as soon as it is enabled, by %s',
  async (by) => {
    const { page, press, tag } = await openPanel(by)
    const [x, y] = await centreOf(page, '[data-el="start"]')
    // The two presses are only 15 pixels apart, at y 65 on "start" and y 80 on "stop". Start sets
    // Fan, which enables Stop, and no pause comes between them: nearness alone must not make the
    // second press part of a double one.
    await press(x, y + 25)
    await page.locator('[data-el="stop"].clickable').waitFor()
    await press(x, y + 40)
    await expect.poll(() => tag('Stopped')).toBe(true)
  },
)

test('a button that takes the place of another by itself takes no press that was meant for that one', async () => {
  const { page, press, engine, tag } = await openPanel()
  const set = (name: string, v: boolean) => engine.parts.tags.set(name, { v, q: 'good', ts: Date.now() })
  // "standing" stays for the length of a pause before "running" replaces it, so it counts as
  // something a person could have been aiming at.
  const change = async () => {
    set('Standing', true)
    await page.locator('[data-el="standing"]').waitFor()
    await pause(page)
    set('Standing', false)
    set('Fan', true)
    await page.locator('[data-el="running"]').waitFor()
  }
  await change()
  await press(360, 40)
  await pause(page)
  expect(tag('Pump')).toBe(false)
  await press(360, 40)
  await expect.poll(() => tag('Pump')).toBe(true)

  // Nothing else was at this place, so that only this element can be meant.
  set('Fan', false)
  await page.locator('[data-el="new"]').waitFor({ state: 'detached' })
  // "new" appears together with "running", but on empty ground. Pump is true from the first half,
  // so a press that counts turns it to false.
  await change()
  await press(360, 130)
  await expect.poll(() => tag('Pump')).toBe(false)
})

test('what is partly covered takes a press beside the cover, but none that was meant for it', async () => {
  const { page, press, engine, tag } = await openPanel()
  // The press at 890 hits "spot", which writes Stopped and leaves Pump alone. The one at 915 is
  // past its edge at 900 and so toggles Pump through "area".
  await press(890, 40)
  await press(915, 40)
  await expect.poll(() => tag('Pump')).toBe(true)

  engine.parts.tags.set('Covered', { v: true, q: 'good', ts: Date.now() })
  const cover = page.locator('[data-el="cover"]')
  await cover.waitFor()
  await pause(page)
  await press(810, 40)
  await cover.waitFor({ state: 'detached' })
  // The first press at 810 made the cover remove itself by writing false to Covered. This one
  // reaches "area" at the same place, and had it counted, Pump would have gone back to false.
  await press(810, 40)
  await pause(page)
  expect(tag('Pump')).toBe(true)
})
