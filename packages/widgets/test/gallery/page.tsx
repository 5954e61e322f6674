/*
 * Shows one gallery screen at a time in a chosen theme, on a page that is driven from outside. The
 * mount effect installs window.showFamily and asks the client for the project. Gallery draws
 * nothing until both a choice and the project are there, in either order, and a screen's id equals
 * the chosen name.
 */
import '@zelmora/ui/styles.css'
import type { Project } from '@zelmora/project-schema'
import { Toaster, TooltipProvider } from '@zelmora/ui'
import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { EngineContext, useSession } from '../../src/engine/engine-hooks.ts'
import { ScreenStage } from '../../src/stage/screen-stage.tsx'
import { connectPage } from '../../test-support/page-client.ts'

declare global {
  interface Window {
    showFamily(name: string, theme: 'dark' | 'light'): void
  }
}

const client = connectPage()

function Gallery() {
  const [session] = useSession()
  const [project, setProject] = useState<Project | null>(null)
  const [shown, setShown] = useState<{ name: string; theme: 'dark' | 'light' }>()
  useEffect(() => {
    window.showFamily = (name, theme) => setShown({ name, theme })
    void client.call('project.get').then(setProject)
  }, [])
  const screen = project?.screens.find(({ id }) => id === shown?.name)
  if (!project || !screen || !shown) return null
  const themed = { ...project, settings: { ...project.settings, theme: shown.theme } }
  // With the theme as its key, React mounts the stage anew when the theme changes; a change of
  // screen alone keeps it mounted.
  return <ScreenStage key={shown.theme} project={themed} screen={screen} session={session} />
}

document.body.style.height = '100vh'
document.getElementById('root')!.style.height = '100%'
createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <TooltipProvider>
      <Gallery />
      <Toaster />
    </TooltipProvider>
  </EngineContext>,
)
