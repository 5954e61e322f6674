/*
 * Drives the station console in an open window and checks what it tells an engineer about
 * deployment, site configuration, connections, audit, logs, overrides and databases. A test builds
 * a project with station, hands it to openConsole and works on the page that comes back, often
 * causing a failure through the engine or a device behind the page's back. The windows share one
 * database host, built before the tests and deleted after them. Many waits are checks in
 * themselves: a text that does not appear lets the test time out.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildHost, deviceTag, element, packageOf, plc, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openWindow, ROLES } from '../../test-support/open-window.ts'

/**
 * Has no value until beforeAll has run, so it may be read inside a test or a function called from
 * one, but not while the module loads.
 */
let dbHostPath: string
beforeAll(async () => {
  dbHostPath = await buildHost('db-host')
})
afterAll(() => rmSync(dbHostPath))

/**
 * The spread is shallow: a field that is given replaces the default whole. A test that passes its
 * own screens has to keep an element called title, because openConsole waits for it.
 */
const station = (fields: Partial<ProjectDocument> = {}): ProjectDocument => ({
  id: 'station',
  name: 'Pump station',
  roles: ROLES,
  settings: { startScreen: 'pumps', anonymousRole: 'viewer' },
  screens: [screen('pumps', [element('title', 'core.text', { w: 200, h: 40, props: { text: 'Pumps' } })])],
  ...fields,
})

/** Opens a window with its console. */
async function openConsole(project: ProjectDocument, newer?: ProjectDocument) {
  const window = await openWindow(project, { engineOptions: { dbHostPath } })
  const { page, engine, users, enter } = window
  // Deployed once the window is open, so the newer project becomes the current one and the first
  // is left to go back to.
  if (newer) await engine.deployPackage(packageOf(newer, users), 'test')
  // A key press is sent at once and not retried, unlike a click on a locator, so the screen has to
  // be drawn before the shortcut.
  await page.locator('[data-el=title]').waitFor()
  await page.keyboard.press('Control+Alt+Shift+F10')
  await enter('eve')
  await page.getByRole('heading', { name: 'System', exact: true }).waitFor()
  // Looks a card up by its exact heading, which keeps texts and badges that occur in several cards
  // apart. The locator is evaluated anew on each use and so follows a redraw.
  const card = (title: string) =>
    page.locator('.zm-card').filter({ has: page.getByRole('heading', { name: title, exact: true }) })
  return { ...window, card }
}

test('an engineer goes back to the project before, and everyone at the panel learns of it', async () => {
  const { page, engine, card } = await openConsole(
    station({ name: 'Plant', version: '2.4' }),
    station({ name: 'Plant', version: '2.5' }),
  )
  // Has to exist before the question is opened, since its first line depends on it. An empty
  // object is enough to count as edited.
  writeFileSync(join(engine.parts.options.dataDir, 'site.json'), '{}')
  const packages = card('Project deployment').locator('tbody tr')
  // The second row proves that both packages are listed. The textContent of the first and the
  // count below would not wait for it.
  await packages.nth(1).waitFor()
  expect(await packages.nth(0).textContent()).toMatch(/Plant 2\.5 current/)
  // Two packages but one button: the current one offers no way back to itself.
  expect(await packages.getByText('Roll back').count()).toBe(1)
  await packages.getByText('Roll back').click()
  const question = page.getByRole('dialog', { name: 'Roll back to Plant 2.4?' })
  await question.getByText('All connections keep their addresses.').waitFor()
  // Below a long list of connections, nobody would see this.
  const first = question.locator('.body > :first-child')
  expect(await first.textContent()).toBe('site.json was edited on this station. It stays as it is.')
  // Without exact, the text would also match the heading "Roll back to Plant 2.4?".
  await question.getByText('Roll back', { exact: true }).click()
  await page.locator('.zm-toast', { hasText: 'Rolled back' }).getByText('Plant').waitFor()
  await page.getByRole('dialog', { name: 'Station console' }).waitFor({ state: 'detached' })
})

test('a question to an engineer goes with his sign-in', async () => {
  // The second project is there just to give the first one a Roll back button.
  const { page, engine, card } = await openConsole(station({ name: 'Before' }), station({ name: 'After' }))
  await card('Project deployment').getByRole('button', { name: 'Roll back' }).click()
  await page.getByRole('dialog', { name: /^Roll back to/ }).waitFor()
  const { sessions } = engine.parts
  // Ends the sessions from the engine's side while the question is still open, with the reason a
  // timeout gives.
  for (const session of sessions.all()) sessions.signOut(session, 'auth.timeout')
  await page.locator('[data-el=title]').waitFor()
  // Counts the console as well as the question: neither may outlast the session.
  await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
})

test('a reload of the site file tells once how it went', async () => {
  const { page, engine, card } = await openConsole(station())
  const reload = () => card('Site configuration').getByRole('button', { name: 'Reload site.json' }).click()
  // Filters by the words that the failure and the success have in common, so a second notice of
  // either kind would be counted.
  const toasts = () => page.locator('.zm-toast').filter({ hasText: 'Site configuration' })
  const path = join(engine.parts.options.dataDir, 'site.json')
  // A lone brace is not valid JSON, so this load must fail with exactly one problem.
  writeFileSync(path, '{')
  await reload()
  await toasts().getByText('Site configuration: 1 problem').waitFor()
  // Any other notice would come with the same load.
  await page.waitForTimeout(500)
  expect(await toasts().count()).toBe(1)
  writeFileSync(path, '{}')
  await reload()
  await toasts().getByText('Site configuration reloaded').waitFor()
})

test('a connection that fails is seen from the head of its card, with its cause, and is restarted', async () => {
  // Two tags on one connection, so that two refused addresses can be told from one failed
  // connection.
  const refused = ['C1', 'C2'].map((address) =>
    deviceTag(address, { source: { type: 'device', connectionId: 'plc', address } }),
  )
  const { page, card, devices } = await openConsole(station({ connections: [plc], tags: refused }))
  const [device] = devices
  const connections = card('Connections')
  await connections.getByText('connected').waitFor()
  // No badge while nothing fails. Later it reads 1 although two addresses are refused, so it
  // counts the connection and not its tags.
  expect(await connections.locator('.badge').count()).toBe(0)

  // The ids come from the items the device was given, which ties the bad values to the two tags.
  device!.emit(
    'values',
    device!.items.map(({ id }) => ({ id, v: 0, q: 'bad', ts: 1, sub: 'IllegalDataAddress' })),
  )
  await connections.getByText('IllegalDataAddress').nth(1).waitFor()
  device!.report('backoff', 'Timeout: no answer from 192.0.2.1')
  await connections.getByText('Timeout: no answer from 192.0.2.1').waitFor()
  expect(await connections.locator('.badge').textContent()).toBe('1')

  await connections.getByRole('button', { name: 'Restart' }).click()
  await page.getByText('Driver restarted').waitFor()
  // The test reports no recovery itself: the restart alone has to bring the status back.
  await connections.locator('[data-status=connected]').waitFor()
})

test('a check of the audit trail that fails takes the mark of an earlier one away', async () => {
  const { page, engine } = await openConsole(station())
  const { audit } = engine.parts.stores
  await page.getByRole('dialog').getByText('Audit', { exact: true }).click()
  const verify = () => page.getByRole('button', { name: 'Verify integrity' }).click()
  // This check has to succeed first, or there would be no mark for the failed one to take away.
  await verify()
  await page.getByText('Hash chain verified').waitFor()
  // The engine runs in the process of the test, so replacing the method on its store makes the
  // next press fail.
  audit.verifyInSlices = () => Promise.reject(new Error('disk I/O error'))
  await verify()
  await page.getByText('Audit chain not checked').waitFor()
  expect(await page.getByText('Hash chain verified').count()).toBe(0)
})

test('the system log is filtered, and exported as filtered', async () => {
  const { page, card, devices } = await openConsole(station({ connections: [plc], tags: [deviceTag('One')] }))
  const log = card('System log')
  // The quotes and the comma are there for the export: a CSV field has to be quoted for them, with
  // its inner quotes doubled.
  devices[0]!.report('backoff', 'Refused: "PLC", twice')
  // The message says "Refused", so the filter has to ignore case.
  await log.getByPlaceholder('Filter text').fill('REFUSED')
  await log.getByText('1 of ').waitFor()
  await log.getByRole('button', { name: 'CSV' }).click()
  await page.getByText('System log exported').waitFor()
  const saved = await page.evaluate(() => window.played.saved)
  // Without the m flag, $ is the end of the content, and the dot matches no line break. So the
  // pattern allows the header and one row, and an unfiltered export would fail.
  expect(saved).toEqual([
    {
      name: expect.stringMatching(/^zelmora-system-log-\d{4}(-\d\d){5}\.csv$/),
      content: expect.stringMatching(
        /^\uFEFFtime,source,level,message\n\S+Z,driver,warn,".*""PLC"", twice.*"$/,
      ),
      filters: [{ name: 'CSV', extensions: ['csv'] }],
    },
  ])

  // The entry left by the text filter came from the driver, so this source leaves nothing to list
  // or to export.
  await log.getByLabel('Source').selectOption('Scripts')
  await log.getByText('No events').waitFor()
  expect(await log.getByRole('button', { name: 'CSV' }).isDisabled()).toBe(true)
})

test('what scripts changed on the screens is listed, and reset', async () => {
  // Runs at startup, so the override is there without any act of the test.
  const storm = {
    id: 'storm',
    name: 'Storm watch',
    trigger: { type: 'startup' },
    code: 'ui.element("pumps", "title").text("Storm")',
  } as const
  const { page, card } = await openConsole(station({ scripts: [storm] }))
  const overrides = card('Overrides')
  await overrides.getByText('1 override', { exact: true }).waitFor()
  // The lengths are compared too, so the row has seven cells. The text of the last one is left
  // open.
  expect(await overrides.locator('tbody td').allTextContents()).toMatchObject([
    'pumps',
    'title',
    'text',
    '"Storm"',
    'Every panel',
    'Storm watch · engine',
    expect.anything(),
  ])
  await overrides.getByRole('button', { name: 'Reset' }).click()
  await page
    .getByRole('dialog', { name: 'Reset every script override?' })
    .getByText('Reset', { exact: true })
    .click()
  await overrides.getByText('No script overrides').waitFor()
})

test('a query runs in its dialog, and a database that cannot be reached says why', async () => {
  // One database is a local file. The other points at port 1 of the same machine, where normally
  // nothing listens, so the connection is refused at once instead of timing out.
  const { page, card } = await openConsole(
    station({
      databases: [
        { id: 'log', name: 'Plant history', kind: 'sqlite', access: 'readwrite', params: { file: 'log.db' } },
        {
          id: 'orders',
          name: 'Orders',
          kind: 'postgres',
          params: { host: '127.0.0.1', port: 1, database: 'orders', user: 'zm', tls: 'off' },
        },
      ],
      dbQueries: [
        { id: 'batch', name: 'Last batch', databaseId: 'log', sql: 'select 7 as number, null as note' },
      ],
    }),
  )
  const databases = card('Databases')
  await databases.locator('.fault').getByText('ECONNREFUSED').waitFor()
  expect(await databases.locator('.badge').textContent()).toBe('1')
  await databases.getByRole('row', { name: 'Plant history SQLite' }).getByText('Test connection').click()
  await databases.getByText(/^Connected in \d+ ms · /).waitFor()

  await databases.getByRole('button', { name: 'Run' }).click()
  const run = page.getByRole('dialog', { name: 'Query Last batch' })
  await run.getByText(/^1 row in \d+ ms$/).waitFor()
  // The null of the query becomes an empty cell, not the word null.
  expect(await run.locator('td').allTextContents()).toEqual(['7', ''])
})

test('rows that a database refuses are discarded', async () => {
  // Nothing creates the table shifts, and autoCreate is off, so the rows that come due every 1000
  // ms are refused and stay queued.
  const { page, card } = await openConsole(
    station({
      databases: [
        {
          id: 'log',
          name: 'Plant history',
          kind: 'sqlite',
          access: 'readwrite',
          params: { file: 'log.db', autoCreate: false },
        },
      ],
      dbLoggers: [
        {
          id: 'shifts',
          name: 'Shifts',
          databaseId: 'log',
          table: 'shifts',
          columns: [{ column: 'at', source: 'timestamp' }],
          mode: { type: 'interval', ms: 1000 },
        },
      ],
    }),
  )
  const logger = card('Databases').getByRole('row', { name: 'Logger Shifts' })
  await logger.getByText('no such table: shifts').waitFor()
  await logger.getByRole('button', { name: 'Discard queue' }).click()
  // Exact, because "Discard queue" contains the same word.
  await page.getByRole('button', { name: 'Discard', exact: true }).click()
  // The number is left open, as the logger may queue more rows until the question is answered.
  await page.getByText(/^\d+ rows deleted$/).waitFor()
})
