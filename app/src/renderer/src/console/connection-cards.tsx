/*
 * Renders two cards of the station console: the connections with their drivers' figures, and the
 * policy that the station follows. Connection states come from the connections hook, while the
 * reasons behind them are polled separately and joined by connection id, so a row can appear
 * before its reasons do. The policy is first turned into plain rows of label, value and setting
 * name; the card then uses the setting name to look up which layer decided the value.
 */
import type { ConnectionProblem, DriverStatus } from '@zelmora/plugin-api'
import type { PolicyLayer } from '@zelmora/project-schema'
import { Button, classes } from '@zelmora/ui'
import { useConnections, useEngine } from '@zelmora/widgets'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import { Fragment } from 'react'
import type { AppliedPolicy } from '../../../shared/host-api.ts'
import { useStationPolicy } from '../host.ts'
import { engNotice } from '../notices.ts'
import { usePoll } from '../page-context.ts'
import { SOURCE_LABEL } from '../station-texts.ts'
import { Card, Pairs, StatusDot, type Tone } from './card.tsx'

/** A connection that the project has switched off is "stopped", which is no fault. */
export function connectionTone(status: DriverStatus): Tone | undefined {
  if (status === 'stopped') return undefined
  if (status === 'connected') return 'ok'
  // Whatever is not stopped, connected or connecting counts as a fault, so "backoff" gives "err"
  // just as "error" does.
  return status === 'connecting' ? 'warn' : 'err'
}

/** Asks for the problems of connections, and answers them by the id of the connection. */
function useConnectionProblems(): ReadonlyMap<string, ConnectionProblem> {
  const { answer } = usePoll({
    every: 3000,
    // Without an answer there are no reasons to show: old ones would contradict the states, which go on arriving.
    ask: async (call) => {
      const problems = await call('connections.problems').catch(() => [])
      return new Map(problems.map((problem) => [problem.id, problem]))
    },
  })
  // Before the first answer the map is empty, so callers can look up an id without a check for
  // undefined.
  return answer ?? NO_PROBLEMS
}

/**
 * One shared map, so that renders without an answer get the same object each time.
 */
const NO_PROBLEMS: ReadonlyMap<string, ConnectionProblem> = new Map()

export function ConnectionsCard() {
  const client = useEngine()
  const connections = useConnections()
  const problems = useConnectionProblems()
  // Does nothing without an engine client. The outcome is told by a notice on success, and by the
  // table otherwise.
  const restart = (connectionId: string) => {
    client?.call('connections.restart', { connectionId }).then(
      () => engNotice('ok', 'Driver restarted'),
      // The connection's row goes on telling what is wrong.
      () => {},
    )
  }
  const failed = connections.filter(({ diag }) => connectionTone(diag.status) === 'err')
  // Counts connections, not refused tags: one connection with five refused tags adds 1. The card
  // shows this number only while no connection has failed, so 1 failed and 2 refused give a badge
  // of 1.
  const refused = connections.filter(({ id }) => problems.get(id)?.items.length)
  return (
    <Card title="Connections" failed={failed.length} missing={refused.length}>
      <table className="zm-table zm-connections">
        <thead>
          <tr>
            <th className="name">Connection</th>
            <th>Status</th>
            <th className="num">Reads</th>
            <th className="num">Errors</th>
            <th className="num">Latency</th>
            <th className="act" />
          </tr>
        </thead>
        <tbody>
          {connections.map(({ id, name, driver, diag }) => {
            const { status, reads, errors, lastError, avgLatencyMs } = diag
            const problem = problems.get(id)
            // The polled cause wins over the driver's last error, which is the fallback when there
            // is no problem entry or it names no cause.
            const cause = problem?.cause ?? lastError
            const tone = connectionTone(status)
            // Decides on a second table row. The name cell then spans both rows, which leaves five
            // of the six columns for the reasons; the rowSpan and colSpan below have to agree with
            // that.
            const hasReasons = Boolean(cause || problem?.items.length)
            const look = tone === 'err' ? 'fault' : undefined
            return (
              <Fragment key={id}>
                <tr className={look} data-testid={`sys-conn-${id}`} data-status={status}>
                  <td className="wrap" rowSpan={hasReasons ? 2 : 1}>
                    <strong>{name}</strong> <span className="zm-mono faded">{driver}</span>
                  </td>
                  <td>
                    <StatusDot tone={tone} /> {status}
                  </td>
                  <td className="num">{reads}</td>
                  <td className="num">{errors}</td>
                  <td className="num">
                    {avgLatencyMs === undefined ? '—' : `${avgLatencyMs.toFixed(1)} ms`}
                  </td>
                  <td className="act">
                    <Button size="sm" disabled={status === 'stopped'} onClick={() => restart(id)}>
                      Restart
                    </Button>
                  </td>
                </tr>
                {hasReasons && (
                  <tr className={classes('reasons', look)}>
                    <td className="wrap" colSpan={5}>
                      {cause && (
                        <div className="zm-cause" data-testid={`sys-conn-cause-${id}`}>
                          {cause}
                        </div>
                      )}
                      {problem && <ConnectionItems problem={problem} />}
                    </td>
                  </tr>
                )}
              </Fragment>
            )
          })}
        </tbody>
      </table>
    </Card>
  )
}

/** The tags that the device refuses. */
function ConnectionItems({ problem: { id, items, more } }: { problem: ConnectionProblem }) {
  // A problem may have a cause and no refused tags; the cause is shown by the caller, and no empty
  // list is drawn here.
  if (items.length === 0) return null
  return (
    <ul className="zm-refused" data-testid={`sys-conn-items-${id}`}>
      {items.map(({ tag, address, reason }) => (
        <li key={tag} data-testid="sys-conn-item">
          <span className="zm-mono">{tag}</span>
          <span className="zm-mono">{address}</span>
          <span>{reason}</span>
        </li>
      ))}
      {more > 0 && <li className="more">and {more} more</li>}
    </ul>
  )
}

const OS_LABEL: Record<AppliedPolicy['effective']['os'], string> = {
  windows: 'Windows',
  macos: 'macOS',
  linux: 'Linux',
}

const EXIT_LABEL = { both: 'hotkey or corner taps', hotkey: 'hotkey', corner5: 'five corner taps' }

/** What the station does, and which setting decides it. */
export function policyRows({ os: _, ...policy }: AppliedPolicy['effective']) {
  const { kiosk, autoStart, update, openers } = policy
  // A delay of 0 adds nothing: 20 gives "On · 20 s delay", 0 gives just "On".
  const delay = autoStart.delaySec ? ` · ${autoStart.delaySec} s delay` : ''
  // The texts for all modes are built, and the row below picks one by the mode in force; the
  // window appears only in its own text.
  const updates = {
    onRestart: 'Install at next restart',
    window: `Install in ${update.window}`,
    notify: 'Notify only',
    off: 'Off',
  }
  const deploys = {
    confirm: 'Engineer confirms',
    auto: 'Apply automatically',
    window: `Apply in ${policy.deployWindow}`,
  }
  // A gesture that is switched off leaves a falsy entry here, which the filter below removes, so
  // no stray separator is printed.
  const opens = [openers.hotkey, openers.gesture && 'five corner taps']
  const rows: [label: string, value: string | undefined, leaf: keyof AppliedPolicy['sources']][] = [
    ['Kiosk', kiosk.enabled ? `On · exit by ${EXIT_LABEL[kiosk.exitGesture]}` : 'Off', 'kiosk.enabled'],
    [
      'Exit without engineer',
      kiosk.allowExitWithoutEngineer ? 'Allowed (commissioning)' : 'Engineer required',
      'kiosk.allowExitWithoutEngineer',
    ],
    ['Start at login', autoStart.enabled ? `On${delay}` : 'Off', 'autoStart.enabled'],
    ['Updates', updates[update.install], 'update.install'],
    ['Remote deploys', deploys[policy.remoteDeploy], 'remoteDeploy'],
    ['Console opens with', opens.filter(Boolean).join(' · '), 'console.hotkey'],
    ['Update mirror', policy.updateUrl, 'updateUrl'],
  ]
  // Drops a row whose value is undefined, such as the mirror when none is set. An empty string
  // stays: with neither a hotkey nor a gesture, the console row is shown with no value.
  return rows.filter(([, value]) => value !== undefined)
}

/**
 * Shows nothing until the policy is there. Warnings count as incomplete, not as failed, in the
 * head of the card.
 */
export function StationPolicyCard() {
  const policy = useStationPolicy()
  if (!policy) return null
  const { effective, sources, warnings, autoStart } = policy
  // The chip beside a value names the layer that set it. The auto-start line added below is a
  // report on the station, not a setting, and so has no chip.
  const pairs = policyRows(effective).map(([label, value, leaf]) => ({
    label,
    value,
    aside: <SourceChip layer={sources[leaf]} />,
    testId: `policy-${leaf}`,
  }))
  return (
    <Card
      title="Station behaviour"
      note={OS_LABEL[effective.os]}
      missing={warnings.length}
      half
      data-testid="policy-card"
    >
      <div className="body">
        <Pairs
          pairs={[
            ...pairs,
            { label: 'Auto-start', value: autoStart.detail, testId: 'policy-autostart-detail' },
          ]}
        />
        {warnings.map((warning) => (
          <p key={warning} className="zm-problem warning" data-testid="policy-warning">
            <TriangleAlert aria-hidden size={16} />
            {warning}
          </p>
        ))}
      </div>
    </Card>
  )
}

/**
 * The layer is also put into a data attribute, so styles and tests can tell layers apart without
 * reading the label.
 */
function SourceChip({ layer }: { layer: PolicyLayer }) {
  return (
    <span className="zm-chip" data-layer={layer}>
      {SOURCE_LABEL[layer]}
    </span>
  )
}
