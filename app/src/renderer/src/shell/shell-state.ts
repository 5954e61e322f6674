import type { SessionInfo } from '@zelmora/plugin-api'
import {
  type Action,
  nextLanguage,
  type Permission,
  type Project,
  projectLanguages,
  type Screen,
} from '@zelmora/project-schema'
import type { ToastKind } from '@zelmora/ui'
import {
  MAIN_SLOT,
  type NavState,
  navBack,
  navCurrent,
  navDecide,
  navForward,
  navInit,
  navPush,
  pushSlot,
  type SlotMap,
  slotName,
  slotScreen,
  stepSlot,
} from '@zelmora/widgets'
import type { IncomingFile } from '../../../shared/host-api.ts'
import { deployGate } from '../station-texts.ts'

/**
 * What the window shows, and how it changes: one function takes a state and an event, and gives the next state with the
 * tasks that follow from it. It reaches neither engine nor page.
 */

/** What lies over the main view. */
export type Overlay = { kind: 'none' } | LoginOverlay | { kind: 'console' }

interface LoginOverlay {
  kind: 'login'
  reason?: string | undefined
  /** What the sign-in is for. */
  then?: 'console' | 'deploy' | undefined
}

export interface ShellState {
  /** `null` until the engine has told it. */
  session: SessionInfo | null
  /** The project, as far as this session may see it. */
  project: Project | null
  /** Whether the project is still awaited, since this session may see one and has not had an answer yet. */
  isProjectDue: boolean
  /** The user is leaving a plant that nobody sees without a sign-in: its screens close before the engine is told. */
  isLeaving: boolean
  main: NavState
  slots: SlotMap
  overlay: Overlay
  waiting: WaitingFile | null
  /** The choices that were made on this panel. They count more than the project's. */
  theme: Theme | undefined
  locale: string | undefined
}

/** A package or kit that is to be deployed. Without `file`, the host still holds its content. */
export interface WaitingFile {
  name: string
  file?: IncomingFile | undefined
  /** The sign-in sheet that asks for an engineer to deploy the file. When that sheet closes, the file is dropped. */
  sheet?: Overlay | undefined
}

export type Theme = 'light' | 'dark'

export type ShellEvent =
  /** The session, as the engine has answered or told it. With `isNew`, the project may be another one, too. */
  | { type: 'session'; session: SessionInfo; isNew?: boolean }
  /** Somebody has just signed in. */
  | { type: 'signedIn'; session: SessionInfo }
  | { type: 'signingOut' }
  | { type: 'project'; project: Project | null }
  | { type: 'go'; screenId: string; target?: string | undefined }
  | { type: 'run'; action: Action }
  | { type: 'toggleConsole' }
  | { type: 'sheetClosed' }
  | { type: 'deployed' }
  | { type: 'file'; name: string; file?: IncomingFile }

export type ShellTask =
  | { do: 'toast'; kind: ToastKind; title: string; desc?: string }
  | { do: 'fetchProject' }
  | { do: 'signOut' }
  | { do: 'tellPasswordsPlace' }
  /** Notes that the present sign-in was made for the file that follows. */
  | { do: 'markDeploySignIn' }
  | { do: 'deploy'; waiting: WaitingFile }
  | { do: 'store'; key: typeof THEME_KEY | typeof LOCALE_KEY; value: string }

/** The next state, and the tasks that follow from it, in that order. */
type Step = readonly [ShellState, ...ShellTask[]]

const THEME_KEY = 'zm-hmi-theme'
const LOCALE_KEY = 'zm-hmi-locale'

const NO_OVERLAY: Overlay = { kind: 'none' }
const NOT_PERMITTED: ShellTask = {
  do: 'toast',
  kind: 'warn',
  title: 'Not permitted',
  desc: 'Your role cannot open this screen.',
}

/** The state at the start. `stored` reads the values that "store" has kept. */
export function startState(stored: (key: string) => string | null): ShellState {
  const theme = stored(THEME_KEY)
  return {
    session: null,
    project: null,
    isProjectDue: false,
    isLeaving: false,
    main: navInit(),
    slots: new Map(),
    overlay: NO_OVERLAY,
    waiting: null,
    theme: theme === 'light' || theme === 'dark' ? theme : undefined,
    locale: stored(LOCALE_KEY) || undefined,
  }
}

export function can({ session }: Pick<ShellState, 'session'>, permission: Permission): boolean {
  return session?.permissions.includes(permission) ?? false
}

type ShellView = 'boot' | 'first-run' | 'login' | 'console' | 'empty' | 'hmi'

export function shellView({
  session,
  hasProject,
}: {
  session: SessionInfo | null
  hasProject: boolean
}): ShellView {
  if (!session) return 'boot'
  if (session.fresh) return 'first-run'
  if (!can({ session }, 'view')) return 'login'
  if (hasProject) return 'hmi'
  return can({ session }, 'engineer') ? 'console' : 'empty'
}

export function viewOf(state: ShellState): ShellView {
  const { session, project, isProjectDue, isLeaving } = state
  if (isLeaving) return 'login'
  const view = shellView({ session, hasProject: project !== null })
  if (view === 'hmi' && startScreen(project) && !screenIn(state)) return 'login'
  return isProjectDue && (view === 'console' || view === 'empty') ? 'boot' : view
}

/** Whether a file may go on to the deploy dialog. */
export function mayDeploy(state: Pick<ShellState, 'session'>): boolean {
  const fresh = state.session?.fresh ?? false
  return deployGate({ fresh, engineer: can(state, 'engineer') }) === 'dialog'
}

/** Whether the console is on the screen. */
export function consoleOpen(state: ShellState): boolean {
  return state.overlay.kind === 'console' || viewOf(state) === 'console'
}

export function themeOf({ theme, project }: ShellState): Theme {
  return theme ?? project?.settings.theme ?? 'dark'
}

export function localeOf({ locale, project }: ShellState): string {
  return locale ?? (project?.settings.locale || (project ? projectLanguages(project)[0]! : 'en'))
}

/** The first screen of a project, and the one that "home" leads to. */
export function startScreen(project: Project | null): string | undefined {
  const screens = project?.screens.filter(({ kind }) => kind !== 'layout' && kind !== 'popup') ?? []
  const wanted = project?.settings.startScreen
  return (screens.find(({ id }) => id === wanted) ?? screens[0])?.id
}

/** The start screen, or the first one that this session may open. */
function firstScreen(state: ShellState): string | undefined {
  const { project } = state
  const screens = [startScreen(project), ...(project?.screens.map(({ id }) => id) ?? [])]
  return screens.find((id) => id !== undefined && decide(state, id).ok)
}

/** The screen to draw in a slot. In place of one that this session does not have, the start screen is drawn. */
export function screenIn(state: ShellState, slot?: string): Screen | undefined {
  const { project, main, slots } = state
  const id = slotScreen(main, slots, slot)
  if (!project || (id === undefined && slotName(slot) !== MAIN_SLOT)) return undefined
  const find = (id: string | undefined) => project.screens.find((screen) => screen.id === id)
  return find(id) ?? find(firstScreen(state))
}

export function shellStep(state: ShellState, event: ShellEvent): Step {
  const [next, ...tasks] = takeEvent(state, event)
  const [passed, ...more] = passFile(leaveClosedScreens(next))
  return [passed, ...tasks, ...more]
}

/** Leaves the screens that only the previous user could open. */
function leaveClosedScreens(state: ShellState): ShellState {
  const { project, session, main, slots } = state
  if (!project || !session) return state
  const settle = (history: NavState) => {
    const screenId = navCurrent(history)
    return screenId === undefined || decide(state, screenId).ok ? history : navInit(firstScreen(state))
  }
  const settled = new Map([...slots].map(([name, history]) => [name, settle(history)]))
  const isSame = [...slots].every(([name, history]) => settled.get(name) === history)
  return { ...state, main: settle(main), slots: isSame ? slots : settled }
}

function takeEvent(state: ShellState, event: ShellEvent): Step {
  switch (event.type) {
    case 'session':
      return takeSession(state, event.session, event.isNew)
    case 'signedIn':
      return signIn(state, event.session)
    case 'signingOut':
      return [signOut(state)]
    case 'project':
      // The answer may come when the session has lost the right to see the project.
      return [takeProject(state, can(state, 'view') ? event.project : null)]
    case 'go':
      return go(state, event.screenId, event.target)
    case 'run':
      return run(state, event.action)
    case 'toggleConsole':
      return consoleOpen(state) ? [state, { do: 'signOut' }] : openConsole(state)
    case 'sheetClosed':
      return [state.overlay.kind === 'login' ? { ...state, overlay: NO_OVERLAY } : state]
    case 'deployed':
      return [{ ...state, overlay: NO_OVERLAY }]
    case 'file':
      return [{ ...state, waiting: { name: event.name, file: event.file } }]
  }
}

function takeSession(state: ShellState, session: SessionInfo, isNew = false): Step {
  const { overlay } = state
  const isOver =
    // The console closes: the next engineer opens it again.
    (overlay.kind === 'console' && !can({ session }, 'engineer')) ||
    // A fresh station has no accounts to sign in with.
    (overlay.kind === 'login' && session.fresh)
  const next: ShellState = { ...state, session, isLeaving: false, overlay: isOver ? NO_OVERLAY : overlay }
  if (!isNew && sightOf(session) === sightOf(state.session)) return [next]
  if (!can(next, 'view')) return [takeProject(next, null)]
  return [{ ...next, isProjectDue: next.isProjectDue || !can(state, 'view') }, { do: 'fetchProject' }]
}

/** A text of everything that decides which part of a project a session gets. */
function sightOf(session: SessionInfo | null): string {
  return JSON.stringify([
    session?.user,
    session?.areas,
    can({ session }, 'view'),
    can({ session }, 'engineer'),
  ])
}

function signIn(state: ShellState, session: SessionInfo): Step {
  const { overlay, project } = state
  const [taken, ...tasks] = takeSession(state, session)
  const next = pushFirst(
    { ...taken, overlay: overlay.kind === 'login' ? NO_OVERLAY : taken.overlay },
    project,
  )
  const then = overlay.kind === 'login' ? overlay.then : undefined
  if (!then && !can(next, 'view')) return [next, ...tasks, NOT_PERMITTED]
  if (!then) return [next, ...tasks]
  if (!can(next, 'engineer')) {
    const title = then === 'console' ? 'Station console needs an engineer' : 'Deploying needs an engineer'
    const desc = `${session.user} does not have the engineer permission.`
    return [next, ...tasks, { do: 'toast', kind: 'warn', title, desc }]
  }
  if (then === 'deploy') return [next, ...tasks, { do: 'markDeploySignIn' }]
  return [{ ...next, overlay: { kind: 'console' } }, ...tasks]
}

/** The screen that the project shows after a sign-in. */
function pushFirst(state: ShellState, project: Project | null): ShellState {
  const screenId = project?.settings.login?.afterLogin
  return screenId && state.project ? { ...state, main: navPush(state.main, screenId) } : state
}

function signOut(state: ShellState): ShellState {
  const { anonymousRole = 'none', login } = state.project?.settings ?? {}
  const screenId = login?.afterLogout
  const isLeaving = state.project !== null && can(state, 'view') && anonymousRole === 'none'
  const next = { ...state, isLeaving, overlay: NO_OVERLAY }
  return screenId ? { ...next, main: navInit(screenId), slots: new Map() } : next
}

function takeProject(state: ShellState, project: Project | null): ShellState {
  const start = startScreen(project)
  const has = (screenId: string | undefined) => project?.screens.some(({ id }) => id === screenId)
  const main = has(navCurrent(state.main)) ? state.main : navInit(start)
  const isSame = project?.id === state.project?.id && start === startScreen(state.project)
  const slots = isSame ? [...state.slots] : []
  const settled = slots.map(([name, history]) => {
    const screenId = navCurrent(history)
    return [name, screenId === undefined || has(screenId) ? history : navInit(start)] as const
  })
  return { ...state, project, isProjectDue: false, main, slots: new Map(settled) }
}

/** Hands a file to the deploy dialog, or asks for an engineer, but only once. */
function passFile(state: ShellState): Step {
  const { waiting, session, overlay } = state
  if (!waiting || !session) return [state]
  if (mayDeploy(state)) {
    return [
      { ...state, waiting: null },
      { do: 'deploy', waiting },
    ]
  }
  if (waiting.sheet) return [waiting.sheet === overlay ? state : { ...state, waiting: null }]
  // Somebody may be typing a password, and goes on with that. The host keeps its file meanwhile.
  const isAsking = overlay.kind === 'login' && !waiting.file
  const reason = `Sign in as an engineer to deploy ${waiting.name}.`
  const sheet = isAsking ? overlay : askToSignIn(state, reason, 'deploy').overlay
  return [{ ...state, overlay: sheet, waiting: { ...waiting, sheet } }]
}

function openConsole(state: ShellState): Step {
  const { session } = state
  if (session?.fresh) {
    const desc = 'Open the file from Zelmora Studio, or pair the station.'
    return [state, { do: 'toast', kind: 'info', title: 'This station has no project yet', desc }]
  }
  if (can(state, 'engineer')) return [{ ...state, overlay: { kind: 'console' } }]
  if (session?.user) {
    const desc = 'Sign in as a user with the engineer permission.'
    return [state, { do: 'toast', kind: 'warn', title: 'Station console needs an engineer', desc }]
  }
  return [askToSignIn(state, 'The station console needs an engineer login.', 'console')]
}

function askToSignIn(state: ShellState, reason?: string, then?: LoginOverlay['then']): ShellState {
  return { ...state, overlay: { kind: 'login', reason, then } }
}

function decide({ project, session }: ShellState, screenId: string) {
  const { permissions = [], user = null, areas } = session ?? {}
  return navDecide(project!, screenId, permissions, user !== null, areas)
}

function go(state: ShellState, screenId: string, target?: string): Step {
  if (!state.project) return [state]
  const decision = decide(state, screenId)
  if (decision.ok) {
    const { main, slots } = state
    if (slotName(target) === MAIN_SLOT) return [{ ...state, main: navPush(main, screenId) }]
    return [{ ...state, slots: pushSlot(slots, screenId, target) }]
  }
  switch (decision.reason) {
    case 'login':
      return [askToSignIn(state, 'Sign in to open this screen.')]
    case 'forbidden':
      return [state, NOT_PERMITTED]
    case 'unknown': {
      const desc = 'This screen is not part of your view (role or plant area).'
      return [state, { do: 'toast', kind: 'warn', title: 'Screen not available', desc }]
    }
    default:
      return [state]
  }
}

/** Goes back or forward. Stays where it is when the session may not see the screen there. */
function step(state: ShellState, direction: 'back' | 'forward', target?: string): ShellState {
  if (slotName(target) === MAIN_SLOT) {
    const main = direction === 'back' ? navBack(state.main) : navForward(state.main)
    const screenId = navCurrent(main)
    const isOpen = state.project && screenId !== undefined && decide(state, screenId).ok
    return isOpen ? { ...state, main } : state
  }
  const slots = stepSlot(state.slots, direction, target)
  const screenId = slotScreen(state.main, slots, target)
  const isOpen = !state.project || screenId === undefined || decide(state, screenId).ok
  return isOpen ? { ...state, slots } : state
}

/** Carries out an action that writes no tag. All other actions are carried out by the screens themselves. */
function run(state: ShellState, action: Action): Step {
  switch (action.type) {
    case 'navigate':
      return go(state, action.screenId, action.target)
    case 'back':
    case 'forward':
      return [step(state, action.type, action.target)]
    case 'home': {
      const start = startScreen(state.project)
      return start === undefined ? [state] : go(state, start, action.target)
    }
    case 'login':
      return [askToSignIn(state)]
    case 'switchUser':
      return [askToSignIn(state, 'Sign in as another user.')]
    case 'logout':
      return [state, { do: 'signOut' }]
    case 'changePassword':
      return [state, { do: 'tellPasswordsPlace' }]
    case 'openStationConsole':
      return openConsole(state)
    case 'setTheme': {
      const opposite = themeOf(state) === 'dark' ? 'light' : 'dark'
      const theme = action.theme === 'toggle' ? opposite : action.theme
      return [
        { ...state, theme },
        { do: 'store', key: THEME_KEY, value: theme },
      ]
    }
    case 'setLocale': {
      const next = () => nextLanguage(projectLanguages(state.project ?? undefined), localeOf(state))
      const locale = action.locale === 'toggle' ? next() : action.locale
      return [
        { ...state, locale },
        { do: 'store', key: LOCALE_KEY, value: locale },
      ]
    }
    default:
      return [state]
  }
}
