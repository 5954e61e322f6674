/*
 * Shows one system page at a time in a plain browser, with a real engine client and only the
 * contexts that such a page needs. The query names the engine's address and the part after "#"
 * picks the page, so a test can switch pages without loading again. The host is a PlayedHost,
 * which the test reaches through window.played.
 */
import '@zelmora/ui/styles.css'
import type { Project } from '@zelmora/project-schema'
import { Toaster, TooltipProvider } from '@zelmora/ui'
import {
  EngineClient,
  EngineContext,
  type SystemApi,
  SystemContext,
  useSession,
  webSocketTransport,
} from '@zelmora/widgets'
import { type ReactNode, useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { Rt, type RtCtx } from '../../src/renderer/src/page-context.ts'
import { AlarmsPage } from '../../src/renderer/src/pages/alarms-page.tsx'
import { AuditPage } from '../../src/renderer/src/pages/audit-page.tsx'
import { RecipesPage } from '../../src/renderer/src/pages/recipes-page.tsx'
import { ReportsPage } from '../../src/renderer/src/pages/reports-page.tsx'
import { TrendsPage } from '../../src/renderer/src/pages/trends-page.tsx'
import { UsersPage } from '../../src/renderer/src/pages/users-page.tsx'
import { PlayedHost } from '../../test-support/played-host.ts'

/** The page that the address names after "#", on a played host and without the shell around it. */

const played = new PlayedHost('')
/**
 * Actions that a page asks to run end up here instead of being carried out, and tests read them
 * from window.ran.
 */
const ran: unknown[] = []
Object.assign(window, { played, zm: played.api(), ran })

/**
 * The keys include the "#", as location.hash does. An address that is not listed shows an empty
 * page.
 */
const PAGES: Record<string, ReactNode> = {
  '#alarms': <AlarmsPage />,
  '#recipes': <RecipesPage />,
  '#trends': <TrendsPage />,
  '#reports': <ReportsPage />,
  '#users': <UsersPage />,
  '#audit': <AuditPage />,
}

/**
 * Talks to the engine directly over the WebSocket and does not use the played host's message port.
 */
const client = new EngineClient(webSocketTransport(new URLSearchParams(location.search).get('engine')!))

function Window() {
  const [session, setSession] = useSession()
  const [project, setProject] = useState<Project | null>(null)
  const [page, setPage] = useState(location.hash)
  // Runs once. The listener is not removed, as this component stays for as long as the document
  // does.
  useEffect(() => {
    client.call('project.get').then(setProject)
    addEventListener('hashchange', () => setPage(location.hash))
  }, [])
  // Without a session nothing is permitted.
  const can: RtCtx['can'] = (permission) => session?.permissions.includes(permission) ?? false
  // The pages get both values as given, so nothing is drawn until the project has arrived and a
  // session exists.
  if (!project || !session) return null
  const rt = { project, session, setSession, site: null, can }
  const run = (action: unknown) => ran.push(action)
  // The system context is cast because it holds just these four members. The box is a named size
  // container, so that styles which query "page" measure it and not the window.
  return (
    <Rt value={rt}>
      <SystemContext value={{ project, session, can, run } as unknown as SystemApi}>
        <div style={{ container: 'page / inline-size', height: '100vh' }}>{PAGES[page]}</div>
      </SystemContext>
    </Rt>
  )
}

createRoot(document.getElementById('root')!).render(
  <EngineContext value={client}>
    <TooltipProvider>
      <Window />
      <Toaster />
    </TooltipProvider>
  </EngineContext>,
)
