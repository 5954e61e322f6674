/*
 * Draws screens of the engine's project live, without a stage around them. The project is loaded
 * once at the start and again at every "project" event, and nothing is drawn before it has come.
 * The start screen shows until the test names others through `window.showScreens` or a screen
 * navigates.
 */
import type { Project } from '@zelmora/project-schema'
import { Toaster } from '@zelmora/ui'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import '@zelmora/ui/styles.css'
import { EngineContext, useSession } from '../../src/engine/engine-hooks.ts'
import { ScreenView } from '../../src/screen/screen-view.tsx'
import { connectPage } from '../../test-support/page-client.ts'

declare global {
  interface Window {
    /** Shows these screens one beside the other. */
    showScreens(...ids: string[]): void
  }
}

const client = connectPage()

function Screens() {
  useSession()
  const [project, setProject] = useState<Project | null>(null)
  const [ids, setIds] = useState<string[]>()
  useEffect(() => {
    // Exists only once the page has mounted, so a test has to wait for a screen before it calls
    // this. A call without ids leaves an empty list, which shows nothing and not the start screen.
    window.showScreens = (...next) => setIds(next)
    const load = () => client.call('project.get').then(setProject)
    void load()
    return client.on('project', load)
  }, [])
  if (!project) return null
  return (
    <main style={{ display: 'flex' }}>
      {(ids ?? [project.settings.startScreen]).map((id, index) => {
        // An id that no screen has draws nothing, and the other screens are still shown.
        const screen = project.screens.find((screen) => screen.id === id)
        return (
          screen && (
            <ScreenView
              // biome-ignore lint/suspicious/noArrayIndexKey: a screen may be shown twice
              key={index}
              project={project}
              screen={screen}
              mode="live"
              onNavigate={(next) => setIds([next])}
            />
          )
        )
      })}
    </main>
  )
}

createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <Screens />
    <Toaster />
  </EngineContext>,
)
