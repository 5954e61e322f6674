import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openWindow } from '../../test-support/open-window.ts'

const strings: NonNullable<ProjectDocument['strings']> = []

/** Adds a text to the project's string table: "Zone" in English, "zone-fr" in French. */
function text(name: string): string {
  const id = `t${strings.length}`
  strings.push({ id, values: { en: name, fr: `${name}-fr` } })
  return `string:${id}`
}

const size = { width: 1000, height: 780 }
const box = { w: 380, h: 180 }
const pageOf = (page: string) =>
  screen(page, [element('page', 'core.page', { y: 60, w: 1000, h: 700, props: { page } }), menu()], size)
const menu = () =>
  element('menu', 'core.navMenu', {
    x: 400,
    w: 600,
    h: 40,
    props: { source: 'auto', orientation: 'horizontal' },
  })

const permissions = ['view', 'operate', 'setpoint', 'recipe.edit', 'recipe.load', 'report.run', 'user.admin']
const plant = {
  id: 'plant',
  name: 'Plant',
  settings: { startScreen: 'main', anonymousRole: 'crew', locale: 'en', languages: ['en', 'fr'] },
  strings,
  roles: [
    { id: 'crew', name: text('Crew'), permissions },
    { id: 'operator', name: text('Operators'), permissions },
  ],
  alarmClasses: [{ id: 'high', name: text('Urgent'), kind: 'alarm', priority: 1, color: '#f00' }],
  tags: [
    memoryTag('Zone', {
      description: text('Barrel zone'),
      units: text('bags'),
      source: { type: 'memory', initial: 90 },
      historian: { enabled: true },
      alarms: [
        { id: 'hi', type: 'HI', limit: 80, classId: 'high', message: text('Too hot'), cause: text('Fan') },
      ] as never,
    }),
    memoryTag('Mode', {
      dataType: 'int16',
      source: { type: 'memory', initial: 1 },
      states: [
        { value: 0, label: text('Stopped') },
        { value: 1, label: text('Heating') },
      ],
    }),
  ],
  recipeTypes: [
    {
      id: 'film',
      name: text('Film'),
      fields: [{ id: 'zone', tag: 'Zone', label: text('Set zone'), max: 5 }],
    },
  ],
  reports: [
    {
      id: 'shift',
      name: text('Shift'),
      blocks: [
        { type: 'tagStats', title: text('Figures'), tags: ['Zone'] },
        { type: 'alarmSummary', title: text('Trouble') },
      ],
    },
  ],
  components: [
    {
      id: 'pump',
      name: 'Pump',
      width: 200,
      height: 40,
      params: [{ name: 'nr', type: 'number' }],
      elements: [element('label', 'core.text', { w: 200, h: 40, props: { text: text('Pump {nr}') } })],
    },
  ],
  screens: [
    {
      ...screen(
        'main',
        [
          element('trend', 'core.trend', { ...box, y: 60, props: { title: text('Course'), tags: ['Zone'] } }),
          element('frame', 'core.frame', {
            ...box,
            y: 260,
            props: { title: text('Line'), subtitle: text('Hall') },
          }),
          element('login', 'core.loginForm', {
            w: 380,
            h: 300,
            y: 460,
            props: { title: text('Who'), subtitle: text('Why') },
          }),
          element('tags', 'core.table', {
            ...{ x: 400, y: 60, w: 600, h: 200 },
            props: { rowSource: 'all', columns: ['name', 'description', 'value', 'unit'], edit: 'writable' },
          }),
          element('rows', 'core.table', {
            ...{ x: 400, y: 280, w: 600, h: 160 },
            props: { rowSource: 'query', queryColumns: [{ column: 'done', label: text('Finished') }] },
          }),
          element('value', 'core.value', {
            ...{ x: 400, y: 460, w: 200, h: 80 },
            props: { label: text('Speed'), units: text('sacks') },
            bindings: { value: { tag: 'Zone' } },
          }),
          element('pump', 'core.component', {
            ...{ x: 400, y: 560, w: 200, h: 40 },
            ...{ component: 'pump', params: { nr: 7 } },
          }),
          element('choice', 'core.radio', {
            ...{ x: 620, y: 460, w: 200, h: 120 },
            props: { label: text('Choice'), options: [{ value: text('written'), label: text('Day') }] },
          }),
          element('french', 'core.button', {
            ...{ x: 620, y: 600, w: 100, h: 40 },
            props: { label: 'FR' },
            events: { click: [{ type: 'setLocale', locale: 'fr' }] },
          }),
          menu(),
        ],
        size,
      ),
      name: text('Overview'),
    },
    ...['alarms', 'trends', 'recipes', 'reports', 'users'].map((page) => ({
      ...pageOf(page),
      name: text(page),
    })),
  ],
} as unknown as ProjectDocument

test('a plant with several languages is named in that of the window, on every screen and page', async () => {
  const { page } = await openWindow(plant)
  const see = async (...names: string[]) => {
    for (const name of names)
      await page.getByText(name, { exact: true }).first().waitFor({ state: 'attached' })
    // No other part of the page may show, or say, the bare name of a text.
    expect(await page.locator('body').innerHTML()).not.toContain('string:')
  }
  const press = (name: string) => page.getByRole('button', { name }).click()
  await see('Course', 'Pump 7', 'Finished')
  await press('FR')
  await see('Course-fr', 'Line-fr', 'Hall-fr', 'Who-fr', 'Why-fr', 'Barrel zone-fr', 'bags-fr', 'Stopped-fr')
  await see('Finished-fr', 'Speed-fr', 'sacks-fr', 'Pump 7-fr', 'Day-fr', 'Overview-fr')

  await press('alarms-fr')
  await page.getByText('Too hot-fr').click()
  await see('Urgent-fr', 'Fan-fr')
  await press('trends-fr')
  await see('Barrel zone-fr')
  await press('users-fr')
  await see('Operators-fr')

  await press('recipes-fr')
  await see('Film-fr', 'Set zone-fr')
  await page.getByLabel('Record name').fill('Thin')
  await press('Teach-in')
  // The engine speaks the project's own language.
  await see('Set zone: 90 > max 5')

  await press('reports-fr')
  await press('Run report')
  const report = page.frameLocator('iframe')
  for (const name of ['Shift-fr', 'Figures-fr', 'Trouble-fr', 'Too hot-fr', 'bags-fr']) {
    await report.getByText(name, { exact: true }).waitFor()
  }
  await see('Shift-fr')
})

test("operators read the station's values in all texts, translated or not", async () => {
  const alarm = { id: 'hi', type: 'HI', limit: 80, classId: 'high', message: 'string:hot' }
  const { page } = await openWindow({
    ...plant,
    variables: [{ name: 'LINE', default: '2' }],
    strings: [{ id: 'hot', values: { en: 'Line ${LINE} is too hot' } }],
    tags: [
      memoryTag('Zone', {
        description: 'Zone of line ${LINE}',
        source: { type: 'memory', initial: 90 },
        alarms: [alarm] as never,
      }),
    ],
    screens: [
      {
        ...screen('main', [
          menu(),
          element('alarms', 'core.alarmList', { y: 60, w: 600, h: 200 }),
          element('tags', 'core.table', {
            ...{ y: 280, w: 600, h: 200 },
            props: { rowSource: 'all', columns: ['description'] },
          }),
        ]),
        name: 'Line ${LINE}',
      },
    ] as unknown as ProjectDocument['screens'],
  })
  for (const text of ['Line 2 is too hot', 'Zone of line 2', 'Line 2']) {
    await page.getByText(text, { exact: true }).first().waitFor()
  }
  expect(await page.locator('body').innerText()).not.toContain('${')
})
