/*
 * Drives the keypad and the confirmation dialog of a live screen with real mouse and key events,
 * and compares what the dialog shows with what the engine's tags hold. Most checks are about
 * timing: a key or press that was meant for something earlier must not act on a dialog that has
 * just appeared. `openPanel` brings up the shared project, and `stopClock` lets a test move the
 * page's time by exact steps.
 */
import { element, engineer, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

const button = (id: string, x: number, y: number, events: object, fields: object = {}) =>
  element(id, 'core.text', { x, y, w: 120, h: 60, props: { text: id }, events, ...fields })
const click = (...actions: object[]) => ({ click: actions })

/**
 * Level is written through the keypad, while Speed and Mode ask for a confirmation after the
 * entry. Pump tells whether a click went through a dialog to the card behind it, and Alert opens a
 * second keypad without any click.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  tags: [
    memoryTag('Level', {
      description: 'Well level that starts the lead pump',
      source: { type: 'memory', initial: 62 },
      units: '%',
      min: 20,
      max: 90,
    }),
    memoryTag('Speed', { confirmMode: 'afterEntry', decimals: 0, source: { type: 'memory', initial: 900 } }),
    memoryTag('Mode', {
      dataType: 'string',
      confirmMode: 'afterEntry',
      source: { type: 'memory', initial: 'يدوي' },
    }),
    memoryTag('Pump', { dataType: 'bool' }),
    memoryTag('Alert', { dataType: 'bool' }),
  ],
  components: [
    {
      id: 'card',
      name: 'Card',
      width: 1000,
      height: 500,
      elements: [element('face', 'core.text', { w: 1000, h: 500 })],
    },
  ] as unknown as ProjectDocument['components'],
  screens: [
    screen(
      'main',
      [
        // This element would switch the pump wherever a dialog covers it.
        element('card', 'core.component', {
          y: 100,
          w: 1000,
          h: 500,
          component: 'card',
          events: click({ type: 'toggle', tag: 'Pump' }),
        }),
        button('level', 10, 10, click({ type: 'setpoint', tag: 'Level' })),
        button('speed', 150, 10, click({ type: 'write', tag: 'Speed', value: 1200.5 })),
        button('mode', 430, 10, click({ type: 'write', tag: 'Mode', value: 'آلي' })),
        button(
          'watch',
          290,
          10,
          { click: [], valueChange: [{ type: 'setpoint', tag: 'Speed' }] },
          {
            bindings: { text: { tag: 'Alert' } },
          },
        ),
      ],
      { width: 1000, height: 600 },
    ),
  ] as ProjectDocument['screens'],
}

/**
 * Besides the live page, the result has a locator for the dialog, which is looked up anew at each
 * use and so also finds a dialog that replaced another.
 */
async function openPanel(options = {}) {
  const live = await openLivePage(new URL('pages/screens.tsx', import.meta.url), panel, options)
  // The first value has come, so that only later values count as changes.
  await live.page.locator('[data-el="watch"]').getByText('OFF').waitFor()
  return { ...live, dialog: live.page.getByRole('dialog') }
}

test('the keypad writes what is typed, and nothing behind it acts', async () => {
  const { page, tag, dialog } = await openPanel()
  await page.locator('[data-el="level"]').click()
  await expect.poll(() => dialog.innerText()).toContain('Current 62.0 % · Range 20 … 90 %')
  // Gives 95, which is over the tag's maximum of 90.
  for (const key of ['9', '5']) await dialog.getByRole('button', { name: key }).click()
  expect(await dialog.innerText()).toContain('Maximum is 90')
  await dialog.getByRole('button', { name: 'Clear' }).click()
  // The comma works as the decimal sign, so these keys make 65.5.
  for (const key of ['6', '5', 'Comma', '5']) await page.keyboard.press(key)
  await page.keyboard.press('Control+0')
  await page.keyboard.press('Enter')
  await expect.poll(() => tag('Level')).toBe(65.5)
  expect(await dialog.count()).toBe(0)
  // The card lies behind the dialog and toggles Pump on a click, so a click that got through would
  // show here.
  expect(tag('Pump')).toBe(false)
})

// One opener leads to the keypad and the other to the confirmation, so both kinds of dialog are
// covered.
test.each(['level', 'speed'])('the dialog of "%s" closes when somebody else signs in', async (opener) => {
  const { page, signIn, dialog } = await openPanel({ users: [{ ...engineer, username: 'ann' }], user: 'eve' })
  await page.locator(`[data-el="${opener}"]`).click()
  await dialog.waitFor()
  signIn('ann')
  await dialog.waitFor({ state: 'detached' })
})

test('Enter on "Cancel" cancels', async () => {
  const { page, tag, dialog } = await openPanel()
  await page.locator('[data-el="level"]').click()
  await page.keyboard.type('70')
  await dialog.getByRole('button', { name: 'Cancel' }).focus()
  await page.keyboard.press('Enter')
  await expect.poll(() => dialog.count()).toBe(0)
  // Still the initial value: Enter acted on the focused button and did not send the typed 70.
  expect(tag('Level')).toBe(62)
})

test('a confirmation tells the very value, and the key that asked for it does not confirm', async () => {
  const { page, tag, dialog } = await openPanel()
  await page.locator('[data-el="speed"]').focus()
  await page.keyboard.down('Enter')
  const confirm = dialog.getByRole('button', { name: 'Confirm' })
  // Waits until the button has the focus, so that the repeats below really land on it.
  await confirm.and(page.locator(':focus')).waitFor()
  // Pressing a key down again without letting it go makes the browser report a repeat, as a held
  // key does.
  for (let repeat = 0; repeat < 5; repeat++) await page.keyboard.down('Enter')
  // The tag shows no decimals, but the new value keeps its ".5", since that is what would be
  // written.
  expect(await dialog.locator('.change > :is(.from, strong)').allInnerTexts()).toEqual(['900', '1,200.5'])
  expect(tag('Speed')).toBe(900)
  // Only a fresh press, after the key was let go, may confirm.
  await page.keyboard.up('Enter')
  await page.keyboard.press('Enter')
  await expect.poll(() => tag('Speed')).toBe(1200.5)
  await expect.poll(() => dialog.count()).toBe(0)
})

/** Stops the page's timers, but for the steps of `until`, which waits for something to appear. */
async function stopClock(page: Page) {
  await page.clock.install()
  // Jumps one minute ahead and stops there. From now on, the page's timers move only when a test
  // runs the clock.
  await page.clock.pauseAt(Date.now() + 60_000)
  return async (holds: () => Promise<boolean>) => {
    // Each try moves the page by 20 ms before it looks, so the clock stands close to the moment
    // when the awaited thing appeared.
    const step = async () => {
      await page.clock.runFor(20)
      return holds()
    }
    await expect.poll(step).toBe(true)
  }
}

test('a confirmation tells the old value before the new one in every language', async () => {
  const { page, dialog } = await openPanel()
  await page.locator('[data-el="mode"]').click()
  const [from, to] = [dialog.getByText('يدوي'), dialog.getByText('آلي')]
  // Both texts are Arabic and would run from right to left together, which would put the new value
  // on the left.
  expect((await from.boundingBox())!.x).toBeLessThan((await to.boundingBox())!.x)
})

test('of many quick presses of Enter, none confirms what the first one asked', async () => {
  const { page, tag, dialog } = await openPanel()
  await page.locator('[data-el="speed"]').focus()
  const until = await stopClock(page)
  await page.keyboard.press('Enter')
  const confirm = dialog.getByRole('button', { name: 'Confirm' })
  await until(async () => (await confirm.count()) > 0 && (await confirm.isEnabled()))
  // The presses come 200 ms apart and go on for a whole second, and still none counts. One press
  // after 500 ms of quiet does, so it is the pause before a press that matters and not the age of
  // the dialog.
  for (let press = 0; press < 5; press++) {
    await page.clock.runFor(200)
    await page.keyboard.press('Enter')
  }
  expect(await dialog.count()).toBe(1)
  expect(tag('Speed')).toBe(900)
  await page.clock.runFor(500)
  await page.keyboard.press('Enter')
  await expect.poll(() => tag('Speed')).toBe(1200.5)
})

test('a press that began before the confirmation could be read does not count', async () => {
  const { page, engine, tag, dialog } = await openPanel()
  // Replaced at once by the promise's resolve function, as a promise runs its executor
  // immediately.
  let answer = () => {}
  const isRead = new Promise<void>((resolve) => {
    answer = resolve
  })
  const handle = engine.handle.bind(engine)
  vi.spyOn(engine, 'handle').mockImplementation(async (session, request) => {
    // Holds back only the request for the confirmation; everything else goes through, so the rest
    // of the page works as usual.
    if (request.method === 'confirm.request') await isRead
    return handle(session, request)
  })
  await page.locator('[data-el="speed"]').click()
  const confirm = dialog.getByRole('button', { name: 'Confirm' })
  const { x, y } = (await confirm.boundingBox())!
  await page.mouse.move(x + 10, y + 10)
  // The button is in place but waits for the engine's answer. It becomes usable between this press
  // and its release, and such a press must not confirm.
  await page.mouse.down()
  answer()
  await expect.poll(() => confirm.isEnabled()).toBe(true)
  await page.mouse.up()
  expect(await dialog.count()).toBe(1)
  expect(tag('Speed')).toBe(900)
  // A whole click, begun when the button was usable, confirms.
  await confirm.click()
  await expect.poll(() => tag('Speed')).toBe(1200.5)
})

test('a newer keypad starts empty, and takes no key that was meant for the old one', async () => {
  const { page, engine, dialog } = await openPanel()
  await page.locator('[data-el="level"]').click()
  await page.keyboard.type('70')
  const until = await stopClock(page)
  // The element "watch" shows Alert, so this changes its value and opens the keypad for Speed over
  // the one for Level.
  engine.parts.tags.set('Alert', { v: true, q: 'good', ts: Date.now() })
  await until(async () => (await dialog.innerText()).includes('Speed'))
  // Typed the moment the new keypad appears, so it is dropped.
  await page.keyboard.type('1')
  expect(await dialog.locator('.entry').count()).toBe(0)
  await page.clock.runFor(500)
  await page.keyboard.type('5')
  // Neither the "70" of the old keypad nor the early "1" is left.
  expect(await dialog.locator('.entry').innerText()).toBe('5')
})
