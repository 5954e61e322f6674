/*
 * Draws the current screen of the project in a stage that can navigate and save files. The client
 * delivers the project once after mounting, and until then nothing is drawn. Saved files go to
 * window.saved instead of a disk, where a script on the page can read them in order.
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
    /** The files that the page has saved. */
    saved: { name: string; content: string }[]
  }
}

const client = connectPage()
window.saved = []
/**
 * Resolves to a made-up path, so saving 'a.csv' yields '/exports/a.csv' although no such file is
 * written.
 */
const saveFile = async (name: string, content: string) => {
  window.saved.push({ name, content })
  return `/exports/${name}`
}

/** A stage in a shell that can save files. */
function App() {
  const [session] = useSession()
  const [project, setProject] = useState<Project | null>(null)
  const [screenId, setScreenId] = useState<string>()
  // void makes the effect return undefined; React would take a returned promise for a cleanup
  // function.
  useEffect(() => void client.call('project.get').then(setProject), [])
  // Until the first navigation screenId is undefined and the start screen is used.
  const screen = project?.screens.find(({ id }) => id === (screenId ?? project.settings.startScreen))
  if (!project || !screen) return null
  return (
    <ScreenStage
      project={project}
      screen={screen}
      session={session}
      onNavigate={setScreenId}
      saveFile={saveFile}
    />
  )
}

document.body.style.height = '100vh'
document.getElementById('root')!.style.height = '100%'
createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <TooltipProvider>
      <App />
      <Toaster />
    </TooltipProvider>
  </EngineContext>,
)
