/*
 * Connects a stage's actions to whatever can carry them out. Inside an operator shell they go
 * straight to the callbacks in the props. Without one, `OwnSystem` keeps theme, language and
 * history itself and offers them to the widgets through `SystemContext`. The choice of screen
 * stays with the owner: a step calls `onNavigate`, the owner passes a new `screenId`, and an
 * effect then pushes it to the history.
 */
import type { SessionInfo } from '@zelmora/plugin-api'
import { type Action, type Project, projectInLanguage } from '@zelmora/project-schema'
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { navCurrent, navInit, navPush, slotName } from '../navigation/history.ts'
import { type SystemApi, SystemContext, useSystem } from '../system-api.ts'
import { OnScreenKeyboard } from '../widgets/keyboard.tsx'
import { liveNavStep, prefStep, previewCanShow, previewPrefs, type StagePrefs } from './stage-navigation.ts'

export interface StageHandlers {
  navigate(screenId: string): void
  run(action: Action): void
}

interface LiveSystemProps {
  project: Project
  screenId: string
  onNavigate?: ((screenId: string) => void) | undefined
  onSystemAction?: ((action: Action) => void) | undefined
  session?: SessionInfo | null | undefined
  renderPage?: SystemApi['renderPage']
  saveFile?: SystemApi['saveFile']
  /** Draws the stage. The project is the one to be drawn, with the present theme and language. */
  children(project: Project, handlers: StageHandlers): ReactNode
}

/**
 * Gives the screens a system interface: that of the operator shell where there is one, or else one of the stage's own.
 */
export function LiveSystem(props: LiveSystemProps) {
  const { project, onNavigate, onSystemAction, children } = props
  const host = useSystem()
  // A component of its own, so that its hooks are not called conditionally within this one.
  if (!host) return <OwnSystem {...props} />
  return children(project, {
    navigate: (screenId) => onNavigate?.(screenId),
    run: (action) => onSystemAction?.(action),
  })
}

function OwnSystem(props: LiveSystemProps) {
  const {
    project,
    screenId,
    onNavigate,
    onSystemAction,
    session = null,
    renderPage,
    saveFile,
    children,
  } = props
  const [prefs, setPrefs] = useStagePrefs(project)
  const [nav, setNav] = useState(() => navInit(screenId))
  useEffect(() => setNav((nav) => navPush(nav, screenId)), [screenId])
  // Keeps its identity until the project or the preferences change, since the stage computes its
  // layout anew for each new project object.
  const shown = useMemo(() => {
    const translated = projectInLanguage(project, prefs.locale)
    return { ...translated, settings: { ...translated.settings, theme: prefs.theme } }
  }, [project, prefs])

  const run = (action: Action) => {
    const preferred = prefStep(project, prefs, action)
    if (preferred) {
      setPrefs(preferred)
      return
    }
    const step = liveNavStep(project, nav, action, session)
    if (!step) {
      onSystemAction?.(action)
      return
    }
    setNav(step.nav)
    if (step.show) onNavigate?.(step.show)
  }
  const navigate = (target: string) => {
    if (previewCanShow(project, target, session)) onNavigate?.(target)
  }

  const api: SystemApi = {
    project: shown,
    session,
    // Without a session no permission is withheld, as in `previewCanShow`.
    can: (permission) => !session || session.permissions.includes(permission),
    ...prefs,
    // The prop comes first, since the history catches up only after drawing.
    current: (slot) => (slotName(slot) === 'main' ? screenId || navCurrent(nav) : undefined),
    run,
    renderPage,
    saveFile,
    login: () => Promise.reject(new Error('Sign-in is not available in the preview')),
  }
  return (
    <SystemContext value={api}>
      {children(shown, { navigate, run })}
      <OnScreenKeyboard project={shown} />
    </SystemContext>
  )
}

/** The operator's choice of theme and language. It holds until the project itself changes them. */
function useStagePrefs(project: Project): [StagePrefs, (prefs: StagePrefs) => void] {
  const { theme, locale } = project.settings
  const [prefs, setPrefs] = useState(() => previewPrefs(project))
  const [followed, setFollowed] = useState({ theme, locale })
  // Set while drawing, so that React starts over before the children see the old values. Storing
  // the new settings in `followed` makes the next pass skip this block.
  if (followed.theme !== theme || followed.locale !== locale) {
    setFollowed({ theme, locale })
    // Only the setting that has changed replaces the operator's choice. With "dark" chosen over
    // the project's "light", a change of the project's locale from "it" to "de" gives "dark" and
    // "de". A setting that is removed leaves the present value.
    setPrefs({
      theme: followed.theme !== theme && theme ? theme : prefs.theme,
      locale: followed.locale !== locale && locale ? locale : prefs.locale,
    })
  }
  return [prefs, setPrefs]
}
