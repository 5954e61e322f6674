/*
 * Puts the start screen into a small shell with a button, two dialogs and the on-screen keyboard.
 * The shell gives its widgets a `SystemApi` made anew at each render from the project and the
 * session, so an action of a screen ends in `run`, and the login form reaches the engine through
 * `login` and `loginPin`. Nothing shows until the project has come and its start screen is found.
 */
import '@zelmora/ui/styles.css'
import type { Project } from '@zelmora/project-schema'
import { Button, Dialog, Input, Toaster, TooltipProvider } from '@zelmora/ui'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { EngineContext, useSession } from '../../src/engine/engine-hooks.ts'
import {
  LoginFormView,
  OnScreenKeyboard,
  ScreenStage,
  type SystemApi,
  SystemContext,
} from '../../src/index.ts'
import { connectPage } from '../../test-support/page-client.ts'

const client = connectPage()

/** A small operator shell around the start screen. The document's title tells the last action that it was asked for. */
function Shell() {
  const [session, setSession] = useSession()
  const [project, setProject] = useState<Project | null>(null)
  // One state for both dialogs, so that they can never be open together.
  const [opened, setOpened] = useState<'note' | 'sign-in'>()
  useEffect(() => {
    void client.call('project.get').then(setProject)
  }, [])
  const screen = project?.screens.find(({ id }) => id === project.settings.startScreen)
  if (!project || !screen) return null
  const system: SystemApi = {
    project,
    session,
    // Without a session, nothing is permitted.
    can: (permission) => session?.permissions.includes(permission) ?? false,
    theme: 'dark',
    locale: 'en',
    current: () => screen.id,
    // The title changes for every action, also for those that the shell does not carry out. Only
    // "login" and "logout" have an effect here.
    run(action) {
      document.title = action.type
      if (action.type === 'logout') void client.call('auth.logout').then(setSession)
      if (action.type === 'login') setOpened('sign-in')
    },
    // When the engine refuses, the await throws before `setSession`, so the old session stays and
    // the caller gets the error.
    login: async (username, password) => setSession(await client.call('auth.login', { username, password })),
    loginPin: async (username, pin) => setSession(await client.call('auth.loginWithPin', { username, pin })),
  }
  return (
    <SystemContext value={system}>
      <div style={{ height: 'calc(100vh - 40px)' }}>
        <ScreenStage project={project} screen={screen} />
      </div>
      <Button onClick={() => setOpened('note')}>Add a note</Button>
      <Dialog open={opened === 'note'} onOpenChange={() => setOpened(undefined)} title="Note">
        <Input aria-label="Reason" />
      </Dialog>
      <Dialog open={opened === 'sign-in'} onOpenChange={() => setOpened(undefined)} title="Panel">
        <LoginFormView onDone={() => setOpened(undefined)} onCancel={() => setOpened(undefined)} />
      </Dialog>
      <OnScreenKeyboard project={project} />
    </SystemContext>
  )
}

createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <TooltipProvider>
      <Shell />
      <Toaster />
    </TooltipProvider>
  </EngineContext>,
)
