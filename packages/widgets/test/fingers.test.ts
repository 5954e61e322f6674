/*
 * Drives a live page with touch input and checks which tags a finger changes and which it leaves
 * alone. One panel document holds the elements under test, and each test opens its own page of it
 * through openPanel. A test puts the finger down, moves it, lifts it or lets it rest, then polls a
 * tag or the page, because an effect arrives some time after the touch. Where nothing should
 * happen there is nothing to poll for, so the test first waits for another effect or a fixed time
 * and then reads the value once.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { fingerOn, holdTime } from '@zelmora/ui/test-support'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** What the touches of a finger press, with the browser's own recognition of gestures. */

const size = { w: 200, h: 64 }
/**
 * The empty click list comes before the spread: "fast" replaces it with its own click, while
 * "open" and "beside" pass a press action and keep the empty list next to it.
 */
const button = (id: string, x: number, y: number, events: object) =>
  element(id, 'core.text', { x, y, ...size, props: { text: id }, events: { click: [], ...events } })
/**
 * The tag name serves as both label and binding, so a touch on the control can be checked by
 * reading that tag.
 */
const control = (id: string, type: string, x: number, y: number, tag: string) =>
  element(id, `core.${type}`, { x, y, ...size, props: { label: tag }, bindings: { value: { tag } } })
const toggle = (tag: string) => ({ click: [{ type: 'toggle', tag }] })
const bool = (name: string) => memoryTag(name, { dataType: 'bool' })

const DOSES = ['Dose1', 'Dose2', 'Dose3', 'Dose4', 'Dose5']

/**
 * The setpoint and the slider share Level, which starts at 60, so a write from either shows up in
 * the same tag. Speed starts at 80 and has a confirmMode, which is why the write of 100 by "fast"
 * goes through a Confirm button. The checkbox in the popup is stretched to 300 by 100, the full
 * width and half the height of the popup.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  tags: [
    ...['Pump', 'Mode', 'Hidden'].map(bool),
    memoryTag('Speed', {
      confirmMode: 'afterEntry',
      min: 0,
      max: 100,
      source: { type: 'memory', initial: 80 },
    }),
    memoryTag('Note', { dataType: 'string' }),
    ...DOSES.map((name) => memoryTag(name)),
    memoryTag('Level', { min: 0, max: 100, source: { type: 'memory', initial: 60 } }),
  ],
  components: [
    { id: 'card', name: 'Card', width: 200, height: 64, elements: [element('face', 'core.text', size)] },
  ] as unknown as ProjectDocument['components'],
  screens: [
    screen(
      'main',
      [
        button('pump', 20, 20, toggle('Pump')),
        element('card', 'core.component', {
          x: 240,
          y: 20,
          ...size,
          component: 'card',
          events: toggle('Pump'),
        }),
        control('mode', 'checkbox', 460, 20, 'Mode'),
        control('level', 'setpoint', 680, 20, 'Level'),
        control('speed', 'slider', 20, 200, 'Level'),
        control('note', 'textInput', 680, 120, 'Note'),
        button('fast', 240, 120, { click: [{ type: 'write', tag: 'Speed', value: 100 }] }),
        element('table', 'core.table', {
          ...{ x: 460, y: 200, w: 420, h: 160 },
          props: {
            tags: DOSES,
            columns: ['name', 'value'],
            edit: 'writable',
            paging: 'scroll',
          },
        }),
        button('open', 350, 418, { press: [{ type: 'openPopup', screenId: 'popup', params: {} }] }),
        button('beside', 20, 300, { press: [{ type: 'openPopup', screenId: 'popup', params: {} }] }),
      ],
      { width: 900, height: 1000, scaleMode: 'scroll' },
    ),
    screen(
      'popup',
      [control('hidden', 'checkbox', 0, 0, 'Hidden')].map((item) => ({ ...item, w: 300, h: 100 })),
      {
        kind: 'popup',
        width: 300,
        height: 200,
        popup: { mode: 'modal', chrome: 'none' },
      },
    ),
  ] as ProjectDocument['screens'],
}

/**
 * The wait for the pump ensures that the panel is drawn before a test starts to touch it. `box`
 * finds an element by its data-el value, where "card/face" means the element "face" inside the
 * component "card".
 */
async function openPanel() {
  const live = await openLivePage(new URL('pages/stage.tsx', import.meta.url), panel, { hasTouch: true })
  const box = (id: string) => live.page.locator(`[data-el="${id}"]`)
  await box('pump').waitFor()
  return { ...live, box, finger: await fingerOn(live.page), dialog: live.page.getByRole('dialog') }
}

test('a finger that rests on something before it goes up has pressed it, once', async () => {
  const { box, finger, tag, dialog } = await openPanel()
  await finger.rest(box('pump'))
  await expect.poll(() => tag('Pump')).toBe(true)
  await finger.rest(box('card/face'))
  await expect.poll(() => tag('Pump')).toBe(false)
  await finger.rest(box('mode').locator('label'))
  await expect.poll(() => tag('Mode')).toBe(true)

  // The tag holds 60 when the keypad opens, yet 7 and OK must give 7 and not 607: the first digit
  // replaces the old value.
  await finger.rest(box('level'))
  await finger.rest(dialog.getByRole('button', { name: '7' }))
  await finger.rest(dialog.getByRole('button', { name: 'OK' }))
  await expect.poll(() => tag('Level')).toBe(7)

  await finger.rest(box('fast'))
  const confirm = dialog.getByRole('button', { name: 'Confirm' })
  // A disabled button gives no click, so resting on Confirm too early would leave Speed at 80.
  await expect.poll(() => confirm.isEnabled()).toBe(true)
  await finger.rest(confirm)
  await expect.poll(() => tag('Speed')).toBe(100)
  // Pump was toggled twice and Mode once. Reading them again after the dialog steps reveals a
  // second click that came too late for the polls above.
  expect([tag('Pump'), tag('Mode')]).toEqual([false, true])
})

test('what a finger presses has no focus ring, unless it is typed in', async () => {
  const { page, box, finger, dialog } = await openPanel()
  const press = async (target: Locator) => {
    await finger.down(target)
    await finger.up()
  }
  // An element without focus yields a string instead of false. So toBe(false) passes only if the
  // element has the focus and shows no ring, not because the focus went elsewhere.
  const isRinged = (target: Locator) =>
    target.evaluate((element) =>
      element === document.activeElement ? element.matches(':focus-visible') : 'not focused',
    )
  const checkbox = box('mode').locator('input')
  await press(box('pump'))
  await expect.poll(() => isRinged(box('pump'))).toBe(false)
  await press(box('mode').locator('label'))
  await expect.poll(() => isRinged(checkbox)).toBe(false)
  await press(box('level'))
  await expect.poll(() => isRinged(dialog.locator('.display'))).toBe(false)
  await press(dialog.getByRole('button', { name: 'Cancel' }))
  await expect.poll(() => isRinged(box('level'))).toBe(false)

  // Cancel gave the focus back to the setpoint, so one step backwards lands on the checkbox, the
  // element before it on the screen. This is the same checkbox that had no ring after a touch;
  // reached by keyboard it must have one.
  await page.keyboard.press('Shift+Tab')
  await expect.poll(() => isRinged(checkbox)).toBe(true)
  // Browsers match :focus-visible on a text input however it got the focus, because the keyboard
  // types into it.
  await press(box('note').locator('input'))
  await expect.poll(() => isRinged(box('note').locator('input'))).toBe(true)
})

// Both openers act on press, so the popup appears while the finger is still down. If lifting it
// toggled the checkbox, the second press would toggle Hidden back and the poll for true would
// fail.
test.each(['open', 'beside'])('a popup that opens in mid-press takes none of it: "%s"', async (opener) => {
  const { page, box, finger, tag } = await openPanel()
  const popup = page.locator('.hmi-popup')
  await finger.down(box(opener))
  await popup.waitFor()
  await finger.up()
  // The value was written only once, by the second press.
  await finger.down(popup.locator('input'))
  await finger.up()
  await expect.poll(() => tag('Hidden')).toBe(true)
})

test('a finger that begins on a slider scrolls the screen and writes nothing', async () => {
  const { page, box, finger, tag } = await openPanel()
  // The screen has just opened by itself, whose presses are judged by what lay there before.
  await holdTime(page)
  // The bounding box is relative to the viewport, so its y falls when the content scrolls up.
  const top = async () => (await box('speed').boundingBox())!.y
  const before = await top()
  await finger.down(box('speed').locator('input'))
  // Ten steps add up to 20 across and 200 up, a mostly vertical swipe. The check asks for more
  // than 50 of these, which leaves room for the distance a browser uses up before it starts to
  // scroll.
  for (let step = 0; step < 10; step++) await finger.move(2, -20)
  await finger.up()
  await expect.poll(top).toBeLessThan(before - 50)
  expect(tag('Level')).toBe(60)

  // The whole swipe happens while the window is busy.
  await finger.down(box('speed').locator('input'))
  // Blocks the page's main thread for 300 ms. The promise is deliberately not awaited here: the
  // swipe has to be sent while the loop runs.
  const busy = page.evaluate(() => {
    const end = Date.now() + 300
    while (Date.now() < end);
  })
  await Promise.all([busy, finger.move(2, 100), finger.up()])
  // Waiting for the drawn 60.0 also catches a slider that wrote nothing but still shows the
  // position it was dragged to.
  await page.locator('[data-el="speed"]').getByText('60.0').waitFor()
  expect(tag('Level')).toBe(60)
})

test('a swipe over a number of a table scrolls, and a tap opens its keypad, however long it rests', async () => {
  const { page, box, finger, dialog } = await openPanel()
  const number = box('table').getByLabel('Dose1 value')
  const top = async () => (await number.boundingBox())!.y
  const before = await top()
  await finger.down(number)
  for (let step = 0; step < 10; step++) await finger.move(2, -20)
  await finger.up()
  await expect.poll(top).toBeLessThan(before)
  // A keypad opened by mistake would need a moment to appear, so a count of zero right after the
  // swipe would prove little.
  await page.waitForTimeout(300)
  expect(await dialog.count()).toBe(0)
  const last = box('table').getByLabel('Dose5 value')
  await last.scrollIntoViewIfNeeded()
  // Runs a quick tap and then a long rest on the same number. `finger.up` is handed to `then`
  // without its object, so it has to work without `this`.
  for (const press of [() => finger.down(last).then(finger.up), () => finger.rest(last)]) {
    await press()
    const cancel = dialog.getByRole('button', { name: 'Cancel' })
    await cancel.waitFor()
    await finger.down(cancel)
    await finger.up()
    // The first dialog must be gone before the next round, or that round could find the old Cancel
    // button and pass without a new keypad.
    await dialog.waitFor({ state: 'detached' })
  }
  expect(await page.locator('[data-osk-panel]').count()).toBe(0)
})

test.each(['pump', 'card/face'])('a finger that rolls on "%s" presses it', async (id) => {
  const { page, box, finger, tag } = await openPanel()
  await finger.down(box(id))
  // The drift adds up to 30 sideways on an element 200 wide. The pauses let the page see separate
  // moves instead of one jump.
  for (let step = 0; step < 3; step++) {
    await finger.move(10, 0)
    await page.waitForTimeout(30)
  }
  await finger.up()
  await expect.poll(() => tag('Pump')).toBe(true)
})

test('a swipe over a button presses nothing, however slow the panel', async () => {
  const { page, box, finger, tag } = await openPanel()
  // A CDP session exists only in Chromium-based browsers, so this test depends on one. Rate 20
  // slows the page's CPU twentyfold, while the finger keeps its pace.
  const browser = await page.context().newCDPSession(page)
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 20 })
  await finger.down(box('pump'))
  // Covers 30 in total, as far as the rolling finger above, but upwards, the way the screen
  // scrolls. That direction is what makes it a swipe and not a press.
  for (let step = 0; step < 6; step++) await finger.move(0, -5)
  await finger.up()
  // On the slowed page a wrong press could reach the tag late, so the test allows it a full second
  // before it reads Pump.
  await page.waitForTimeout(1000)
  expect(tag('Pump')).toBe(false)
})
