/*
 * Runs a small operator shell around the project's screens. Shell keeps the loaded project, the
 * current screen id and the theme and locale, and hands them down through SystemContext. Actions
 * come back through run, change that state and so redraw both the outer stage and the screen in
 * its slot.
 */
import '@zelmora/ui/styles.css'
import type { Action, Project } from '@zelmora/project-schema'
import { Toaster, TooltipProvider } from '@zelmora/ui'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { EngineContext, useSession } from '../../src/engine/engine-hooks.ts'
import {
  OnScreenKeyboard,
  ScreenStage,
  type SystemApi,
  SystemContext,
  withLegacyFrame,
} from '../../src/index.ts'
import { connectPage } from '../../test-support/page-client.ts'

const client = connectPage()

/** An operator shell with the project's layout screen, or the classic frame, around the current screen. */
function Shell() {
  const [session] = useSession()
  const [loaded, setLoaded] = useState<Project | null>(null)
  const [screenId, setScreenId] = useState<string>()
  const [prefs, setPrefs] = useState<Pick<SystemApi, 'theme' | 'locale'>>({ theme: 'dark', locale: 'en' })
  useEffect(() => {
    // The check passes a null project through untouched, and Shell then goes on drawing nothing.
    void client.call('project.get').then((project) => setLoaded(project && withLegacyFrame(project)))
  }, [])
  if (!loaded) return null
  // The preferences are spread last, so they win over the project's own theme and locale from the
  // first draw on.
  const project = { ...loaded, settings: { ...loaded.settings, ...prefs } }
  const screenOf = (id: string | undefined) => project.screens.find((screen) => screen.id === id)
  const current = screenId ?? project.settings.startScreen
  // Handles three kinds of action and ignores the rest. 'toggle' is resolved against the theme now
  // in use: dark gives light, and light gives dark.
  const run = (action: Action) => {
    if (action.type === 'navigate') setScreenId(action.screenId)
    if (action.type === 'setLocale') setPrefs({ ...prefs, locale: action.locale })
    if (action.type === 'setTheme') {
      const other = prefs.theme === 'dark' ? 'light' : 'dark'
      setPrefs({ ...prefs, theme: action.theme === 'toggle' ? other : action.theme })
    }
  }
  // An id that matches no screen yields undefined, which React draws as nothing.
  const stage = (id: string | undefined) => {
    const screen = screenOf(id)
    return (
      screen && (
        <ScreenStage project={project} screen={screen} onNavigate={setScreenId} onSystemAction={run} />
      )
    )
  }
  const system: SystemApi = {
    project,
    session,
    // Without a session each permission is refused.
    can: (permission) => session?.permissions.includes(permission) ?? false,
    ...prefs,
    current: () => current,
    run,
    // The layout screen is the outer stage, and this fills its slot with the current screen.
    // Without a layoutId the current screen is itself the outer stage.
    renderSlot: () => stage(current),
    login: () => Promise.reject(new Error('This page has no sign-in')),
  }
  return (
    <SystemContext value={system}>
      {stage(project.settings.display?.layoutId ?? current)}
      <OnScreenKeyboard project={project} />
    </SystemContext>
  )
}

document.body.style.height = '100vh'
document.getElementById('root')!.style.height = '100%'
createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <TooltipProvider>
      <Shell />
      <Toaster />
    </TooltipProvider>
  </EngineContext>,
)
