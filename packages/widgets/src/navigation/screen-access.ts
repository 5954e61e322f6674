import { coversArea, type Permission, type Project, type Screen } from '@zelmora/project-schema'

type NavDecision =
  | { ok: true; screen: Screen }
  | {
      ok: false
      /** "login": the screen may be seen after a sign-in. */
      reason: 'unknown' | 'popup' | 'layout' | 'forbidden' | 'login'
    }

/** Whether a session may see a screen. */
export function navDecide(
  project: Pick<Project, 'screens'>,
  screenId: string,
  permissions: readonly Permission[],
  signedIn: boolean,
  /** Absent for every area. */
  areas?: readonly string[],
): NavDecision {
  const screen = project.screens.find(({ id }) => id === screenId)
  if (!screen) return { ok: false, reason: 'unknown' }
  if (screen.kind === 'popup' || screen.kind === 'layout') return { ok: false, reason: screen.kind }
  const isInArea = !areas || permissions.includes('engineer') || coversArea(new Set(areas), screen.area)
  if (permissions.includes(screen.permission ?? 'view') && isInArea) {
    return { ok: true, screen }
  }
  return { ok: false, reason: signedIn ? 'forbidden' : 'login' }
}

type NavButtonTarget =
  { clickable: true; screenId: string } | { clickable: false; reason: 'empty' | 'layout' }

/** Where a navigation button leads. A button to a screen that does not exist can be pressed, and then tells so. */
export function navButtonTarget(
  screens: readonly Pick<Screen, 'id' | 'kind'>[],
  target: unknown,
): NavButtonTarget {
  const screenId = typeof target === 'string' ? target.trim() : ''
  if (screenId === '') return { clickable: false, reason: 'empty' }
  const isLayout = screens.some(({ id, kind }) => id === screenId && kind === 'layout')
  return isLayout ? { clickable: false, reason: 'layout' } : { clickable: true, screenId }
}

/** Does nothing: the project editor calls it, while navigation buttons use `navButtonTarget` by themselves. */
export function installNavButton(): void {}
