/*
 * Works out what an action means for a stage's preferences or history and changes nothing itself:
 * the results are plain values for the caller to store. An action goes to `prefStep` first, and to
 * `liveNavStep` if that gives `undefined`; a second `undefined` leaves the action to the stage's
 * owner. A result that equals the old state still means that the action has been dealt with.
 */
import type { SessionInfo } from '@zelmora/plugin-api'
import { type Action, nextLanguage, type Project, projectLanguages } from '@zelmora/project-schema'
import { type NavState, navBack, navCurrent, navForward } from '../navigation/history.ts'
import { navDecide } from '../navigation/screen-access.ts'

/** Navigation, theme and language of a stage that no operator shell surrounds. */

export interface StagePrefs {
  theme: 'dark' | 'light'
  locale: string
}

export function previewPrefs(project: Project): StagePrefs {
  const { theme, locale } = project.settings
  return { theme: theme ?? 'dark', locale: locale ?? projectLanguages(project)[0] ?? 'en' }
}

/** The theme and language after an action; `undefined` for an action that changes neither. */
export function prefStep(project: Project, prefs: StagePrefs, action: Action): StagePrefs | undefined {
  if (action.type === 'setTheme') {
    const other = prefs.theme === 'dark' ? 'light' : 'dark'
    return { ...prefs, theme: action.theme === 'toggle' ? other : action.theme }
  }
  if (action.type !== 'setLocale') return undefined
  const languages = projectLanguages(project)
  const locale = action.locale === 'toggle' ? nextLanguage(languages, prefs.locale) : action.locale
  // An unlisted language gives back the same `prefs`, not `undefined`, so that the action ends
  // here instead of being passed on.
  return languages.includes(locale) ? { ...prefs, locale } : prefs
}

interface NavStep {
  nav: NavState
  /** The screen to show now. */
  show?: string
}

/** The history after an action; `undefined` for an action that does not navigate. */
export function liveNavStep(
  project: Project,
  nav: NavState,
  action: Action,
  session: SessionInfo | null,
): NavStep | undefined {
  // Leaves `nav` alone even for a permitted screen: the history grows once the stage receives the
  // new screen id.
  const show = (screenId: string | undefined): NavStep =>
    screenId && previewCanShow(project, screenId, session) ? { nav, show: screenId } : { nav }
  switch (action.type) {
    case 'navigate':
      return show(action.screenId)
    case 'home':
      return show(project.settings.startScreen)
    case 'back':
    case 'forward': {
      const stepped = action.type === 'back' ? navBack(nav) : navForward(nav)
      const screenId = navCurrent(stepped)
      // At either end of the history the current screen stays the same, so there is nothing to
      // show.
      return screenId && screenId !== navCurrent(nav) ? { nav: stepped, show: screenId } : { nav }
    }
    default:
      return undefined
  }
}

export function previewCanShow(project: Project, screenId: string, session: SessionInfo | null): boolean {
  const screen = project.screens.find(({ id }) => id === screenId)
  if (!screen || screen.kind === 'layout') return false
  // Popups pass whatever permission they ask for, and without a session so does every screen but a
  // layout.
  if (screen.kind === 'popup' || !session) return true
  return navDecide(project, screenId, session.permissions, session.user !== null, session.areas).ok
}
