/*
 * Drives the operator page in a browser while the test reads and changes the engine behind it, so
 * each test can compare what a person does on the page with the sessions, tags, requests and audit
 * entries that result. The tests build on one small project, which some of them alter by role or
 * screens, and openWindow returns the page together with the engine and a helper that signs
 * somebody in. Steps on the page reach the engine with a delay, so results there are mostly
 * polled, while dialogs are awaited by their accessible name. Sessions are the shared state to
 * watch: several tests keep a session object and move its idle time instead of waiting.
 */
import { element, memoryTag, packageOf, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { holdTime, letPass, noticed, pressAt } from '@zelmora/ui/test-support'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { openWindow } from '../../test-support/open-window.ts'

/**
 * One string serves two uses: Playwright presses it as a whole, and the test of the held key
 * splits it at the plus signs to press the keys one by one.
 */
const HOTKEY = 'Control+Alt+Shift+F10'

/**
 * The given settings are spread last and so win over the defaults: station({ anonymousRole: 'none'
 * }) keeps the start screen but locks out visitors. Speed is there for an entry on the keypad and
 * Jog for a press that lasts, because its button writes a momentary action.
 */
const station = (settings: object = {}): ProjectDocument => ({
  id: 'station',
  name: 'Pump station',
  settings: { startScreen: 'pumps', anonymousRole: 'viewer', ...settings },
  tags: [memoryTag('Speed', { max: 100 }), memoryTag('Jog', { dataType: 'bool' })],
  screens: [
    screen(
      'pumps',
      [
        element('speed', 'core.setpoint', { w: 200, h: 80, bindings: { value: { tag: 'Speed' } } }),
        element('jog', 'core.button', {
          y: 100,
          w: 200,
          h: 80,
          props: { label: 'Jog' },
          events: { click: [{ type: 'momentary', tag: 'Jog' }] },
        }),
      ],
      { width: 800, height: 400 },
    ),
  ] as ProjectDocument['screens'],
})

const sheet = (page: Page) => page.getByRole('dialog', { name: 'Sign in' })
const stationConsole = (page: Page) => page.getByRole('dialog', { name: 'Station console' })

test('an operator signs in, sees the plant and sets a value', async () => {
  const { page, tag, engine, enter } = await openWindow(station({ anonymousRole: 'none' }))
  await page.getByText('This station requires a login to view the process.').waitFor()
  await enter('olga')
  await page.locator('[data-el="speed"].clickable').click()
  await page.keyboard.type('42')
  await page.keyboard.press('Enter')
  // The value travels from the page to the engine after the key press, so a single read here could
  // still see the old one.
  await expect.poll(() => tag('Speed')).toBe(42)
  // One entry means that the sign-in left no second, anonymous session beside that of olga.
  expect([...engine.parts.sessions.all()].map(({ user }) => user)).toEqual(['olga'])

  // A half-finished entry must not stand in front of a page that somebody else opens.
  await page.locator('[data-el="speed"].clickable').click()
  // The keypad must be open before the file is handed over, otherwise the count of one dialog
  // below would prove nothing about closing it.
  await page.getByRole('dialog', { name: 'Speed' }).waitFor()
  await page.evaluate(() => window.played.handOver({ name: 'new.zmdeploy', data: '' }))
  await sheet(page).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(1)
  await page.keyboard.press('Escape')
  await sheet(page).waitFor({ state: 'detached' })
  // closest gives null when neither the focused element nor an ancestor of it is inert. Focus left
  // in an inert part would make the keyboard useless after the sheet has gone.
  expect(await page.evaluate(() => document.activeElement?.closest('[inert]'))).toBeNull()
})

test('whoever signs out and in again at once types the password into its own field', async () => {
  const { page, enter } = await openWindow({
    ...station({ anonymousRole: 'none' }),
    screens: [screen('pumps', [element('user', 'core.userBadge', { w: 200, h: 60 })])],
  } as ProjectDocument)
  await enter('olga')
  await page.locator('.hmi-user .badge').filter({ hasText: 'olga' }).click()
  await page.getByText('Sign out').click()
  // Clicks and real key strokes are used instead of fill, which would set the value whatever has
  // the focus. If the page moved the focus late, letters would land in the other field and one of
  // the two comparisons below would fail.
  for (const field of ['Username', 'Password']) {
    await page.getByLabel(field).click()
    await page.keyboard.type('olga')
  }
  expect(await page.getByLabel('Username').inputValue()).toBe('olga')
  expect(await page.getByLabel('Password').inputValue()).toBe('olga')
})

test('the frame of an older project names the project, or the site', async () => {
  const { page } = await openWindow(station({ legacyFrame: true }))
  await page.getByText('Runtime · Pump station', { exact: true }).waitFor()
})

test('a console left alone closes with the sign-in of its engineer, and stays closed for the next one', async () => {
  const { page, engine, enter } = await openWindow(station())
  await page.locator('[data-el="speed"]').waitFor()
  // Taken while nobody is signed in and read again after both sign-ins of eve, so the test counts
  // on the session object staying the same while its user changes.
  const [session] = engine.parts.sessions.all()
  await page.keyboard.press(HOTKEY)
  await enter('eve')
  await stationConsole(page).waitFor()
  // The spy still calls the real method, so the console goes on working while its requests are
  // recorded.
  const requests = vi.spyOn(engine, 'handle')
  // Forgets the earlier calls, waits for at least nine new ones and returns the methods of those
  // not marked as background. The wait matters: an empty list would mean nothing if the console
  // had sent no requests at all.
  const ofPeople = async () => {
    requests.mockClear()
    await expect.poll(() => requests.mock.calls.length).toBeGreaterThan(8)
    return requests.mock.calls.filter(([, { background }]) => !background).map(([, { method }]) => method)
  }
  // Once the console is drawn, none of its own requests may keep the engineer signed in.
  await ofPeople()
  // The first round above may still contain requests from opening the console and is thrown away.
  // This second one must hold background requests alone.
  expect(await ofPeople()).toEqual([])
  // Moves the start of the idle time back by 31 minutes, so the engine finds the session idle for
  // too long without the test waiting.
  session!.idleSince -= 31 * 60_000
  await stationConsole(page).waitFor({ state: 'detached' })
  expect(session!.user).toBeNull()

  await page.keyboard.press(HOTKEY)
  // The hotkey now leads to the sign-in and not straight to the console, since the engineer who
  // opened it is no longer signed in.
  await sheet(page).getByText('The station console needs an engineer login.').waitFor()
  await enter('eve')
  await stationConsole(page).waitFor()
  // While the key is held down, it must not open the console again that it has closed.
  for (const key of HOTKEY.split('+')) await page.keyboard.down(key)
  // Playwright marks a further down of a key that is still held as a repeat. The loop above has
  // already pressed F10 once, which closes the console, so these three must do nothing.
  for (let repeat = 0; repeat < 3; repeat++) await page.keyboard.down('F10')
  await stationConsole(page).waitFor({ state: 'detached' })
  // Closing the console by its key also signs the engineer out. The check after it makes sure that
  // the repeats did not open a sign-in either.
  await expect.poll(() => session!.user).toBeNull()
  expect(await sheet(page).count()).toBe(0)
})

test('an engineer who may open no screen is named, and reaches the console', async () => {
  // The operator role is redefined below with view and engineer but without operate, while each
  // screen asks for operate. Its holder may therefore use the console and yet has no screen to
  // land on.
  const project = station({ anonymousRole: 'none' })
  const { page, enter } = await openWindow({
    ...project,
    roles: [{ id: 'operator', name: 'Service', permissions: ['view', 'engineer'] }],
    screens: project.screens!.map((screen) => ({ ...screen, permission: 'operate' as const })),
  })
  await enter('olga')
  await page.getByRole('heading', { name: 'olga may open no screen' }).waitFor()
  await page.getByRole('button', { name: 'Open station console' }).click()
  await stationConsole(page).getByText('Pump station').first().waitFor()
  await page.getByRole('button', { name: 'Close station console' }).click()
  // With no anonymous role there is nothing to fall back to, so closing the console ends at the
  // sign-in page.
  await page.getByRole('heading', { name: 'Sign in to continue' }).waitFor()
})

test('five taps open the console to whoever goes on typing', async () => {
  const { page, enter } = await openWindow(station(), { hasTouch: true })
  await page.locator('[data-el="speed"]').waitFor()
  // Needs the hasTouch option above, because Playwright refuses taps in a context without touch.
  for (let tap = 0; tap < 5; tap++) await page.touchscreen.tap(5, 5)
  // Matches once the username field itself has the focus, so typing can begin without another tap.
  await sheet(page).getByLabel('Username').and(page.locator(':focus')).waitFor()
  await enter('eve')
  await stationConsole(page).waitFor()
})

test('whoever types for long stays signed in', async () => {
  const { page, engine, enter } = await openWindow(station({ anonymousRole: 'none' }))
  await page.getByLabel('Username').waitFor()
  await holdTime(page)
  await enter('olga')
  await page.locator('[data-el="speed"].clickable').click()
  await page.getByRole('dialog', { name: 'Speed' }).waitFor()
  const [session] = engine.parts.sessions.all()
  for (const key of ['1', '2']) {
    // Leaves the session just short of the 31 minutes that end it in the test above. The two
    // shifts would add up to 58 minutes if the first key did not renew the session.
    session!.idleSince -= 29 * 60_000
    // Read after the shift, so a larger value later can come only from a renewal and not from the
    // shift itself.
    const before = session!.idleSince
    await page.evaluate(() => dispatchEvent(new CustomEvent('letpass', { detail: 20_000 })))
    await page.keyboard.type(key)
    await expect.poll(() => session!.idleSince).toBeGreaterThan(before)
  }
})

test('screens that a script changes keep nobody signed in', async () => {
  const { screens, ...settings } = station()
  // Shows a tag that the first screen does not display, so going there makes the page subscribe
  // anew, and that request can be examined.
  const second = screen('second', [
    element('jog', 'core.value', { w: 200, h: 80, bindings: { value: { tag: 'Jog' } } }),
  ])
  const { page, engine } = await openWindow({
    ...settings,
    screens: [...screens!, second] as ProjectDocument['screens'],
  })
  await page.locator('[data-el="speed"]').waitFor()
  // Waits until the browser no longer counts anybody as active.
  await page.waitForFunction(() => !navigator.userActivation.isActive)
  // Set up after the first screen is drawn, so its own subscription is not among the recorded
  // calls.
  const requests = vi.spyOn(engine, 'handle')
  const action = { type: 'navigate', screenId: 'second', scriptId: 'tour', cid: 'tour' } as const
  engine.parts.events.broadcast('uiAction', { id: 'tour', ...action })
  // The requests are watched in the engine, since asking the page would count as somebody's action.
  const subscribed = () => requests.mock.calls.filter(([, { method }]) => method === 'tags.subscribe')
  await expect.poll(subscribed).toHaveLength(1)
  // The mark is what separates this request from one that a person causes. Without it, a script
  // that keeps changing screens would keep a session alive.
  expect(subscribed()[0]![1].background).toBe(true)
})

test('what is held lets go when the sign-in covers it, and a cancelled sign-in signs nobody in', async () => {
  // Visitors get the operator role here, so the button can be held without signing in first.
  const { page, tag, engine, enter } = await openWindow(station({ anonymousRole: 'operator' }))
  await page.locator('[data-el="jog"]').hover()
  await page.mouse.down()
  await expect.poll(() => tag('Jog')).toBe(true)
  await page.keyboard.press(HOTKEY)
  await sheet(page).waitFor()
  // The button of the mouse is released only when the sheet already lies over the page, so the
  // release may not reach the jog button. The tag has to fall back to false all the same.
  await page.mouse.up()
  await expect.poll(() => tag('Jog')).toBe(false)

  await enter('eve')
  await page.keyboard.press('Escape')
  await sheet(page).waitFor({ state: 'detached' })
  const [session] = engine.parts.sessions.all()
  const { audit } = engine.parts.stores
  // The logout entry shows that the sign-in did reach the engine and was taken back. Checking the
  // user without waiting for it could pass before the sign-in has even arrived.
  await expect.poll(() => audit.query({ action: 'auth.logout' }).length).toBe(1)
  expect([session!.user, await stationConsole(page).count()]).toEqual([null, 0])
})

test('an operator on a kiosk gets neither the console nor a file to deploy', async () => {
  const { page, enter } = await openWindow(station())
  await page.locator('[data-el="speed"]').waitFor()
  await page.evaluate(() =>
    window.played.setPolicy({ site: { runtime: { kiosk: { enabled: true, exitGesture: 'corner5' } } } }),
  )
  await page.keyboard.press(HOTKEY)
  for (let tap = 0; tap < 5; tap++) await page.mouse.click(5, 5)
  await sheet(page).getByText('The station console needs an engineer login.').waitFor()
  await enter('olga')
  await page.getByText('olga does not have the engineer permission.').waitFor()

  // The second way in: a deploy file asks for a sign-in too, and olga is refused there as well,
  // after which the sheet closes.
  await page.evaluate(() => window.played.handOver({ name: 'new.zmdeploy', data: '' }))
  await sheet(page).getByText('Sign in as an engineer to deploy new.zmdeploy.').waitFor()
  await enter('olga')
  await page.getByText('Deploying needs an engineer').waitFor()
  expect(await sheet(page).count()).toBe(0)
})

test('a station whose project could not be loaded offers its console, which an engineer can use', async () => {
  const { page, engine, enter } = await openWindow(station())
  await page.locator('[data-el="speed"]').waitFor()
  // The engine drops the project while the page still shows it. The reload makes the page start
  // again and find none.
  await engine.parts.loader.unloadProject()
  await page.reload()
  await page.getByText('No project deployed').waitFor()
  await page.getByText('the station may still be loading it').waitFor()
  await page.getByRole('button', { name: 'Open station console' }).click()
  await enter('eve')
  await page.getByText('No project is running: the last one could not be loaded yet.').waitFor()
  await stationConsole(page).getByRole('button', { name: 'Notifications' }).click()
  await page.getByText('No notifications yet.').waitFor()
})

test('a plant that takes the place of the console by itself takes no press for half a second', async () => {
  const { page, engine, users, signIn } = await openWindow(station())
  const speed = page.locator('[data-el="speed"]')
  await speed.waitFor()
  await engine.parts.loader.unloadProject()
  await page.reload()
  await page.getByText('No project deployed').waitFor()
  signIn('eve')
  await noticed(stationConsole(page))
  await holdTime(page)
  // The users travel in the package together with the project. No click follows the deployment:
  // the plant replaces the console while eve just watches.
  await engine.deployPackage(packageOf(station(), users), 'test')
  await speed.waitFor()
  // The position is read once so that both presses hit the same spot, 40 pixels inside an element
  // of 200 by 80.
  const { x, y } = (await speed.boundingBox())!
  const keypad = page.getByRole('dialog', { name: 'Speed' })
  await pressAt(page, 'mouse', x + 40, y + 40)
  // 600 ms lie beyond the half second, so the count of zero shows that the first press was dropped
  // and not merely delayed. The same press afterwards opens the keypad.
  await letPass(page, 600)
  expect(await keypad.count()).toBe(0)
  await pressAt(page, 'mouse', x + 40, y + 40)
  await keypad.waitFor()
})
