/*
 * Shows one screen of the project on a stage that fills the window, and can swap its engine client
 * while it runs. `Window` owns the client and hands it down through the context; `App` loads the
 * project from it, and again at each "project" event.
 */
import '@zelmora/ui/styles.css'
import type { Project } from '@zelmora/project-schema'
import { Toaster, TooltipProvider } from '@zelmora/ui'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { EngineContext, useEngine, useSession } from '../../src/engine/engine-hooks.ts'
import { withLegacyFrame } from '../../src/stage/classic-frame.ts'
import { ScreenStage } from '../../src/stage/screen-stage.tsx'
import { connectPage } from '../../test-support/page-client.ts'

declare global {
  interface Window {
    /** Replaces the client by a new one, as after a restart of the engine. */
    reconnect(): void
  }
}

/** A stage without an operator shell. "?screen=" names another screen than the start screen. */
function App() {
  const client = useEngine()!
  const [session] = useSession()
  const [project, setProject] = useState<Project | null>(null)
  const [screenId, setScreenId] = useState(new URLSearchParams(location.search).get('screen'))
  useEffect(() => {
    const load = async () => {
      // A failed load keeps the project that is already shown.
      const project = await client.call('project.get').catch(() => null)
      if (!project) return
      setProject(withLegacyFrame(project))
      client.resubscribe()
    }
    void load()
    // With a new client, the effect runs again: the listener on the old one goes, and the old
    // project stays in view until the new one has come.
    return client.on('project', load)
  }, [client])
  const screen = project?.screens.find(({ id }) => id === (screenId ?? project.settings.startScreen))
  if (!project || !screen) return null
  return <ScreenStage project={project} screen={screen} session={session} onNavigate={setScreenId} />
}

function Window() {
  const [client, setClient] = useState(connectPage)
  // Assigned at every render, so that it closes the client in use now and not the first one.
  window.reconnect = () => {
    client.close()
    setClient(connectPage())
  }
  return (
    <EngineContext value={client}>
      <TooltipProvider>
        <App />
        <Toaster />
      </TooltipProvider>
    </EngineContext>
  )
}

document.body.style.height = '100vh'
// A height in percent needs a parent with a height, which the body has just got.
document.getElementById('root')!.style.height = '100%'
createRoot(document.getElementById('root')!).render(<Window />)
