/*
 * Checks the stage's logic as plain functions, without drawing anything: the popup stack, the
 * layout, the navigation of a stage without a shell, and the frame added to older projects. Small
 * documents are parsed by the real schema, so each test names only the fields it is about. Several
 * checks use `toBe` on purpose, because callers rely on getting the same object back when nothing
 * changes. The popup tests share the counter inside the popup stack, so they compare keys with
 * each other and never with fixed numbers.
 */
import type { SessionInfo } from '@zelmora/plugin-api'
import { type Action, Project, SCHEMA_VERSION, Screen } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { navCurrent, navInit, navPush } from '../navigation/history.ts'
import { withLegacyFrame } from './classic-frame.ts'
import { followStage, openPopup, type PopupStack, raisePopup, topmostModal } from './popup-stack.ts'
import { layoutStage } from './stage-layout.ts'
import { liveNavStep, prefStep, previewCanShow, previewPrefs } from './stage-navigation.ts'

const projectOf = (document: object) =>
  Project.parse({ schemaVersion: SCHEMA_VERSION, id: 'p', name: 'Plant', ...document })
/**
 * The default of `n` lets a popup opened without parameters be compared with one that is given the
 * same value.
 */
const popup = (id: string, mode: string) =>
  Screen.parse({
    id,
    name: id,
    kind: 'popup',
    width: 400,
    height: 200,
    popup: { mode },
    params: [{ name: 'n', type: 'number', default: 1 }],
  })

test('a popup opens once for each set of parameters, a modal one once for each screen', () => {
  const stage = { x: 0, y: 0, width: 1000, height: 800 }
  const open = (stack: PopupStack, screen: Screen, n?: string) =>
    openPopup(stack, stage, screen, n === undefined ? undefined : { n })
  const [face, note] = [popup('face', 'modal'), popup('note', 'floating')]
  // The first popup is centred across the stage, (1000 - 400) / 2 = 300. The second finds one
  // popup in the stack and lies 28 further right and down.
  const one = open(open([], face), note)
  expect(one.map(({ x, y }) => [x, y])).toEqual([
    [300, 280],
    [328, 308],
  ])
  // The text "1" becomes the number 1, which is also the default, so the open popup is raised
  // above the note instead of being opened twice.
  expect(open(one, face, '1').map(({ screenId }) => screenId)).toEqual(['note', 'face'])
  // Other parameters make it a new popup, but a modal one first removes those of the same screen,
  // so the stack still holds two.
  const replaced = open(one, face, '2')
  expect(replaced.map(({ screenId, params }) => [screenId, params.n])).toEqual([
    ['note', 1],
    ['face', 2],
  ])
  // A floating popup with other parameters joins the one already open. The new note lies on top,
  // yet the topmost modal popup is still the face below it.
  const three = open(replaced, note, '5')
  expect(three).toHaveLength(3)
  expect(topmostModal(three)?.screenId).toBe('face')
  expect(new Set(three.map(({ key }) => key)).size).toBe(3)
  // The last popup opened already has the highest turn, so the very same stack comes back and no
  // new drawing is caused.
  expect(raisePopup(three, three[2]!.key)).toBe(three)
})

test('a popup stays in the middle of a stage that gets another layout, and in view', () => {
  const large = { x: 0, y: 0, width: 1600, height: 900 }
  const small = { x: 0, y: 0, width: 800, height: 480 }
  const face = popup('face', 'modal')
  const place = ({ x, y }: { x: number; y: number }) => ({ x, y })
  // Half the change in size moves the popup: x goes from (1600 - 400) / 2 = 600 by (800 - 1600) /
  // 2 = -400 to 200, which is the middle of the small stage.
  expect(followStage(openPopup([], large, face), large, small).map(place)).toEqual(
    openPopup([], small, face).map(place),
  )
  // Here the same shift would give x = -400 and y = 20 - 210 = -190, so both are held at 0.
  const dragged = [{ ...openPopup([], large, face)[0]!, x: 0, y: 20 }]
  expect(followStage(dragged, large, small).map(place)).toEqual([{ x: 0, y: 0 }])
})

// At scale 0.8 the screen is 1280 × 720 and leaves 304 pixels of height. Centred without a
// letterbox, the frame shrinks to the screen and needs no offset. An anchor or a letterbox makes
// the frame fill the stage, and the centred screen then starts at 304 / 2 = 152. With "none" the
// scale stays 1 and the screen itself is laid out to the size of the stage.
test.each([
  [{}, { frame: { w: 1280, h: 720 }, offset: { x: 0, y: 0 } }],
  [{ anchor: 't' }, { frame: { w: 1280, h: 1024 }, offset: { x: 0, y: 0 } }],
  [
    { letterbox: 'token:dark' },
    { frame: { w: 1280, h: 1024 }, offset: { x: 0, y: 152 }, letterbox: '#123456' },
  ],
  [{ scaleMode: 'scroll' }, { frame: { w: 1280, h: 1024 }, scroll: { x: false, y: false } }],
  [{ scaleMode: 'none' }, { frame: { w: 1280, h: 1024 }, scale: { x: 1, y: 1 } }],
])('a screen of 1600 × 900 with %j stands in 1280 × 1024 as %j', (fields, expected) => {
  const screen = Screen.parse({ id: 's', name: 'S', ...fields })
  const project = projectOf({ styles: { colors: [{ name: 'dark', value: '#123456' }] } })
  const layout = layoutStage(project, screen, 'auto', { w: 1280, h: 1024 })
  expect(layout).toMatchObject(expected)
  if (!('scaleMode' in fields))
    expect(layout.report).toMatchObject({ layout: 'base', scale: 0.8, mode: 'fit' })
})

/**
 * "it" stands last among the languages, so that switching on from it has to begin again at "en".
 */
const project = projectOf({
  settings: { startScreen: 'a', theme: 'light', locale: 'it', languages: ['en', 'de', 'it'] },
  screens: [
    { id: 'a', name: 'A' },
    { id: 'b', name: 'B', permission: 'engineer' },
    { id: 'frame', name: 'F', kind: 'layout' },
    { id: 'face', name: 'P', kind: 'popup', permission: 'engineer' },
  ],
})
const viewer = { user: null, permissions: ['view'], areas: [] as string[] } as SessionInfo

test('a stage without a shell switches theme and language by itself', () => {
  const prefs = previewPrefs(project)
  const step = (action: Action) => prefStep(project, prefs, action)
  expect(step({ type: 'setTheme', theme: 'toggle' })?.theme).toBe('dark')
  expect(step({ type: 'setLocale', locale: 'toggle' })?.locale).toBe('en')
  // Not `undefined`: an unknown language is refused, but the action still counts as handled.
  expect(step({ type: 'setLocale', locale: 'fr' })).toBe(prefs)
  expect(step({ type: 'home' })).toBeUndefined()
})

test('a stage without a shell goes only where the session may go', () => {
  // "b" and "face" ask for the same permission, but only the page is refused, since popups pass
  // before permissions are looked at.
  expect(['a', 'b', 'frame', 'face', 'gone'].map((id) => previewCanShow(project, id, viewer))).toEqual([
    true,
    false,
    false,
    true,
    false,
  ])
  expect(previewCanShow(project, 'b', null)).toBe(true)
  const nav = navPush(navInit('a'), 'b')
  const back = liveNavStep(project, nav, { type: 'back' }, viewer)!
  expect([back.show, navCurrent(back.nav)]).toEqual(['a', 'a'])
  // The history is at its start, so the step comes back without a screen to show.
  expect(liveNavStep(project, back.nav, { type: 'back' }, viewer)).toEqual({ nav: back.nav })
  expect(liveNavStep(project, nav, { type: 'navigate', screenId: 'b' }, viewer)).toEqual({ nav })
  // Neither preferences nor history know this action, so the stage hands it to its owner.
  expect(liveNavStep(project, nav, { type: 'login' }, viewer)).toBeUndefined()
})

test('an older project gets its frame, with free ids and every page in the menu', () => {
  const old = projectOf({
    settings: { legacyFrame: true },
    screens: [
      { id: 'alarms', name: 'Mine' },
      { id: 'deep', name: 'Deep', level: 3 },
    ],
  })
  // The project's own "alarms" keeps its id, and the added page has to move to "alarms-2"; the
  // menu must point to the new id too.
  const framed = withLegacyFrame(old)
  const [frame] = framed.screens
  expect(framed.screens.map(({ id }) => id)).toEqual([
    'classic-frame',
    'alarms',
    'deep',
    'alarms-2',
    'trends',
    'recipes',
    'reports',
    'audit',
  ])
  expect(framed.settings).toMatchObject({ legacyFrame: false, display: { layoutId: 'classic-frame' } })
  const menu = frame!.elements.find(({ id }) => id === 'hdr-nav')!
  expect(menu.props).toMatchObject({ alarmScreenId: 'alarms-2' })
  expect((menu.props.items as { screenId: string }[]).map(({ screenId }) => screenId)).toEqual([
    'alarms',
    'alarms-2',
    'trends',
    'recipes',
    'reports',
    'audit',
  ])
  // Parsing must find nothing to add or change, so the result is already a complete project.
  expect(Project.parse(framed)).toEqual(framed)
  expect(framed.variables).toMatchObject([{ name: 'SITE_NAME', default: 'Plant' }])
  // The first run has switched `legacyFrame` off, so a second one returns its input.
  expect(withLegacyFrame(framed)).toBe(framed)

  // The placeholders stand in single quotes, so they reach the project as text. A name that holds
  // one is written into the header directly, unless the project has a `SITE_NAME` variable of its
  // own.
  const station = (fields: object) =>
    withLegacyFrame(
      projectOf({ settings: { legacyFrame: true }, name: 'Works of ${TOWN}', ...fields }),
    ).screens[0]!.elements.find(({ id }) => id === 'hdr-sub')!.props.text
  expect(station({})).toBe('Runtime · Works of ${TOWN}')
  expect(station({ variables: [{ name: 'SITE_NAME' }] })).toBe('Runtime · ${SITE_NAME}')
})
