/*
 * Drives the pages for alarms, recipes, users, reports and the audit trail in a real browser page,
 * against an engine that runs in the process of the test. openLivePage starts both from a project,
 * mostly the shared station with a few fields replaced, and show then picks a page by its hash.
 * The tests act through the page and compare the result with the engine's tags and stores, or
 * change these behind the page's back and watch it follow. Answers arrive asynchronously, so
 * values are polled, and a plain expect mostly comes after a wait that has settled the state.
 * Layout checks compare scrollWidth with clientWidth: a difference above 0 means that a text is
 * cut.
 */
import { deviceTag, memoryTag, plc, screen, unknownPassword } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { openLivePage } from '@zelmora/widgets/test-support'
import type { Locator, Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'

/**
 * Resolved against this module, so it does not depend on the directory the tests are started from.
 */
const PAGES = new URL('../pages/system-pages.tsx', import.meta.url)

/**
 * Starts at 90 with a limit of 80, so its alarm is active from the beginning and no test has to
 * raise it. The stores address it by tag and alarm id, as in "Well:hi".
 */
const tank = (name: string, loopIn?: object) =>
  memoryTag(name, {
    source: { type: 'memory', initial: 90 },
    alarms: [
      { id: 'hi', type: 'HI', limit: 80, classId: 'process', message: `${name} high`, loopIn } as never,
    ],
  })

/**
 * Two alarms are active at the start: Well without a Loop-In, and Tank with one that writes 10 to
 * Inlet, which stands at 60 and asks for confirmation. The role shift may edit and load recipes
 * but is no engineer. Tests that replace the tags have to keep Start or empty recipeTypes, because
 * the recipe refers to it.
 */
const station: ProjectDocument = {
  id: 'station',
  name: 'Station',
  alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 2, color: '#f00' }],
  roles: [
    {
      id: 'admin',
      name: 'Admin',
      permissions: [
        'view',
        'operate',
        'setpoint',
        'ack',
        'shelve',
        'recipe.edit',
        'recipe.load',
        'report.run',
        'engineer',
        'user.admin',
        'audit.view',
      ],
    },
    { id: 'shift', name: 'Shift lead', permissions: ['view', 'recipe.edit', 'recipe.load', 'report.run'] },
  ],
  tags: [
    tank('Well'),
    tank('Tank', { type: 'write', tag: 'Inlet', value: 10 }),
    memoryTag('Inlet', {
      description: 'Inlet valve',
      units: '%',
      confirmMode: 'afterEntry',
      source: { type: 'memory', initial: 60 },
    }),
    memoryTag('Start'),
  ],
  recipeTypes: [
    {
      id: 'pump',
      name: 'Pump',
      fields: [{ id: 'start', tag: 'Start', label: 'Start level', max: 100 }],
      records: [{ name: 'Storm', values: { start: 40 } }],
      verifyReadback: false,
    },
  ],
  reports: ['Shift', 'Daily'].map((name) => ({
    id: name.toLowerCase(),
    name,
    period: 'lastHour',
    blocks: [{ type: 'alarmSummary' }],
  })),
  screens: [screen('main')] as ProjectDocument['screens'],
}
/**
 * Holds the role without the engineer permission, for tests in which that makes the difference or
 * in which the user changes.
 */
const lead = { username: 'lena', roles: ['shift'], password: unknownPassword }

/**
 * Changing the hash does not reload the document, so what the pages keep in memory survives. The
 * name is passed as an argument because the callback runs in the browser and cannot see variables
 * of the test.
 */
const show = (page: Page, name: string) =>
  page.evaluate((name) => {
    location.hash = name
  }, name)
/**
 * Exact, so that a short name such as "CSV" does not also take a button whose longer name contains
 * it.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * Matches part of the text. An action on the result fails if several rows contain it, so the text
 * has to be unique on the page.
 */
const row = (page: Page, text: string) => page.getByRole('row').filter({ hasText: text })

test('an operator acknowledges an alarm, shelves it with a reason and takes it back', async () => {
  const { page, engine } = await openLivePage(PAGES, station)
  // Asks the store anew on each call, so a later check sees the alarm as it is then and not as it
  // was at the start.
  const well = () => engine.parts.stores.alarms.active().find(({ tag }) => tag === 'Well')!
  await show(page, 'alarms')
  await row(page, 'Well high').getByRole('button', { name: 'Ack' }).click()
  await row(page, 'Well high').getByText('Active · Ack').waitFor()
  expect(well().ackBy).toBe('eve')

  await row(page, 'Well high').getByRole('button', { name: 'Shelve' }).click()
  const dialog = page.getByRole('dialog')
  // Typed without a click, so the dialog itself has to put the focus into the reason. Four
  // characters are entered, but just two besides the blanks, which is too short.
  await page.keyboard.type(' ab ')
  expect(await dialog.getByRole('button', { name: 'Shelve' }).isDisabled()).toBe(true)
  // Somebody else shelves the same alarm while the dialog is open. The dialog has to say so and
  // still keep what was typed: the final reason begins with " ab c".
  engine.parts.stores.alarms.shelve('Well:hi', 10_080, 'Away for repair', 'bob')
  await dialog.getByText(/^bob has shelved it until 20.*“Away for repair”/).waitFor()
  await page.keyboard.type('c, since its float sticks whenever both pumps have run for hours')
  await page.keyboard.press('Enter')
  await row(page, 'Well high').waitFor({ state: 'detached' })
  const reason = expect.stringMatching(/^ ab c.+hours$/)
  // The later shelving replaces the one by bob, and the reason is stored with its leading blank.
  await expect.poll(() => well().shelved).toMatchObject({ by: 'eve', reason })

  await page.getByRole('radio', { name: 'Shelved & suppressed' }).click()
  await row(page, 'Well high').getByRole('button', { name: 'Unshelve' }).click()
  // This speaks for the list of shelved alarms, which is now empty. Well itself still stands at
  // 90, above its limit.
  await page.getByText('The process is calm.').waitFor()

  await page.getByRole('radio', { name: 'History' }).click()
  const shelving = row(page, 'float sticks')
  // True when the text fits into its cell. The long reason is cut at first, and a click on the row
  // has to show the rest.
  const isWhole = () => shelving.locator('.note').evaluate((cell) => cell.scrollWidth <= cell.clientWidth)
  expect(await isWhole()).toBe(false)
  await shelving.click()
  expect(await isWhole()).toBe(true)
})

test('the alarms page calls nothing calm while a device is out of reach that has alarms', async () => {
  // Takes over the alarms of Well for a tag that is read from a device, so that their state
  // depends on a connection.
  const [tag] = station.tags!.filter(({ name }) => name === 'Well')
  const tags = [deviceTag('Creek', { dataType: 'float64', alarms: tag!.alarms })]
  // The recipe type goes because its tag Start is not among these tags.
  const { page, devices } = await openLivePage(PAGES, {
    ...station,
    connections: [plc],
    recipeTypes: [],
    tags,
  })
  await show(page, 'alarms')
  await page.getByText('The process is calm.').waitFor()
  // The alarm was never active. Once the device is out of reach, that can no longer be known, so
  // the page has to stop calling the process calm.
  devices[0]!.report('backoff')
  await page.getByText('Alarms unknown').waitFor()
  await page.getByText('No values from PLC', { exact: true }).waitFor()
  // Matches any text that contains the word, not just the sentence seen before.
  expect(await page.getByText('calm').count()).toBe(0)
})

test('whoever may acknowledge and shelve in one area does so there, whatever stands in others', async () => {
  // The alarms lie in three places: Creek in North, Pond in South, Well and Tank in no area. The
  // one role of ann is limited to North.
  const tags = [...station.tags!, { ...tank('Creek'), area: 'North' }, { ...tank('Pond'), area: 'South' }]
  const roles = [{ id: 'north', name: 'North', permissions: ['view', 'ack', 'shelve'], areas: ['North'] }]
  const { page, engine } = await openLivePage(PAGES, { ...station, tags, roles } as ProjectDocument, {
    users: [{ username: 'ann', roles: ['north'] }],
  })
  await show(page, 'alarms')
  await button(page, 'Acknowledge all').click()
  // Lists the tags whose alarms are not acknowledged yet. Of Well, Tank, Creek and Pond, just Pond
  // remains, so the role also covers the tags without an area.
  const others = () => engine.parts.stores.alarms.active().flatMap(({ tag, acked }) => (acked ? [] : [tag]))
  await expect.poll(others).toEqual(['Pond'])
  // Disabled although Pond is still open, because nothing is left that ann may acknowledge.
  await expect.poll(() => button(page, 'Acknowledge all').isDisabled()).toBe(true)
  const offers = (name: string) => row(page, `${name} high`).getByRole('button').allInnerTexts()
  // Creek is acknowledged already and offers just Shelve. Pond offers nothing, as ann has no
  // rights in South.
  expect([await offers('Creek'), await offers('Pond')]).toEqual([['Shelve'], []])
})

test('the alarms page follows the values, and marks one that is not known any more', async () => {
  // German writes a comma before decimals and dots between thousands, so 1097 has to appear as
  // "1.097,0".
  const { page, engine, disconnect } = await openLivePage(PAGES, { ...station, settings: { locale: 'de' } })
  await show(page, 'alarms')
  const value = row(page, 'Well high').locator('.value')
  await expect.poll(() => value.innerText()).toBe('90,0')
  // Still above the limit of 80, so the alarm stays active and its row remains on the page.
  engine.parts.tags.set('Well', { v: 1097, q: 'good', ts: Date.now() })
  await expect.poll(() => value.innerText()).toBe('1.097,0')

  // Thirteen digits with their separators make a value far wider than usual, which must not be cut
  // at any of the widths below.
  engine.parts.tags.set('Well', { v: 1_234_567_890_123, q: 'good', ts: Date.now() })
  await expect.poll(() => value.innerText()).toBe('1.234.567.890.123,0')
  for (const width of [1024, 1280, 1920]) {
    await page.setViewportSize({ width, height: 800 })
    expect(await value.evaluate((cell) => cell.scrollWidth - cell.clientWidth)).toBe(0)
  }
  await disconnect()
  // The last number must not stay on the page as if it were still current.
  await expect.poll(() => value.innerText()).toBe('COMM')
})

test('the alarms page shows the whole names of alarm classes', async () => {
  // One long word without a blank, so it cannot be wrapped between words if the column is too
  // narrow.
  const alarmClasses = station.alarmClasses!.map((known) => ({ ...known, name: 'Manutenzione' }))
  const { page } = await openLivePage(PAGES, { ...station, alarmClasses })
  await show(page, 'alarms')
  const name = row(page, 'Well high').getByText('Manutenzione')
  await name.waitFor()
  for (const width of [800, 1280, 1920]) {
    await page.setViewportSize({ width, height: 800 })
    expect(await name.evaluate((cell) => cell.scrollWidth - cell.clientWidth)).toBe(0)
  }
})

test('the longest names of alarm classes leave the tags their column and as much room as they take', async () => {
  // Long enough to compete with the tag column for room, which is tightest at the smallest width.
  const name = 'Maintenance of the Northern Works'
  const alarmClasses = station.alarmClasses!.map((known) => ({ ...known, name }))
  const { page } = await openLivePage(PAGES, { ...station, alarmClasses })
  await show(page, 'alarms')
  const alarm = row(page, 'Well high')
  await alarm.getByText(name).waitFor()
  // Measured again on each call, since the layout changes with the viewport. boundingBox gives
  // null for an element that is not visible, and the test then fails here.
  const widthOf = async (cell: string) => (await alarm.locator(cell).boundingBox())!.width
  const head = page.locator('th.tag')
  for (const width of [800, 1024, 1280]) {
    await page.setViewportSize({ width, height: 800 })
    expect(await widthOf('.tag')).toBeGreaterThanOrEqual(await widthOf('.priority'))
    const { x } = (await head.boundingBox())!
    // With 0 digits, toBeCloseTo accepts a difference of less than half a pixel. The cell has to
    // start where its heading starts.
    expect((await alarm.locator('.tag').boundingBox())!.x).toBeCloseTo(x, 0)
  }
})

test('the value in a message is written like those beside it, and left out where many alarms are counted', async () => {
  const alarm = { id: 'hi', type: 'HI', limit: 8, classId: 'process', message: 'Cellar: {value} °C' }
  // Above the limit of 8, so the alarm is active at once. The long fraction would show if the
  // message printed the raw number: it has to become "17,6".
  const source = { type: 'memory', initial: 17.619674225456556 } as const
  const tags = [...station.tags!, memoryTag('Cellar', { source, alarms: [alarm] as never })]
  const settings = { locale: 'de', languages: ['de'] }
  const { page } = await openLivePage(PAGES, { ...station, settings, tags } as ProjectDocument)
  await show(page, 'alarms')
  await row(page, 'Cellar: 17,6 °C').waitFor()
  await page.getByRole('radio', { name: 'History' }).click()
  await row(page, 'Cellar: 17,6 °C').waitFor()
  await page.getByRole('radio', { name: 'Performance' }).click()
  // Performance counts alarms together that may have had different values, so an ellipsis stands
  // in place of a number.
  await row(page, 'Cellar: … °C').waitFor()
})

test('the Loop-In of an alarm writes what the operator confirms, and nothing when he declines', async () => {
  const { page, tag } = await openLivePage(PAGES, station)
  await show(page, 'alarms')
  const dialog = page.getByRole('dialog', { name: 'Change Inlet valve?' })
  await row(page, 'Tank high').getByText('Tank high').dblclick()
  // 60 is the initial value of Inlet, and 10 is what the Loop-In of Tank would write.
  await dialog.getByText('60 % → 10 %').waitFor()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await dialog.waitFor({ state: 'detached' })
  // Read after the dialog has gone, so a write caused by Cancel would have had its chance to show.
  expect(tag('Inlet')).toBe(60)

  // The same Loop-In by keyboard: Enter on the row has to do what the double click did.
  await row(page, 'Tank high').press('Enter')
  await dialog.getByRole('button', { name: 'OK' }).click()
  await expect.poll(() => tag('Inlet')).toBe(10)
})

test('the confirmation of a Loop-In names the states of a tag', async () => {
  // The index becomes the value: Standby is 0, Positive 1 and Septic 2. Stage is expected to start
  // at 0 and the Loop-In writes 2, hence "Standby → Septic".
  const states = ['Standby', 'Positive', 'Septic'].map((label, value) => ({ value, label }))
  const tags = [
    tank('Tank', { type: 'write', tag: 'Stage', value: 2 }),
    memoryTag('Stage', { dataType: 'uint16', confirmMode: 'afterEntry', states }),
  ]
  // Without Start among the tags, the recipe type has to go too.
  const { page } = await openLivePage(PAGES, { ...station, recipeTypes: [], tags })
  await show(page, 'alarms')
  await row(page, 'Tank high').getByText('Tank high').dblclick()
  await page.getByRole('dialog').getByText('Standby → Septic').waitFor()
})

test('a small page tells below the list what to do about an alarm, and leaves its row in view', async () => {
  // Six alarms on a page 380 pixels high, so the list and the details cannot both be shown at full
  // height. Each Loop-In writes to its own tag.
  const tags = ['A', 'B', 'C', 'D', 'E', 'F'].map((name) =>
    tank(name, { type: 'write', tag: name, value: 0 }),
  )
  const viewport = { width: 800, height: 380 }
  const { page } = await openLivePage(PAGES, { ...station, recipeTypes: [], tags }, { viewport })
  // A playback rate of 0 freezes animations, which holds the details at their first frame until
  // the test moves them on. This uses the DevTools protocol and so needs Chromium.
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Animation.enable')
  await devtools.send('Animation.setPlaybackRate', { playbackRate: 0 })
  await show(page, 'alarms')
  // The heading is row 0, so this is the fourth alarm.
  const chosen = page.getByRole('row').nth(4)
  const action = page.getByText('Corrective action', { exact: true })
  const bottomOf = async (part: Locator) => {
    const { y, height } = (await part.boundingBox())!
    return y + height
  }
  await expect
    .poll(async () => {
      // A press on a row that has only just appeared does not count.
      await chosen.click()
      return action.count()
    })
    .toBe(1)
  // The second tap of a double tap belongs to the row. A later one must not run the Loop-In either.
  expect(await action.isVisible()).toBe(false)
  // Puts the details in their final place by hand so that positions can be measured. The Loop-In
  // button is still missing then, and comes once animations run again.
  await page.locator('.detail').evaluate((detail) => detail.getAnimations()[0]!.finish())
  // The chosen row has to end above the details, or they would cover the alarm they belong to.
  await expect.poll(async () => (await bottomOf(chosen)) < (await action.boundingBox())!.y).toBe(true)
  expect(await bottomOf(action)).toBeLessThan(viewport.height)
  const loopIn = button(page, 'Loop-In (write)')
  expect(await loopIn.count()).toBe(0)

  await devtools.send('Animation.setPlaybackRate', { playbackRate: 1 })
  await loopIn.waitFor()
  await button(page, 'Close').click()
  await action.waitFor({ state: 'detached' })
  // With the details closed, the list takes its room back and reaches almost to the lower edge at
  // 380.
  await expect.poll(() => bottomOf(page.getByRole('table').locator('..'))).toBeGreaterThan(350)
})

test('a flood draws only the alarms in view, and a list that is scrolled keeps its place', async () => {
  // These 600 alarms and the two of the station, Well and Tank, make the 602 that the page counts.
  const tags = Array.from({ length: 600 }, (_, index) => tank(`T${1000 + index}`))
  const { page } = await openLivePage(PAGES, { ...station, tags: [...tags, ...station.tags!] })
  await show(page, 'alarms')
  await page.getByText('602 alarm(s)').waitFor()
  // Far fewer rows than alarms are in the document, so a check for a certain alarm has to scroll
  // to it first.
  expect(await page.getByRole('row').count()).toBeLessThan(60)
  // The element around the table scrolls, not the table. The browser limits the distance to the
  // real end, so any number that is large enough will do.
  const scrollToEnd = () => page.getByRole('table').evaluate((table) => table.parentElement!.scrollTo(0, 1e6))
  await scrollToEnd()
  // The heading counts as row 1, so alarm 602 has index 603. The index gives the place in the
  // whole list, however few rows are drawn.
  await expect.poll(() => page.locator('[aria-rowindex="603"]').count()).toBe(1)
  await page.getByRole('radio', { name: 'History' }).click()
  await page.getByText('602 event(s)').waitFor()
  await scrollToEnd()
  await expect.poll(() => page.locator('[aria-rowindex="603"]').count()).toBe(1)
})

test('typed recipe values outlive the page and are never taken for loaded ones', async () => {
  const { page, tag, engine } = await openLivePage(PAGES, station)
  await show(page, 'recipes')
  await page.getByText('Storm').click()
  const box = page.getByRole('textbox', { name: 'Start level' })
  // Above the maximum of 100, so it must not be possible to save it. The 55 that follows is within
  // the range but stays unsaved for now.
  await box.fill('120')
  await box.press('Enter')
  expect(await button(page, 'Save new version').isDisabled()).toBe(true)
  await box.fill('55')
  await box.press('Enter')

  await show(page, 'alarms')
  await page.getByText('Well high').waitFor()
  await show(page, 'recipes')
  // Polled because the page is built anew after the change of hash. It has to bring the typed
  // value back, not the stored 40.
  await expect.poll(() => box.inputValue()).toBe('55')

  // Gives the record a second version with 44 while 55 is still typed on the page, which then has
  // to ask which version is meant before it loads.
  engine.parts.stores.recipes.keeperOf('pump').save('pump', 'Storm', { start: 44 }, 'other')
  await button(page, 'Load to process').click()
  await button(page, 'Load version 2').click()
  await page.getByText('Recipe Storm loaded and verified').waitFor()
  // The process gets the stored 44, while the box keeps the 55 that nobody has saved.
  expect([tag('Start'), await box.inputValue()]).toEqual([44, '55'])

  // Once the typed value is saved, it is the version on the page, and the next load goes through
  // without a question.
  await button(page, 'Save new version').click()
  await page.getByText('Saved Storm').waitFor()
  await button(page, 'Load to process').click()
  await expect.poll(() => tag('Start')).toBe(55)
})

test('names, numbers and units of a recipe are whole beside results', async () => {
  const tag = 'Storage.Basin.Inflow.Setpoint'
  const label = 'Inflow into the basin from the sewer'
  // The wide range, the long label and the long tag name all ask for room in the same row.
  const fields = [{ id: 'start', tag, label, min: 0, max: 1000 }]
  const { page } = await openLivePage(PAGES, {
    ...station,
    tags: [
      ...station.tags!,
      memoryTag(tag, { units: 'm³/min', source: { type: 'memory', initial: 123456789.123 } }),
    ],
    recipeTypes: [
      { id: 'pump', name: 'Pump', fields, records: [{ name: 'Storm', values: { start: 123.4568 } }] },
    ],
  })
  await page.setViewportSize({ width: 800, height: 600 })
  await show(page, 'recipes')
  await page.getByText('Storm').click()
  await button(page, 'Compare to process').click()
  // The process holds 123456789.123 and the recipe 123.4568. The difference is 123456665.6662,
  // shown with three decimals.
  await page.locator('td.result', { hasText: 'delta 123456665.666' }).waitFor()
  for (const width of [800, 1128, 1280]) {
    await page.setViewportSize({ width, height: 600 })
    const cells = page.locator(':is(.parameter, .range, .result, .suffix):not(th)')
    const cut = await cells.evaluateAll((cells) => cells.map((cell) => cell.scrollWidth - cell.clientWidth))
    // One zero for each of the parameter, range, result and suffix. The length matters as well: a
    // cell that is not drawn would make the list shorter and fail the check.
    expect(cut).toEqual([0, 0, 0, 0])
  }
})

test('recipe values are shown and typed in the language of the page', async () => {
  const { page } = await openLivePage(PAGES, { ...station, settings: { locale: 'de' } })
  await show(page, 'recipes')
  await page.getByText('Storm').click()
  const box = page.getByRole('textbox', { name: 'Start level' })
  await box.click()
  // In German the dot separates thousands, but many people type it as a decimal point. The page
  // does not choose between the two readings: it refuses the entry and returns to 40.
  await page.keyboard.type('1.234')
  await page.keyboard.press('Enter')
  await page.getByText('"1.234" could be 1,234 or 1234. Enter one of these.').waitFor()
  await expect.poll(() => box.inputValue()).toBe('40')
  await box.click()
  // The comma leaves no doubt in this language, so the value is taken and shown as typed.
  await page.keyboard.type('1,234')
  await page.keyboard.press('Enter')
  await box.focus()
  expect(await box.inputValue()).toBe('1,234')
  // The digit replaces the whole text instead of being added to it, so the focus has to select
  // what is in the box.
  await page.keyboard.type('5')
  expect(await box.inputValue()).toBe('5')
})

test('users, their roles and times are whole on a small panel', async () => {
  const roles = [
    ...station.roles!,
    { id: 'chief', name: "Chef d'exploitation", permissions: ['view' as const] },
  ]
  const chief = { ...lead, displayName: 'Lena', roles: ['chief'] }
  const { page, engine } = await openLivePage(PAGES, { ...station, roles }, { users: [chief], user: 'eve' })
  const now = Date.now()
  // Has no WHERE, so it applies to every user. Both times are set, with the lock ending 100
  // seconds from now, so that the row has its longest content.
  engine.parts.stores.db.prepare('UPDATE users SET last_login = ?, locked_until = ?').run(now, now + 100_000)
  await page.setViewportSize({ width: 614, height: 400 })
  await show(page, 'users')
  const cells = row(page, "Chef d'exploitation").getByRole('cell')
  await cells.first().waitFor()
  const cut = await cells.evaluateAll((cells) => cells.map((cell) => cell.scrollWidth - cell.clientWidth))
  // Seven cells, none of them cut.
  expect(cut).toEqual([0, 0, 0, 0, 0, 0, 0])
  // A table wider than its parent would have to be scrolled sideways even if no single cell were
  // cut.
  const rest = await page
    .getByRole('table')
    .evaluate((table) => table.clientWidth - table.parentElement!.clientWidth)
  expect(rest).toBe(0)
})

test('a kiosk opens its file dialog for engineers alone', async () => {
  const { page, signIn } = await openLivePage(PAGES, station, { users: [lead] })
  // Switches the kiosk on in the policy the page sees. The project itself stays as it is.
  await page.evaluate(() => window.played.setPolicy({ site: { runtime: { kiosk: { enabled: true } } } }))
  await show(page, 'recipes')
  // The button is marked as disabled for this user, and Playwright would wait for that to change.
  // force presses it anyway, because the press has to bring the explanation.
  await button(page, 'Import CSV').click({ force: true })
  await page.getByText('On a kiosk, only an engineer chooses files.').waitFor()

  signIn('eve')
  // The file that the next choice will return, with its content in base64. It holds one record,
  // and 70 is within the range of the field.
  await page.evaluate(() => {
    window.played.chosen = { name: 'pump.csv', data: btoa('name,start\nNight,70\n') }
  })
  // Leaving out the disabled button makes the click wait until the sign-in of eve has reached the
  // page.
  await page.locator('button:not([aria-disabled=true])', { hasText: 'Import CSV' }).click()
  await page.getByText('Imported 1 record(s)').waitFor()
  await button(page, 'Export CSV').click()
  await expect
    .poll(() => page.evaluate(() => window.played.saved.map(({ name }) => name)))
    .toEqual(['pump.csv'])
})

test('a file chosen in a browser after the sign-in has ended is thrown away', async () => {
  const { page, signIn } = await openLivePage(PAGES, station, { users: [lead] })
  // Without window.zm the page uses the file chooser of the browser, which the test can hold open.
  // Object.assign gets around the declared type of the property.
  await page.evaluate(() => {
    Object.assign(window, { zm: undefined })
  })
  await show(page, 'recipes')
  // Opens the chooser and returns a function that hands over the file later, so that a change of
  // user fits in between. The wait for the event starts before the click, or the event could be
  // missed.
  const choose = async (name: string) => {
    const chooser = page.waitForEvent('filechooser')
    await button(page, 'Import CSV').click()
    const buffer = Buffer.from(`name,start\n${name},70\n`)
    return async () => (await chooser).setFiles({ name: 'pump.csv', mimeType: 'text/csv', buffer })
  }
  signIn('eve')
  await page.getByText('Storm').waitFor()
  const late = await choose('Late')
  // Changes the user while the chooser is open. lena may import too, as the file Night shows, so
  // Late is dropped because the sign-in it was chosen under has ended and not for want of a
  // permission.
  signIn(lead.username)
  await page.waitForTimeout(300)
  await late()
  await (await choose('Night'))()
  await page.getByText('Imported 1 record(s)').waitFor()
  await page.getByText('Night').waitFor()
  // Checked after Night has arrived, which was handed over later, so Late has had its time to
  // appear.
  expect(await page.getByText('Late').count()).toBe(0)
})

test('a report is shown without taking the keys, and a failed save is told', async () => {
  const { page } = await openLivePage(PAGES, station)
  await show(page, 'reports')
  await button(page, 'Run report').click()
  const preview = page.locator('iframe')
  // With this single permission, scripts inside the report do not run, while the page around it
  // can still reach its document.
  expect(await preview.getAttribute('sandbox')).toBe('allow-same-origin')
  await page.frameLocator('iframe').getByRole('heading', { name: 'Alarms' }).waitFor()
  const sheet = (await preview.boundingBox())!
  await page.mouse.click(sheet.x + 50, sheet.y + 50)
  // If the click moved the focus into the frame, key presses would go to the report and no longer
  // reach the page.
  expect(await page.evaluate(() => document.activeElement?.tagName)).not.toBe('IFRAME')

  // Replaced in the open page, so the next save fails. The user has to read the message of the
  // error itself.
  await page.evaluate(() => {
    window.zm!.saveFile = () => Promise.reject(new Error('No space left on the stick'))
  })
  await button(page, 'CSV').click()
  await page.getByText('No space left on the stick').waitFor()
})

test('in a report no number breaks and a long word leaves room for every column, and the sheet ends with its text', async () => {
  const blocks = [{ type: 'auditExtract' }, { type: 'tagStats', tags: ['Well.Discharge.Volume'] }]
  // The tag keeps its initial value, so its statistics repeat one number, which is searched for
  // below.
  const tags = [
    ...station.tags!,
    memoryTag('Well.Discharge.Volume', {
      source: { type: 'memory', initial: 48211 },
      historian: { enabled: true, deadband: 0 },
    }),
  ]
  const name = 'Audit der Abwasserpumpstation'
  const audited = { ...station, tags, reports: [{ id: 'audit', name, period: 'lastHour', blocks }] }
  const { page, engine } = await openLivePage(PAGES, audited as ProjectDocument, {
    viewport: { width: 1024, height: 600 },
  })
  // The first 59 entries are ordinary. The last has a user name of 120 letters without a blank,
  // which could push the other columns off the sheet if it were not broken.
  for (let index = 0; index < 60; index++) {
    const change = { action: 'tag.write', target: 'Well.Setpoint', oldValue: '60.5', newValue: '1200.5' }
    engine.parts.stores.audit.log({ ts: Date.now(), user: index < 59 ? 'olga' : 'x'.repeat(120), ...change })
  }
  // Adds a long text that can wrap at its blanks, beside a new value of 64 letters that has none.
  const oldValue = 'Pump station version 12 of 2026-12-01, deployed from the office'
  const deploy = { action: 'project.deploy', target: 'pump-station', oldValue, newValue: 'f'.repeat(64) }
  engine.parts.stores.audit.log({ ts: Date.now(), user: 'eve', ...deploy })
  await show(page, 'reports')
  await button(page, 'Run report').click()
  const sheet = page.frameLocator('iframe')
  await sheet.getByText('1200.5').first().waitFor()
  // Runs inside the frame, so innerWidth is the width of the sheet. A text on one line gives one
  // rectangle and a wrapped one several. Its right edge has to lie within the sheet as well.
  const isWhole = (cell: HTMLElement) => {
    const text = document.createRange()
    text.selectNodeContents(cell)
    return text.getClientRects().length === 1 && text.getBoundingClientRect().right <= innerWidth
  }
  expect(await sheet.getByText('1200.5').first().evaluate(isWhole)).toBe(true)
  expect(await sheet.getByText('tag.write').first().evaluate(isWhole)).toBe(true)
  const numbers = sheet.getByText('48211')
  // The count guards the loop below, which would pass without a single check if no number were
  // found.
  expect(await numbers.count()).toBe(4)
  for (const number of await numbers.all()) expect(await number.evaluate(isWhole)).toBe(true)
  // The room between the footer and the lower edge of the frame. Below 0 the end of the report
  // would be cut off, and a large number would mean an empty stretch under it.
  const blank = () =>
    sheet.locator('footer').evaluate((footer) => innerHeight - footer.getBoundingClientRect().bottom)
  await expect.poll(blank).toBeLessThan(20)
  expect(await blank()).toBeGreaterThanOrEqual(0)

  // The report is not run again: the sheet on show has to adapt to the smaller window.
  await page.setViewportSize({ width: 800, height: 480 })
  await expect.poll(() => sheet.getByText('Samples').evaluate(isWhole)).toBe(true)
  expect(await sheet.locator('.run .time').last().evaluate(isWhole)).toBe(true)
})

test('choosing what a page shows keeps its user signed in, and leaving it open does not', async () => {
  const { page, engine } = await openLivePage(PAGES, station)
  // The spy just records and passes the calls on, so the page still gets its answers.
  const requests = vi.spyOn(engine, 'handle')
  // Reduces the recorded calls to the reads of the alarm history, in order, each marked by whether
  // the page sent it in the background.
  const reads = () =>
    requests.mock.calls.flatMap(([, { method, background }]) =>
      method === 'alarms.history' ? [background ? 'by itself' : 'by somebody'] : [],
    )
  await show(page, 'alarms')
  await page.getByRole('radio', { name: 'History' }).click()
  // The choice itself counts as an act of the user, and the read that follows on its own does not.
  // If that one counted too, a page left open would keep its user signed in.
  await expect.poll(reads).toEqual(['by somebody', 'by itself'])
  await page.getByLabel('Period').selectOption('Last hour')
  await expect.poll(reads).toEqual(['by somebody', 'by itself', 'by somebody', 'by itself'])
})

test('a list that ends at its limit does not pass for all there is', async () => {
  const { page, engine } = await openLivePage(PAGES, station)
  const { alarms, audit, db } = engine.parts.stores
  // Writes the entries in one transaction, which spares a commit for each. The call at the end
  // runs the function that transaction returns.
  const fill = (count: number) =>
    db.transaction(() => {
      for (let index = 0; index < count; index += 1) {
        alarms.shelve('Well:hi', 10, 'Away for repair', 'bob')
        audit.log({ ts: Date.now(), user: 'bob', action: 'alarm.shelve', target: 'Well:hi' })
      }
    })()
  // Visits both pages and returns what each says about its length. The polls wait for a digit
  // above 0, since a list that is still loading may count none.
  const counts = async () => {
    await show(page, 'alarms')
    await page.getByRole('radio', { name: 'History' }).click()
    const events = page.getByText('event(s)')
    await expect.poll(() => events.innerText()).toMatch(/[1-9]/)
    const told = await events.innerText()
    await show(page, 'audit')
    const records = page.getByText('record(s)')
    await expect.poll(() => records.innerText()).toMatch(/[1-9]/)
    return [told, await records.innerText()]
  }
  // Far below the limit: the text begins with the plain number, without "the latest".
  fill(20)
  expect(await counts()).toEqual([
    expect.stringMatching(/^\d\d event/),
    expect.stringMatching(/^\d\d record/),
  ])
  // With the first 20, at least 1020 entries are stored in each list. Both show 1000 and have to
  // say that these are just the latest.
  fill(1000)
  expect(await counts()).toEqual(['the latest 1000 event(s)', 'the latest 1000 record(s)'])
})

test('a button shows that its work takes time, and takes no second press meanwhile', async () => {
  const { page } = await openLivePage(PAGES, station)
  // A save that lasts until the test sends the event "saved". The options are noted at the start,
  // so the length of saved tells how many saves have begun.
  await page.evaluate(() => {
    window.zm!.savePdf = (options) => {
      window.played.saved.push(options)
      return new Promise((done) => addEventListener('saved', () => done(options.name), { once: true }))
    }
  })
  const saved = () => page.evaluate(() => window.played.saved.length)
  const end = () => page.evaluate(() => dispatchEvent(new Event('saved')))
  await show(page, 'reports')
  await button(page, 'Run report').click()
  const pdf = button(page, 'PDF')
  // The second press comes so quickly that it may arrive before the page has drawn the button as
  // busy.
  await pdf.dblclick()
  await page.locator('[aria-busy=true]', { hasText: 'PDF' }).waitFor()
  await pdf.click()
  // Three presses so far, two of the double click and one on the busy button, but one save.
  expect(await saved()).toBe(1)
  await end()
  await page.getByText('PDF saved').waitFor()
  // Waits for the button without its busy mark, then shows that a further save can be started.
  await page.locator('button:not([aria-busy])', { hasText: 'PDF' }).click()
  await expect.poll(saved).toBe(2)
  await end()
})

test('a report that comes late does not stand under the name of another', async () => {
  const { page, engine } = await openLivePage(PAGES, station)
  const { handle } = engine
  // The promise runs its function at once, so answer is the real resolver well before it is called
  // below.
  let answer = () => {}
  const isWanted = new Promise<void>((resolve) => {
    answer = resolve
  })
  // Holds back the running of reports alone, so the page can still load its lists. As handle was
  // taken off its object, call gives it the engine as this.
  engine.handle = async (session, request) => {
    if ((request as { method: string }).method === 'reports.run') await isWanted
    return handle.call(engine, session, request)
  }
  await show(page, 'reports')
  await button(page, 'Run report').click()
  // Chooses another report while the answer for the first is still held back.
  await page.getByText('Daily').click()
  answer()
  // The button comes back when the late answer has been dealt with. Counting frames earlier would
  // prove nothing.
  await button(page, 'Run report').waitFor()
  expect(await page.locator('iframe').count()).toBe(0)
})
