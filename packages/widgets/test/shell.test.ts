/*
 * Drives the shell page in a real browser with a touch keyboard, a login form and a user badge,
 * and checks what reaches the tags. Tests of one screen start from openShell, which signs in a
 * given user or nobody; the timing tests start from openFields, which sends raw touches to places
 * measured beforehand. Input goes through the page, and the result is read back from a tag, from
 * the audit store or from the page. Since the page reacts later than the input, most results are
 * polled.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { PackedUser, ProjectDocument } from '@zelmora/project-schema/test-support'
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** Olga's password is "river-4711", her PIN "4711". */
const olga: PackedUser = {
  username: 'olga',
  displayName: 'Olga M.',
  roles: ['operator'],
  password:
    '$argon2id$v=19$m=19456,t=2,p=1$NnTTttSIALjGq5qNRF6JRA$d4+tMcTe95ONs7QGh1DDBBPsLHvoFmGxTDtxfsOMDq8',
  pin: '$argon2id$v=19$m=19456,t=2,p=1$NELlJC6/csn0VghmQyhgjw$FO4D+7Q++50lVrba1SGRym7O7V6jQWWs74bnBKBVDNQ',
}

/**
 * Places matter here. The frame ends at 440 + 40 = 480, the bottom of the screen, and at 600 + 200
 * = 800, its right edge, so the menu of the badge has no room below it, and the frame clips its
 * content. The dose field ends at 464, low enough that a keyboard at the bottom would cover it.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main', login: { keyboard: 'on', afterLogin: 'main' }, anonymousRole: 'guest' },
  roles: [
    { id: 'operator', name: 'Operator', permissions: ['view', 'operate', 'setpoint'], areas: ['*'] },
    { id: 'guest', name: 'Guest', permissions: ['view'], areas: ['*'] },
  ],
  tags: [memoryTag('Batch', { dataType: 'string' }), memoryTag('Dose')],
  screens: [
    screen(
      'main',
      [
        element('login', 'core.loginForm', { x: 20, y: 20, w: 360, h: 300 }),
        element('frame', 'core.frame', { x: 600, y: 440, w: 200, h: 40, style: { clip: true } }),
        element('user', 'core.userBadge', { x: 600, y: 440, w: 200, h: 40, parent: 'frame' }),
        element('batch', 'core.textInput', {
          x: 400,
          y: 20,
          w: 200,
          h: 64,
          bindings: { value: { tag: 'Batch' } },
        }),
        element('dose', 'core.numericInput', {
          x: 400,
          y: 400,
          w: 180,
          h: 64,
          bindings: { value: { tag: 'Dose' } },
        }),
      ],
      { width: 800, height: 480 },
    ),
  ] as ProjectDocument['screens'],
}

/**
 * With null, the page opens with nobody signed in, although Olga still exists as a user.
 */
async function openShell(user: string | null) {
  const live = await openLivePage(new URL('pages/shell.tsx', import.meta.url), panel, {
    users: [olga],
    user,
    viewport: { width: 1024, height: 680 },
  })
  const keyboard = live.page.locator('[data-osk-panel]')
  // Finds keys by their exact text, because "1" would otherwise also match the key "123". Keys
  // that tests find by a label, such as Backspace and Enter, are clicked outside this helper. The
  // clicks are awaited one by one, so a key that appears only after a switch of layout can follow
  // the switch.
  const press = async (...keys: string[]) => {
    for (const key of keys) await keyboard.getByText(key, { exact: true }).click()
  }
  return { ...live, keyboard, press, box: (id: string) => live.page.locator(`[data-el="${id}"]`) }
}

test('on a red fill, all that the login form says can be read, its refusal too', async () => {
  const style = { fills: [{ type: 'solid', color: '#e5484d' }] }
  const form = element('login', 'core.loginForm', { w: 360, h: 340, style })
  const screens = [screen('main', [form], { width: 800, height: 480 })] as ProjectDocument['screens']
  const { page } = await openLivePage(
    new URL('pages/shell.tsx', import.meta.url),
    { ...panel, screens },
    { users: [olga], user: null },
  )
  await page.getByLabel('Username').fill('olga')
  await page.getByLabel('Password').fill('wrong')
  await page.keyboard.press('Enter')
  // The colors are collected once, so the refusal has to be on the page before that.
  await page.getByRole('alert').waitFor()
  const colors = await page
    .locator('.zm-login :is(p, .label, .mode)')
    .evaluateAll((texts) => texts.map((text) => getComputedStyle(text).color))
  const text = await page.locator('[data-el="login"]').evaluate((box) => getComputedStyle(box).color)
  // The set reduces equal colors to one. One text in another color would add an entry, and finding
  // no text at all would give an empty list; both fail.
  expect([...new Set(colors)]).toEqual([text])
})

test('one keyboard types into fields of screens and dialogs', async () => {
  const { page, tag, keyboard, press, box } = await openShell('olga')
  const batch = box('batch').locator('input')
  await batch.click()
  // Shift holds for one letter: "B" is followed by a small "a". The field then goes from "Ba1" by
  // Backspace to "Ba", and with the last two keys to "Ba2_".
  await press('Shift', 'B', 'a', '123', '1')
  await keyboard.getByLabel('Backspace').click()
  await press('2', '_', 'Close')
  await expect.poll(() => tag('Batch')).toBe('Ba2_')
  expect(await keyboard.count()).toBe(0)

  const dose = box('dose').locator('input')
  await dose.click()
  // The old value is selected so that the first key replaces it instead of adding to it.
  await dose.selectText()
  await press('-', '1', '.', '5')
  // At the bottom, the keyboard would cover the field.
  expect((await keyboard.boundingBox())!.y).toBe(0)
  // Enter writes the value but leaves the keyboard open, which is why Close is pressed afterwards.
  await page.keyboard.press('Enter')
  await expect.poll(() => tag('Dose')).toBe(-1.5)

  await press('Close')
  await page.getByRole('button', { name: 'Add a note' }).click()
  const reason = page.getByLabel('Reason')
  await reason.click()
  await press('IT', 'p', 'i', 'ù')
  expect(await reason.inputValue()).toBe('più')
  // The dialog stands above the keyboard, and its buttons stay in place until the press has ended.
  const dialog = page.getByRole('dialog')
  const place = (await dialog.boundingBox())!
  expect(place.y + place.height).toBeLessThan((await keyboard.boundingBox())!.y)
  // A click needs press and release on the same button. Pressing takes the focus from the field,
  // so a dialog that moved at once would slip away from under the pointer and never close.
  await dialog.getByRole('button').first().hover()
  await page.mouse.down()
  expect(await dialog.boundingBox()).toEqual(place)
  await page.mouse.up()
  await dialog.waitFor({ state: 'detached' })
  expect(await keyboard.count()).toBe(0)
})

test('a keyboard that is about to close types no rest of a number', async () => {
  const { tag, keyboard, press, box } = await openShell('olga')
  const dose = box('dose').locator('input')
  await dose.click()
  await keyboard.waitFor()
  // A first digit that came too soon has pressed the screen, and a slow panel still shows the keyboard.
  await dose.evaluate((field) => {
    // The keys are looked up before the blur, and the events are sent in the same run of script,
    // so they reach the keys even while the keyboard is on its way out.
    const keys = [...document.querySelectorAll('[data-osk-panel] button')]
    const send = (name: string, ...types: string[]) => {
      const key = keys.find((key) => key.textContent === name || key.ariaLabel === name)!
      for (const type of types) key.dispatchEvent(new PointerEvent(type, { bubbles: true, detail: 1 }))
    }
    field.blur()
    send('5', 'pointerdown')
    send('Enter', 'pointerdown', 'click')
  })
  await keyboard.waitFor({ state: 'detached' })
  // Neither the late 5 nor the Enter may have written anything. The same field then has to take 75
  // as usual.
  expect(tag('Dose')).toBe(0)
  await dose.click()
  await press('7', '5')
  await keyboard.getByLabel('Enter').click()
  await expect.poll(() => tag('Dose')).toBe(75)
})

/** A panel with two number fields, "D" and "R". Nobody who taps on it waits for its answer before the next tap. */
async function openFields() {
  const field = (tag: string, y: number) =>
    element(tag, 'core.numericInput', { y, w: 180, h: 64, bindings: { value: { tag } } })
  const screens = [screen('main', [field('Dose', 0), field('Rate', 80)], { width: 800, height: 480 })]
  const { engine, page } = await openLivePage(
    new URL('pages/shell.tsx', import.meta.url),
    { ...panel, tags: [memoryTag('Dose'), memoryTag('Rate')], screens } as ProjectDocument,
    { users: [olga], hasTouch: true },
  )
  // Gives the center of an element in page coordinates, the form in which a touch is sent.
  const placeOf = async (target: Locator) => {
    const { x, y, width, height } = (await target.boundingBox())!
    return { x: x + width / 2, y: y + height / 2 }
  }
  const dose = page.locator('[data-el="Dose"] input')
  // The keys can be measured only while the keyboard is open. This tap also leaves the focus in
  // "D", so the first digits of a test go there.
  await dose.tap()
  await page.locator('[data-osk-panel]').waitFor()
  const places = new Map([
    ['D', await placeOf(dose)],
    ['R', await placeOf(page.locator('[data-el="Rate"] input'))],
  ])
  for (const key of '123456789') {
    places.set(key, await placeOf(page.locator('[data-osk-panel]').getByText(key, { exact: true })))
  }
  const browser = await page.context().newCDPSession(page)
  // Sends each touch without waiting for the page to answer, with 30 ms after each event, so one
  // tap takes about 60 ms. The promises are awaited together at the end, where a failed send shows
  // up. Places are not measured again, so fields and keys must stay where they were.
  const tap = async (keys: string) => {
    const sent: Promise<unknown>[] = []
    for (const key of keys) {
      for (const [type, touchPoints] of [
        ['touchStart', [places.get(key)!]],
        ['touchEnd', []],
      ] as const) {
        sent.push(browser.send('Input.dispatchTouchEvent', { type, touchPoints: [...touchPoints] }))
        await page.waitForTimeout(30)
      }
    }
    await Promise.all(sent)
  }
  // The newest write comes first, so the expected lists read backwards.
  const written = () => engine.parts.stores.audit.query({ action: 'tag.write' }).map((row) => row.newValue)
  return { page, browser, tap, written }
}

test('whoever taps from field to field on a slow panel loses no digit', async () => {
  const { browser, tap, written } = await openFields()
  await browser.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  // Each tap on the other field writes the number before it: 1234 in "D", 9355 in "R", 567 in "D",
  // 8 in "R". The final "D" is there to have the 8 written.
  await tap('1234R9355D567R8D')
  await expect.poll(written).toEqual(['8', '567', '9355', '1234'])
})

test('a panel that was busy during some taps gives no field the focus back', async () => {
  const { page, tap, written } = await openFields()
  // Not awaited here, so that the taps arrive while the loop blocks the page. Five taps take about
  // 300 ms of its 1000.
  const busy = page.evaluate(() => {
    const end = Date.now() + 1000
    while (Date.now() < end);
  })
  await tap('1R2D3')
  await busy
  // By now, the browser has sent its own clicks on the fields.
  await page.waitForTimeout(300)
  // The 3 went into "D" before the pause. If a late click had moved the focus to "R", the 4 would
  // land there and "34" would never be written.
  await tap('4R')
  await expect.poll(written).toEqual(['34', '2', '1'])
})

test('the login form signs in with password or PIN, and says why it does not', async () => {
  const { page, box, keyboard, press } = await openShell(null)
  const form = box('login')
  await expect.poll(() => form.innerText()).toContain('After sign-in: main')
  // Nobody has tapped a field yet: the form opens the keyboard by itself, and the username can be
  // typed straight away.
  await expect.poll(() => keyboard.count()).toBe(1)
  await page.keyboard.type('olga')
  await form.getByLabel('Password').fill('wrong')
  await page.keyboard.press('Enter')
  await expect.poll(() => form.getByRole('alert').innerText()).toBe('Invalid username or password')
  expect(await form.getByLabel('Password').inputValue()).toBe('')

  await form.getByRole('button', { name: 'PIN' }).click()
  // The letter is dropped and the length ends at eight digits: "12a3456789" becomes "123456789"
  // and then "12345678".
  await form.getByLabel('PIN').pressSequentially('12a3456789')
  expect(await form.getByLabel('PIN').inputValue()).toBe('12345678')
  await form.getByLabel('PIN').fill('4711')
  await press('Close')
  await form.getByRole('button', { name: 'Sign in' }).click()
  await expect.poll(() => form.innerText()).toContain('Signed in as')
  // The field has disappeared, and the keyboard with it.
  await expect.poll(() => keyboard.count()).toBe(0)
})

test('the menu of the badge stays on the screen, offers what the user may do, and closes', async () => {
  const { page, box } = await openShell('olga')
  const badge = box('user').getByRole('button')
  expect(await badge.innerText()).toMatch(/Operator$/)
  await badge.click()
  const menu = page.locator('.hmi-user-menu')
  expect(await menu.getByRole('button').allInnerTexts()).toEqual([
    'Change password…',
    'Switch user…',
    'Sign out',
  ])
  const place = (await menu.boundingBox())!
  const above = (await badge.boundingBox())!
  // The menu has to end above the badge, since the badge already stands at the bottom edge of the
  // screen.
  expect(place.y + place.height).toBeLessThan(above.y)
  await page.keyboard.press('Escape')
  expect(await menu.count()).toBe(0)
  await badge.click()
  await page.mouse.click(5, 5)
  expect(await menu.count()).toBe(0)
  await badge.click()
  await menu.getByText('Sign out').click()
  await expect.poll(() => badge.innerText()).toBe('Sign in')
  expect(await page.title()).toBe('logout')
})
