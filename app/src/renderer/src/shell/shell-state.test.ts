/*
 * Tests the shell's state as a pure step function: an event goes in, and a new state comes out
 * with the tasks that somebody else has to carry out. The helpers build sessions, projects and
 * events, and `after` runs a list of events from an empty start while it collects the tasks. The
 * tests then read the state through the same selectors that tell the view, the screen, the theme
 * and the language. The order of events matters throughout, as a project counts only for a session
 * that may view it.
 */
import type { SessionInfo } from '@zelmora/plugin-api'
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { describe, expect, test } from 'vitest'
import {
  consoleOpen,
  localeOf,
  type ShellEvent,
  type ShellState,
  type ShellTask,
  screenIn,
  shellStep,
  shellView,
  startScreen,
  startState,
  themeOf,
  viewOf,
} from './shell-state.ts'

/**
 * Takes the rights as words in one string. The filter turns an empty string into no rights at all,
 * where `split` alone would give one empty right.
 */
const person = (user: string | null, permissions: string, areas = ['*']): SessionInfo => ({
  user,
  roles: [],
  permissions: permissions.split(' ').filter(Boolean) as SessionInfo['permissions'],
  areas,
  fresh: false,
})
const nobody = person(null, 'view')
/**
 * Differs from `nobody` in the right to view, which decides between a sign-in and the project's
 * screens.
 */
const locked = person(null, '')
const operator = person('op', 'view operate')
const engineer = person('eve', 'view engineer')
/**
 * Has neither a user nor rights, so whatever it is allowed in these tests comes from the `fresh`
 * flag.
 */
const fresh = { ...locked, fresh: true }

/**
 * Each project has a layout and a popup ahead of its ordinary screens, so a test fails if the
 * first entry of any kind is taken as the start. A screen called `wells` needs an engineer. With
 * an empty `ids`, no ordinary screen is left.
 */
const plant = (settings: object = {}, ids = ['overview', 'pumps', 'wells'], id = 'plant') =>
  Project.parse({
    schemaVersion: SCHEMA_VERSION,
    id,
    name: 'Plant',
    settings,
    screens: [
      { id: 'frame', name: 'Frame', kind: 'layout' },
      { id: 'detail', name: 'Detail', kind: 'popup' },
      ...ids.map((id) => ({ id, name: id, ...(id === 'wells' && { permission: 'engineer' }) })),
    ],
  })

/** The state after the events, and every task on the way. */
function after(...events: ShellEvent[]): { state: ShellState; tasks: ShellTask[] } {
  // Nothing is stored on this station, so theme and language come from the project or the
  // defaults.
  let state = startState(() => null)
  const tasks: ShellTask[] = []
  for (const event of events) {
    // A step returns the state first and then any number of tasks.
    const [next, ...more] = shellStep(state, event)
    state = next
    tasks.push(...more)
  }
  return { state, tasks }
}

/**
 * The session as the engine tells it; `signedIn` below is the outcome of a sign-in at this window,
 * which also settles what the sign-in was for.
 */
const session = (session: SessionInfo): ShellEvent => ({ type: 'session', session })
const signedIn = (session: SessionInfo): ShellEvent => ({ type: 'signedIn', session })
const project = (project: Project | null): ShellEvent => ({ type: 'project', project })
const run = (type: string, rest: object = {}) => ({ type: 'run', action: { type, ...rest } }) as ShellEvent
/**
 * Without a target the screen opens in the main area, with one in the slot of that name.
 */
const go = (screenId: string, target?: string): ShellEvent => ({ type: 'go', screenId, target })
const toggleConsole: ShellEvent = { type: 'toggleConsole' }
const closeSheet: ShellEvent = { type: 'sheetClosed' }
const kit = { name: 'plant.zmdeploy', data: '' }
const drop: ShellEvent = { type: 'file', name: kit.name, file: kit }
/**
 * Has a name but no data, as when the system announces a file whose content is taken over later.
 */
const announce: ShellEvent = { type: 'file', name: 'other.zmdeploy' }
/**
 * The session has to come first, because a project that arrives without the right to view is
 * dropped.
 */
const running = (who: SessionInfo, settings = {}) => [session(who), project(plant(settings))]

const toasts = (tasks: ShellTask[]) => tasks.flatMap((task) => (task.do === 'toast' ? [task.title] : []))
const deployed = (tasks: ShellTask[]) =>
  tasks.flatMap((task) => (task.do === 'deploy' ? [task.waiting.name] : []))

// A missing session gives `boot`. A fresh station goes before both the rights and a project.
// Without a project, an engineer gets the console where others see an empty station.
test.each([
  [null, false, 'boot'],
  [fresh, false, 'first-run'],
  [{ ...fresh, permissions: ['view' as const] }, true, 'first-run'],
  [locked, true, 'login'],
  [nobody, false, 'empty'],
  [engineer, false, 'console'],
  [engineer, true, 'hmi'],
])('%j with a project: %s shows %s', (session, hasProject, view) => {
  expect(shellView({ session, hasProject })).toBe(view)
})

test('a station that has a project never looks empty while that is fetched', () => {
  // No answer about the project is not the same as the answer that there is none: only the second,
  // a null, makes the station look empty.
  expect(viewOf(after(session(nobody)).state)).toBe('boot')
  expect(viewOf(after(session(nobody), project(null)).state)).toBe('empty')
  expect(viewOf(after(session(nobody), project(null), signedIn(engineer)).state)).toBe('console')
})

describe('the project', () => {
  // A popup or a layout cannot be the start, so these cases fall back to the first ordinary
  // screen.
  test.each([
    [{ startScreen: 'pumps' }, 'pumps'],
    [{ startScreen: 'detail' }, 'overview'],
    [{ startScreen: 'frame' }, 'overview'],
    [{}, 'overview'],
  ])('with %j starts at %s', (settings, start) => {
    expect(startScreen(plant(settings))).toBe(start)
    expect(startScreen(plant(settings, []))).toBeUndefined()
  })

  test('is fetched again for another user, other areas or other rights, and for nothing else', () => {
    // The first session causes a fetch of its own, which the 1 takes off. A new expiry time alone
    // then leaves 0, another user leaves 1.
    const fetches = (next: SessionInfo) =>
      after(session(operator), session(next)).tasks.filter((task) => task.do === 'fetchProject').length - 1
    expect(fetches({ ...operator, expiresAt: 5 })).toBe(0)
    expect(fetches({ ...operator, user: 'other' })).toBe(1)
    expect(fetches({ ...operator, areas: ['north'] })).toBe(1)
    expect(fetches(nobody)).toBe(1)
  })

  test('goes with the right to see it, also when an answer comes too late', () => {
    // The project is taken away with the right to view, and the second one stands for an answer
    // that was still on its way.
    const { state } = after(...running(operator), session(locked), project(plant()))
    expect(state.project).toBeNull()
    expect(viewOf(state)).toBe('login')
  })

  test('keeps the screens that it still has and starts afresh with the others', () => {
    // Puts `pumps` both in the main area and in a slot, to show that the two follow different
    // rules.
    const shown = [...running(engineer), go('pumps'), go('pumps', 'Left')]
    const at = (next: Project) => {
      const { state } = after(...shown, project(next))
      return [screenIn(state)?.id, screenIn(state, 'Left')?.id]
    }
    // The main area keeps `pumps` as long as the new project has it. The slot keeps its screen
    // only here, where id and start screen are unchanged; with another id or another start it is
    // emptied. A project that lacks `pumps` puts `overview` in both.
    expect(at(plant())).toEqual(['pumps', 'pumps'])
    expect(at(plant({}, ['overview']))).toEqual(['overview', 'overview'])
    expect(at(plant({}, undefined, 'other'))).toEqual(['pumps', undefined])
    expect(at(plant({ startScreen: 'wells' }))).toEqual(['pumps', undefined])
  })

  test('draws its start screen in place of one that it lacks', () => {
    // Neither of these screens exists in the project.
    const login = { afterLogin: 'north', afterLogout: 'south' }
    const { state } = after(...running(nobody, { login }), go('pumps'), signedIn(operator))
    expect(screenIn(state)?.id).toBe('overview')
    expect(screenIn(shellStep(state, { type: 'signingOut' })[0])?.id).toBe('overview')
  })
})

describe('navigation', () => {
  // Gives the main screen, the one in the slot `Left`, and after them the titles of any toasts, so
  // a refusal shows as a third entry.
  const screens = (...events: ShellEvent[]) => {
    const { state, tasks } = after(...events)
    return [screenIn(state)?.id, screenIn(state, 'Left')?.id, ...toasts(tasks)]
  }

  // All cases run as the operator, who lacks the right to `wells`. The slot name with spaces
  // around it must lead to the same slot as the trimmed one, and a step back in a slot without
  // history changes nothing.
  test.each<[string, ShellEvent[], unknown[]]>([
    ['opens a screen', [go('pumps')], ['pumps', undefined]],
    ['opens one in a slot', [go('pumps', ' Left ')], ['overview', 'pumps']],
    ['ignores popups and layouts', [go('detail'), go('frame')], ['overview', undefined]],
    ['refuses without the right', [go('wells')], ['overview', undefined, 'Not permitted']],
    ['refuses what is not there', [go('north')], ['overview', undefined, 'Screen not available']],
    ['goes back and forward', [go('pumps'), run('back'), run('forward')], ['pumps', undefined]],
    ['leads home in a slot', [run('home', { target: 'Left' })], ['overview', 'overview']],
    ['steps in an empty slot', [run('back', { target: 'Left' })], ['overview', undefined]],
  ])('%s', (_, events, expected) => {
    expect(screens(...running(operator), ...events)).toEqual(expected)
  })

  // Only the sheet opens. The wish itself is not kept, so the engineer who then signs in is still
  // on `overview`.
  test('asks whoever is not signed in, and does not go there afterwards', () => {
    const { state } = after(...running(nobody), go('wells'))
    expect(state.overlay).toEqual({ kind: 'login', reason: 'Sign in to open this screen.' })
    expect(screenIn(shellStep(state, signedIn(engineer))[0])?.id).toBe('overview')
  })

  test('does not go back to a screen whose right has gone', () => {
    // The history is `overview`, `wells`, `pumps`. For the operator, going back neither opens
    // `wells` nor jumps over it to `overview`.
    const opened = [...running(engineer), go('wells'), go('pumps')]
    expect(screenIn(after(...opened, session(operator), run('back')).state)?.id).toBe('pumps')
  })

  test('the next user gets the start screen in place of one that only the last one may open', () => {
    const opened = [...running(engineer), go('pumps'), go('wells', 'Left')]
    const shown = (...events: ShellEvent[]) => screens(...opened, ...events)
    // The operator may see `pumps`, which stays, while `wells` in the slot gives way to the start
    // screen.
    expect(shown(signedIn(operator))).toEqual(['pumps', 'overview'])
    expect(shown(go('wells'), session(nobody))).toEqual(['overview', 'overview'])
    // The replacement lasts: `wells` does not return when the engineer does.
    expect(shown(go('wells'), signedIn(operator), signedIn(engineer))).toEqual(['overview', 'overview'])

    // Here the start screen itself is out of reach, so the first one that is allowed takes its
    // place. If no screen is allowed at all, as in the last case, the window asks for a sign-in.
    const closed = [session(nobody), project(plant({ startScreen: 'wells' }))]
    expect(screens(...closed)).toEqual(['overview', undefined])
    expect(viewOf(after(session(nobody), project(plant({}, ['wells']))).state)).toBe('login')
  })

  // With a screen for it, the sign-out also drops the history, so that nobody can go back to
  // `pumps`. Without one, the stack of two stays untouched.
  test('a sign-out leads to its screen, or leaves all as it is', () => {
    const visited = (login: object) => {
      const steps = [...running(operator, { login }), go('pumps'), { type: 'signingOut' } as const]
      return after(...steps).state.main.stack
    }
    expect(visited({ afterLogout: 'overview' })).toEqual(['overview'])
    expect(visited({})).toEqual(['overview', 'pumps'])
  })
})

describe('theme and language', () => {
  // Covers the three sources one at a time: a value stored on the station, the default when there
  // is nothing, and the project's setting.
  test('the station goes before the project', () => {
    const [state] = shellStep(
      { ...startState((key) => (key === 'zm-hmi-theme' ? 'light' : null)) },
      session(nobody),
    )
    expect(themeOf(state)).toBe('light')
    expect(themeOf(after().state)).toBe('dark')
    expect(themeOf(after(...running(nobody, { theme: 'light' })).state)).toBe('light')
  })

  // The project offers en, de and fr. A toggle moves to the next and from the last back to the
  // first; `it` is not in the list, so a toggle from there starts at en. Set by name, `it` is
  // taken all the same.
  test.each([
    ['fr', 'toggle', 'en'],
    ['it', 'toggle', 'en'],
    ['en', 'toggle', 'de'],
    ['en', 'it', 'it'],
  ])('from %s, %s gives %s', (before, locale, next) => {
    const steps = [run('setLocale', { locale: before }), run('setLocale', { locale })]
    const { state, tasks } = after(...running(nobody, { languages: ['en', 'de', 'fr'] }), ...steps)
    expect(localeOf(state)).toBe(next)
    // Looks at the last task because the first change of language has stored a value, too.
    expect(tasks.at(-1)).toEqual({ do: 'store', key: 'zm-hmi-locale', value: next })
  })

  test('toggles back and forth', () => {
    const toggle = run('setTheme', { theme: 'toggle' })
    expect(themeOf(after(toggle).state)).toBe('light')
    expect(themeOf(after(toggle, toggle).state)).toBe('dark')
  })
})

describe('the station console', () => {
  // Each row gives the events, the overlay at the end and the toasts on the way. A toggle before
  // the session is known is kept until it arrives, and then leads to the sheet or, on a fresh
  // station, to nothing. A console that closed with its engineer is not reopened by the next
  // sign-in.
  test.each<[string, ShellEvent[], ShellState['overlay']['kind'], string[]]>([
    ['opens for an engineer', [...running(engineer), toggleConsole], 'console', []],
    [
      'opens after an engineer has signed in for it',
      [...running(nobody), toggleConsole, signedIn(engineer)],
      'console',
      [],
    ],
    [
      'does not open for others',
      [...running(operator), toggleConsole],
      'none',
      ['Station console needs an engineer'],
    ],
    [
      'does not open after others have signed in',
      [...running(nobody), toggleConsole, signedIn(operator)],
      'none',
      ['Station console needs an engineer'],
    ],
    [
      'does not open on a fresh station',
      [session(fresh), toggleConsole],
      'none',
      ['This station has no project yet'],
    ],
    ['asks before the session is known', [toggleConsole, session(nobody)], 'login', []],
    ['asks nobody on a fresh station', [toggleConsole, session(fresh)], 'none', []],
    ['goes with its engineer', [...running(engineer), toggleConsole, session(nobody)], 'none', []],
    [
      'stays closed for the next one',
      [...running(engineer), toggleConsole, session(nobody), signedIn(engineer)],
      'none',
      [],
    ],
  ])('%s', (_, events, overlay, titles) => {
    const { state, tasks } = after(...events)
    expect([state.overlay.kind, toasts(tasks)]).toEqual([overlay, titles])
  })

  // The console is open in two ways: as an overlay above the project, and as the whole view of an
  // engineer without a project. Its opener has to end the sign-in in both.
  test('is closed by its opener, and that signs out', () => {
    for (const events of [
      [...running(engineer), toggleConsole],
      [session(engineer), project(null)],
    ]) {
      const { state } = after(...events)
      expect(consoleOpen(state)).toBe(true)
      expect(shellStep(state, toggleConsole)[1]).toEqual({ do: 'signOut' })
    }
  })
})

describe('a file to deploy', () => {
  // Each row gives the files handed to the deploy and the toasts. A waiting file is used up or
  // dropped by the first sign-in that follows, and dropped when its sheet closes or makes room for
  // another, so a later engineer does not start a deploy that somebody else had begun.
  test.each<[string, ShellEvent[], string[], string[]]>([
    ['goes straight to an engineer', [...running(engineer), drop], [kit.name], []],
    ['goes straight to anyone on a fresh station', [drop, session(fresh)], [kit.name], []],
    ['waits for an engineer', [...running(operator), drop, signedIn(engineer)], [kit.name], []],
    [
      'of the system waits as well',
      [...running(nobody), announce, signedIn(engineer)],
      ['other.zmdeploy'],
      [],
    ],
    [
      'waits beside a sign-in under way',
      [...running(nobody), run('login'), announce, signedIn(engineer)],
      ['other.zmdeploy'],
      [],
    ],
    [
      'goes when others sign in',
      [...running(operator), drop, signedIn(operator), signedIn(engineer)],
      [],
      ['Deploying needs an engineer'],
    ],
    ['goes with its sheet', [...running(nobody), drop, closeSheet, signedIn(engineer)], [], []],
    [
      'goes when another sheet takes the place',
      [...running(nobody), drop, toggleConsole, signedIn(engineer)],
      [],
      [],
    ],
  ])('%s', (_, events, files, titles) => {
    const { state, tasks } = after(...events)
    // `waiting` has to be null in every row, whether the file was deployed or given up.
    expect([deployed(tasks), toasts(tasks), state.waiting]).toEqual([files, titles, null])
  })

  test('names itself to whoever may sign in, and marks the sign-in as made for it', () => {
    const { state } = after(...running(nobody), drop)
    expect(state.overlay).toMatchObject({ reason: 'Sign in as an engineer to deploy plant.zmdeploy.' })
    const [, ...tasks] = shellStep(state, signedIn(engineer))
    // The mark comes before the deploy, so that a deploy that is cancelled already finds the
    // sign-in marked and can end it.
    expect(tasks.map((task) => task.do)).toEqual(['fetchProject', 'markDeploySignIn', 'deploy'])
  })
})
