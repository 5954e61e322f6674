import type { SessionInfo } from '@zelmora/plugin-api'
import { Project, SCHEMA_VERSION, type Screen, screenLayoutId, type VarValues } from '@zelmora/project-schema'
import { type EngineClient, ScreenStage, type SystemApi, type SystemPageId, slotName } from '@zelmora/widgets'
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { host, runtimeSaveFile } from '../host.ts'
import { AlarmsPage } from '../pages/alarms-page.tsx'
import { AuditPage } from '../pages/audit-page.tsx'
import { RecipesPage } from '../pages/recipes-page.tsx'
import { ReportsPage } from '../pages/reports-page.tsx'
import { TrendsPage } from '../pages/trends-page.tsx'
import { UsersPage } from '../pages/users-page.tsx'
import type { ShellControl } from './shell-control.ts'
import { can, localeOf, type ShellState, screenIn, themeOf } from './shell-state.ts'

/** What the shell gives the project's screens: its system interface, and the stages that show them. */

interface ShownPlant {
  control: ShellControl
  state: ShellState
  /** The project with the window's theme and language. */
  project: Project | null
  /** The name and the variables of the station's site. */
  site?: string | undefined
  vars?: VarValues | undefined
}

/** Stands in for a project, so that users can sign in on a station without one. */
const NO_PROJECT = Project.parse({ schemaVersion: SCHEMA_VERSION, id: 'none', name: 'Zelmora Runtime' })

export function useSystemApi({ control, state, project, site, vars }: ShownPlant): SystemApi {
  return useMemo(() => {
    const signIn = (method: 'auth.login' | 'auth.loginWithPin') => {
      return (username: string, secret: string, gone?: AbortSignal) =>
        control.signIn((client) => request(client, method, username, secret), username, gone)
    }
    const always: SystemApi = {
      project: project ?? NO_PROJECT,
      session: state.session,
      can: (permission) => can(state, permission),
      theme: themeOf(state),
      locale: localeOf(state),
      current: (slot) => screenIn(state, slot)?.id,
      run: (action) => control.step({ type: 'run', action }),
      login: signIn('auth.login'),
      loginPin: signIn('auth.loginWithPin'),
    }
    if (!project) return always
    return {
      ...always,
      site,
      saveFile: (name, content) => runtimeSaveFile(host().saveFile)(name, content),
      renderSlot: (slot) => {
        const screen = screenIn(state, slot)
        const isHosted = slotName(slot) === 'main' || screen?.kind === 'screen'
        return screen && isHosted && <SlotStage {...{ control, state, project, vars, screen }} />
      },
      renderPage: (page) => PAGES[page]?.() ?? <UsersPage />,
    }
  }, [control, state, project, site, vars])
}

function request(
  client: EngineClient,
  method: 'auth.login' | 'auth.loginWithPin',
  username: string,
  secret: string,
): Promise<SessionInfo> {
  return method === 'auth.login'
    ? client.call(method, { username, password: secret })
    : client.call(method, { username, pin: secret })
}

const PAGES: Record<SystemPageId, () => ReactNode> = {
  alarms: () => <AlarmsPage />,
  trends: () => <TrendsPage />,
  recipes: () => <RecipesPage />,
  reports: () => <ReportsPage />,
  audit: () => <AuditPage />,
  users: () => <UsersPage />,
}

/** The ids of the screens around the present one. */
const Around = createContext<readonly string[]>([])

type StageProps = ShownPlant & { project: Project; screen: Screen }

/** The current screen, in its layout when it has one. */
export function MainStage(props: Omit<StageProps, 'screen'>) {
  const { project, state } = props
  const current = screenIn(state)
  if (!current) return <h1 className="zm-no-screens">This project has no screens</h1>
  const layoutId = screenLayoutId(project, current)
  const screen = project.screens.find(({ id }) => id === layoutId) ?? current
  return <Stage {...props} screen={screen} />
}

/** The stage in a slot. It stays empty for a screen that lies around the slot, which would be drawn without end. */
function SlotStage(props: StageProps) {
  return useContext(Around).includes(props.screen.id) ? null : <Stage {...props} />
}

function Stage({ control, project, screen, vars }: StageProps) {
  const around = useContext(Around)
  const within = useMemo(() => [...around, screen.id], [around, screen.id])
  return (
    <Around value={within}>
      <ScreenStage
        key={screen.id}
        project={project}
        screen={screen}
        vars={vars}
        onNavigate={(screenId) => control.step({ type: 'go', screenId })}
        onSystemAction={(action) => control.step({ type: 'run', action })}
      />
    </Around>
  )
}
