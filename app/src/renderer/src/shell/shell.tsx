/*
 * Draws the whole window from one shell state, which a control object holds and the components
 * read as an external store. Keys, dropped files, deploy results and buttons become events for
 * that control, and the state that follows decides by `viewOf` which single view fills the window.
 * The sign-in sheet or the station console may lie over that view, which is inert meanwhile. On
 * the way to the screens, the project gets its variables first, then its language and theme.
 */
import {
  type Project,
  projectInLanguage,
  projectVarDefaults,
  textsWithVars,
  type VarValues,
} from '@zelmora/project-schema'
import { Button, EmptyState, useTheme } from '@zelmora/ui'
import { type EngineClient, OnScreenKeyboard, SystemContext, whileSomeoneActs } from '@zelmora/widgets'
import Package from 'lucide-react/icons/package'
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { Boot } from '../boot.tsx'
import { DeployCtx, useDeployFlow } from '../deploy/deploy-dialog.tsx'
import { FirstRun } from '../deploy/first-run.tsx'
import { useAppInfo, useStationPolicy } from '../host.ts'
import { engNotice, toastCornerOf } from '../notices.ts'
import { Rt, type RtCtx } from '../page-context.ts'
import { consoleShortcut } from '../station-texts.ts'
import { ShellControl } from './shell-control.ts'
import { openersInForce, useConsoleOpeners, useFileIntake } from './shell-openers.ts'
import { can, localeOf, mayDeploy, type ShellState, themeOf, viewOf } from './shell-state.ts'
import { MainStage, useSystemApi } from './shell-system.tsx'
import { LoginSheet, SystemLogin } from './sign-in.tsx'
import { StationConsole } from './station-console.tsx'
import './shell.css'

/** Everything that the window shows once it has an engine. It stays when the connection changes to another engine. */
export function Shell({ client }: { client: EngineClient }) {
  // Made once in the state initializer, so that session, project and navigation outlive a change
  // of `client`.
  const [control] = useState(() => new ShellControl())
  const state = useSyncExternalStore(control.subscribe, () => control.state)
  const site = useSyncExternalStore(control.subscribe, () => control.site)
  // Runs again only for another client. What `connect` returns is the cleanup that React calls
  // before it connects the next one.
  useEffect(() => control.connect(client), [control, client])
  useEffect(() => whileSomeoneActs(() => client.tellActivity()), [client])
  const info = useAppInfo()
  const policy = useStationPolicy()

  const openers = openersInForce(policy, state.project)
  const shortcut = consoleShortcut(openers, info?.platform ?? '')
  useConsoleOpeners(openers, state, control.step)
  useFileIntake(control.step)
  useUpdateNotice(control)
  useBodyMarks(state)

  const deploy = useDeployFlow({
    client,
    allowed: mayDeploy(state),
    hostname: info?.hostname,
    onDeployed: control.deployed,
    onCancelled: control.deployCancelled,
    // The file returns as an event with its content. `shellStep` then hands it to the deploy
    // dialog or opens a sign-in sheet for it, even in place of a sheet that is already open.
    onWaited: (file) => control.step({ type: 'file', name: file.name, file }),
  })
  // Without a dependency list this runs after every commit, so the control, which lives longer
  // than a render, has the latest deploy interface and shortcut.
  useEffect(() => {
    control.deployApi = deploy.api
    control.shortcut = shortcut
  })

  const { session, overlay } = state
  // The values that the station tells lack the variables of the window's own frame.
  const vars = useMemo(
    () => state.project && { ...projectVarDefaults(state.project), ...site?.effective },
    [state.project, site],
  )
  const project = useShownProject(state, vars)
  const plant = { control, state, project, site: site?.site, vars: vars ?? undefined }
  const system = useSystemApi(plant)
  const rt = useMemo<RtCtx>(
    () => ({
      project,
      session,
      // A null session is ignored. Without `isNew`, the project is fetched again only when the
      // user, areas, or view or engineer permission differ.
      setSession: (session) => session && control.step({ type: 'session', session }),
      site,
      can: (permission) => can({ session }, permission),
    }),
    [control, project, session, site],
  )

  // Hooks belong above this line: the return for "boot" would otherwise change their number
  // between renders, which React does not allow.
  const view = viewOf(state)
  if (view === 'boot') return <Boot />
  const kiosk = policy?.effective.kiosk
  const ends = { siteName: site?.site, onClose: control.signOut }
  // During leaving, the session still holds its permissions until the engine answers, so
  // `isLeaving` has to be tested as well.
  const mayOpenConsole = project !== null && can(state, 'engineer') && !state.isLeaving
  // When the view itself is the console, it already fills the window, and a second one must not be
  // laid over it.
  const isConsoleOver = overlay.kind === 'console' && view !== 'console' && mayOpenConsole
  const openConsole = () => system.run({ type: 'openStationConsole' })
  return (
    <Rt value={rt}>
      <SystemContext value={system}>
        <DeployCtx value={deploy.api}>
          <div className="zm-shell" inert={overlay.kind === 'login' || isConsoleOver}>
            {view === 'first-run' && (
              <FirstRun kiosk={kiosk?.enabled ?? info?.kiosk ?? false} hostname={info?.hostname} />
            )}
            {view === 'login' && (
              <SystemLogin
                user={state.isLeaving ? undefined : session?.displayName || session?.user || undefined}
                openConsole={mayOpenConsole ? openConsole : undefined}
              />
            )}
            {view === 'console' && <StationConsole fullScreen {...ends} />}
            {view === 'empty' && <EmptyStation shortcut={shortcut} openConsole={openConsole} />}
            {view === 'hmi' && project && <MainStage {...plant} project={project} />}
          </div>
          {kiosk?.enabled && kiosk.allowExitWithoutEngineer && (
            <div
              className="zm-kiosk-badge"
              title="settings.runtime.kiosk.allowExitWithoutEngineer: commissioning only"
            >
              Kiosk exit unlocked · commissioning
            </div>
          )}
          {overlay.kind === 'login' && (
            <LoginSheet reason={overlay.reason} onClose={() => control.step({ type: 'sheetClosed' })} />
          )}
          {isConsoleOver && <StationConsole {...ends} />}
          {deploy.element}
          <OnScreenKeyboard project={project} />
        </DeployCtx>
      </SystemContext>
    </Rt>
  )
}

/** The project as the window draws it: with the station's own values, theme and language. */
function useShownProject(state: ShellState, vars: VarValues | null): Project | null {
  // Kept apart from the translation below, so that a change of theme or language does not fill in
  // the variables again.
  const project = useMemo(
    () => state.project && vars && textsWithVars(state.project, vars),
    [state.project, vars],
  )
  const theme = themeOf(state)
  const locale = localeOf(state)
  // The theme is written into a copy of the settings: with "light" chosen on the panel and "dark"
  // in the project, the screens get "light".
  return useMemo(() => {
    if (!project) return null
    const translated = projectInLanguage(project, locale)
    return { ...translated, settings: { ...translated.settings, theme } }
  }, [project, theme, locale])
}

/** Sets the look of everything outside the screens, and the place of the toasts. */
function useBodyMarks(state: ShellState): void {
  const { setPref } = useTheme('dark')
  // Until there is a project, the window keeps the look that it had.
  const theme = state.theme ?? state.project?.settings.theme
  useEffect(() => {
    if (theme) setPref(theme)
  }, [theme, setPref])
  const corner = toastCornerOf(state.project?.settings)
  // Also true before the first session arrives, since `can` answers false for null.
  const isSigningIn = !can(state, 'view') || state.overlay.kind === 'login'
  useEffect(() => {
    document.body.dataset.toasts = corner
    if (isSigningIn) document.body.dataset.login = '1'
    else delete document.body.dataset.login
  }, [corner, isSigningIn])
}

function useUpdateNotice(control: ShellControl): void {
  // Where the page has no `window.zm`, nothing is subscribed and there is no cleanup.
  useEffect(
    () =>
      window.zm?.onUpdate(({ version }) => {
        // Read when the notice comes, not when the effect runs, so a shortcut that changed
        // meanwhile is named correctly without a new subscription.
        const way = control.shortcut ? ` (${control.shortcut})` : ''
        engNotice(
          'info',
          `Zelmora Runtime ${version} is available`,
          `Install it from the station console${way} → Software updates.`,
        )
      }),
    [control],
  )
}

interface EmptyStationProps {
  shortcut: string | null
  openConsole(): void
}

/**
 * Shown to a session that may view but lacks the engineer permission. Its button therefore leads
 * an anonymous user to the sign-in sheet, and a signed-in one to a warning toast.
 */
function EmptyStation({ shortcut, openConsole }: EmptyStationProps) {
  return (
    <EmptyState
      className="zm-empty-station"
      icon={<Package aria-hidden size={24} />}
      title="No project deployed"
      action={
        <Button variant="primary" size="xl" onClick={openConsole}>
          Open station console
        </Button>
      }
    >
      Open the file from Zelmora Studio on this station, or an engineer deploys from the station console
      {shortcut && ` (${shortcut})`}.
      <br />
      If a project ran here before, the station may still be loading it.
    </EmptyState>
  )
}
