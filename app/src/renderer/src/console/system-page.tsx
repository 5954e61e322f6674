/*
 * Draws the station's system page as a set of cards. The page polls the engine's facts and reads
 * the app's facts once for all, then passes them to the cards that need them, while other data is
 * fetched by the cards themselves. The deployment card leads from a row to the rollback question
 * and from its answer to the engine call. The site card shows the site file with its problems and
 * variables and can have it loaded again.
 */
import type { EngineInfo, StoredDeployment } from '@zelmora/plugin-api'
import type { ProjectProblem, SiteVariable } from '@zelmora/project-schema'
import { Button, EmptyState } from '@zelmora/ui'
import { EngineError, useEngine } from '@zelmora/widgets'
import CircleX from 'lucide-react/icons/circle-x'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import { useState } from 'react'
import type { AppInfo } from '../../../shared/host-api.ts'
import { useDeploy } from '../deploy/deploy-dialog.tsx'
import { ipcError, useAppInfo } from '../host.ts'
import { engNotice, notify } from '../notices.ts'
import { fmtDateTime, usePoll, useRt } from '../page-context.ts'
import { siteJsonPlace } from '../station-texts.ts'
import { Card, type Pair, Pairs } from './card.tsx'
import { ConnectionsCard, StationPolicyCard } from './connection-cards.tsx'
import { DatabasesCard } from './databases-card.tsx'
import { ConnectionPasswordsCard, KeychainBanner, SealKeyCard, useSealIdentity } from './key-cards.tsx'
import { OverridesCard } from './overrides-card.tsx'
import { RemotePublishCard, UpdatesCard } from './remote-cards.tsx'
import { RollbackQuestion } from './rollback-question.tsx'
import { SystemLog } from './system-log-card.tsx'

/** Whether the station is well, and if not, where. */
export function SystemPage() {
  // Undefined until the first answer, so the cards below must cope without it. It is polled here
  // because two cards share it.
  const { answer: engine } = usePoll({ every: 3000, ask: (call) => call('engine.info') })
  const app = useAppInfo()
  // Grows with each reset of the station's key, which changes what several cards show.
  const [keyCount, setKeyCount] = useState(0)
  // One identity serves the banner and the cards for publishing and the key, so that they agree.
  // The count goes in as an argument, so a reset reaches the hook with the next drawing.
  const identity = useSealIdentity(keyCount)
  return (
    <div className="zm-page">
      <header>
        <h1>System</h1>
      </header>
      <KeychainBanner identity={identity} />
      <div className="zm-cards">
        <DeploymentCard engine={engine} />
        <DatabasesCard />
        <OverridesCard />
        <ConnectionsCard />
        <StationPolicyCard />
        <RemotePublishCard sealKey={identity} />
        <SealKeyCard identity={identity} onReset={() => setKeyCount((count) => count + 1)} />
        <ConnectionPasswordsCard keyCount={keyCount} />
        <UpdatesCard />
        <SiteCard app={app} />
        <AboutCard app={app} engine={engine} />
        <SystemLog />
      </div>
    </div>
  )
}

/**
 * Tells what runs and lists the stored packages. A rollback goes in three steps: a row's button
 * sets `asked`, the question inspects that package, and its confirmation calls `rollBack`.
 */
function DeploymentCard({ engine }: { engine: EngineInfo | undefined }) {
  const client = useEngine()
  const deploy = useDeploy()
  const { project } = useRt()
  // Comes from the poll, while `project` comes from the page's context. Either may be there before
  // the other, which is why the hash and the load time below are optional.
  const running = engine?.project
  const { answer: deployments, refresh } = usePoll({
    // Asked again after each load, since the same package may be deployed again.
    follows: running?.loadedAt,
    ask: (call) => call('project.deployments'),
  })

  // The deployment that the question is open for. The question exists only while this is set, so
  // opening it for another row starts with a new inspection.
  const [asked, setAsked] = useState<StoredDeployment>()

  // `replaces` comes from the inspection and goes to the engine unchanged, so the request names
  // what the engineer was told about, not what a later poll may show.
  const rollBack = async ({ file, name }: StoredDeployment, replaces: string | null) => {
    // Closes the question before the call, so it cannot be confirmed a second time. The outcome is
    // told by a notice. `file` and `name` were taken from the argument and outlast this.
    setAsked(undefined)
    if (!client) return
    try {
      await client.call('project.rollback', { file, replaces })
      // The engineer has just been signed out. The notice is for everybody, since whoever is at the panel should know.
      notify('ok', 'Rolled back', name)
      // Reads the list again, since the "current" mark belongs to another row now.
      refresh()
    } catch (failure) {
      // A lost connection leaves the outcome open: the rollback may or may not have gone through.
      // So this is a warning rather than a failure. Other errors are answers to the call and are
      // shown as failed.
      if (failure instanceof EngineError && failure.code === 'disconnected') {
        const desc = `The engine ended before it was done. The station console tells whether ${name} is running.`
        notify('warn', 'Rollback interrupted', desc)
      } else engNotice('err', 'Rollback failed', ipcError(failure))
    }
  }
  return (
    <Card
      title="Project deployment"
      actions={
        <Button onClick={() => deploy?.pick()} data-testid="deploy-open">
          Open package or kit…
        </Button>
      }
    >
      <p className="body zm-running">
        {project ? (
          <>
            Running <strong>{project.name}</strong>{' '}
            <span className="zm-mono">{running?.hash?.slice(0, 12)}</span> loaded{' '}
            {running?.loadedAt !== undefined && fmtDateTime(running.loadedAt)}
          </>
        ) : deployments?.length ? (
          'No project is running: the last one could not be loaded yet. The system log names the reason.'
        ) : (
          'No project deployed yet.'
        )}
      </p>
      <table className="zm-table zm-deployments">
        <thead>
          <tr>
            <th>Package</th>
            <th className="project">Project</th>
            <th className="time">Deployed</th>
            <th className="act" />
          </tr>
        </thead>
        <tbody>
          {deployments?.map((deployment) => (
            <tr key={deployment.file}>
              <td title={deployment.file}>
                <FileName name={deployment.file} />
              </td>
              <td className="wrap">
                {deployment.name} {deployment.version}{' '}
                {deployment.current && <span className="zm-chip info">current</span>}
              </td>
              <td>{fmtDateTime(deployment.ts)}</td>
              <td className="act">
                {!deployment.current && (
                  <Button size="sm" onClick={() => setAsked(deployment)}>
                    Roll back
                  </Button>
                )}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      {!deployments && <p className="body">Loading…</p>}
      {deployments?.length === 0 && (
        <EmptyState title="No deployments yet">The last 10 packages are kept for rollback.</EmptyState>
      )}
      {asked && (
        <RollbackQuestion
          deployment={asked}
          onCancel={() => setAsked(undefined)}
          onConfirm={({ replaces }) => rollBack(asked, replaces)}
        />
      )}
    </Card>
  )
}

/** So many characters at the end of a file name always show, since they tell one file from another. */
const KEPT_END = 20

/** A file name, which is cut in the middle when there is no room. */
function FileName({ name }: { name: string }) {
  // The name is split into two spans, so that a style can shorten the first and leave the second
  // whole. A name of 30 characters gives 10 and 20. One of 12 gives an empty first part and stands
  // complete in the second.
  return (
    <span className="zm-mono zm-file-name">
      <span>{name.slice(0, -KEPT_END)}</span>
      <span>{name.slice(-KEPT_END)}</span>
    </span>
  )
}

/**
 * Shows which site file is in use, what is wrong with it and which values result. The site comes
 * from the page's context, so a reload here does not have to store its answer.
 */
function SiteCard({ app }: { app: AppInfo | undefined }) {
  const client = useEngine()
  const { project, site, can } = useRt()
  // Ends up in the middle of two sentences below. Until the app's facts arrive it is made from an
  // empty platform and no folder.
  const place = siteJsonPlace(app?.platform ?? '', app?.dataDir)
  const reload = async () => {
    // Does nothing without a client, as there is nobody to ask.
    if (!client) return
    try {
      // A call that succeeds may still report errors in the file. Those must not be followed by a
      // notice of success, whereas warnings alone do not hold it back.
      const { issues } = await client.call('site.reload')
      // The window is told of the load by itself, and then shows what is wrong with the site file.
      if (issues.some(({ severity }) => severity === 'error')) return
      engNotice('ok', 'Site configuration reloaded', 'Connections restarted with the new values.')
    } catch (failure) {
      // Reached when the call itself fails, as opposed to a file with errors, which arrives as
      // `issues`.
      engNotice('err', 'Reload failed', ipcError(failure))
    }
  }
  // Gives undefined while the site is still loading, and a number, perhaps 0, afterwards. So "not
  // known yet" stays distinct from "no problems".
  const problems = (severity: ProjectProblem['severity']) =>
    site?.issues.filter((issue) => issue.severity === severity).length
  // The reload button needs both a running project and the engineer's right. The list of variables
  // has three states: absent while loading, a hint when empty, and otherwise the table.
  return (
    <Card
      title="Site configuration"
      note={site?.site}
      failed={problems('error')}
      missing={problems('warning')}
      data-testid="site-card"
      actions={
        project &&
        can('engineer') && (
          <Button onClick={reload} data-testid="site-reload">
            Reload site.json
          </Button>
        )
      }
    >
      {!site && <p className="body">Loading…</p>}
      {site && (
        <div className="body">
          <p data-testid="site-source">
            {site.source ? (
              <>
                From <span className="zm-mono">{site.source}</span>
              </>
            ) : (
              `No site.json found — project defaults apply. Put one ${place}. Looked in: ${site.searched.join(' · ')}`
            )}
          </p>
          {site.issues.map(({ severity, message, path }) => (
            <p key={path + message} className={`zm-problem ${severity}`} data-testid="site-issue">
              {severity === 'error' ? (
                <CircleX aria-hidden size={16} />
              ) : (
                <TriangleAlert aria-hidden size={16} />
              )}
              <span>
                {message} {path && <span className="zm-mono">{path}</span>}
              </span>
            </p>
          ))}
        </div>
      )}
      {site?.variables.length === 0 && (
        <EmptyState title="No project variables">
          Define variables in Studio (e.g. PLC_IP, SITE_NAME); a site.json {place} overrides them per site.
        </EmptyState>
      )}
      {site && site.variables.length > 0 && <VariablesTable variables={site.variables} />}
    </Card>
  )
}

/**
 * Puts the project's default, the site's own value and the resulting value side by side. A `site`
 * of undefined means that the site file does not set the variable, and its cell is then drawn
 * faded like the default.
 */
function VariablesTable({ variables }: { variables: readonly SiteVariable[] }) {
  return (
    <table className="zm-table zm-variables" data-testid="site-vars">
      <thead>
        <tr>
          <th>Variable</th>
          <th>Default</th>
          <th>site.json</th>
          <th>In use</th>
          <th>Description</th>
        </tr>
      </thead>
      <tbody>
        {variables.map(({ name, type, default: fallback, site, value, description }) => (
          <tr key={name}>
            <td className="wrap">
              <span className="zm-mono">{name}</span> <span className="faded">{type}</span>
            </td>
            <td className="wrap faded">{jsonText(fallback)}</td>
            <td className={site === undefined ? 'faded' : 'wrap'}>{jsonText(site)}</td>
            <td className="wrap">
              <strong>{value === undefined ? '—' : String(value)}</strong>
            </td>
            <td className="wrap">{description}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}

/**
 * JSON keeps the type visible: the text "5" shows with quotes and the number 5 without.
 * `undefined` has no JSON form and gets a dash, while `null`, `false` and 0 are real values and
 * are written out. The column of values in use goes through `String` instead and shows no quotes.
 */
function jsonText(value: unknown) {
  return value === undefined ? '—' : <span className="zm-mono">{JSON.stringify(value)}</span>
}

/**
 * The two halves have different sources, so each appears as soon as its own facts are there.
 */
function AboutCard({ app, engine }: { app: AppInfo | undefined; engine: EngineInfo | undefined }) {
  return (
    <Card title="About this station">
      <div className="body zm-about">
        {app && <Pairs pairs={stationFacts(app)} />}
        {engine && <Pairs pairs={engineFacts(engine)} />}
      </div>
    </Card>
  )
}

/**
 * The three versions are taken out by name and the remaining facts stay together in `app`. The
 * kiosk mark is added only when it is on.
 */
function stationFacts({ version, shellVersion, shellRuntimeVersion, ...app }: AppInfo): Pair[] {
  return [
    { label: 'Runtime', value: `${version} (Chromium ${shellVersion}, Node ${shellRuntimeVersion})` },
    { label: 'Station', value: `${app.hostname} · ${app.platform}${app.kiosk ? ' · kiosk' : ''}` },
    { label: 'Data folder', value: <span className="zm-mono">{app.dataDir}</span> },
  ]
}

function engineFacts(engine: EngineInfo): Pair[] {
  // Rounds to the nearest minute, not down: 90,000 ms is 1.5 and shows as 2, and anything under
  // 30,000 ms shows as 0.
  const minutes = Math.round(engine.uptimeMs / 60_000)
  return [
    { label: 'Engine', value: `${engine.version} · up ${minutes} min` },
    { label: 'Tag changes', value: engine.tagChanges },
    { label: 'Historian samples', value: engine.historianWritten },
    {
      label: 'Station identity key',
      value: <span className="zm-mono">{engine.stationFingerprint}</span>,
      tooltip: 'The key this station signs its own records with',
    },
  ]
}
