/*
 * Lists the widget changes that scripts have made and lets the user reset them all at once.
 * OverridesCard polls `ui.list` and also listens to the engine's 'ui' and 'project' events, which
 * pass through throttled so that a burst leads to one refresh per interval. The answer, which may
 * be 'unsupported', goes down to OverridesView, which picks the loading, empty, unsupported or
 * table form. A reset asks first, calls `ui.reset` and then refreshes without waiting for an
 * event.
 */
import { Button, confirmDialog, EmptyState } from '@zelmora/ui'
import { type UiOverrideRow, uiListRows, uiValueText, useEngine } from '@zelmora/widgets'
import { useEffect, useState } from 'react'
import { ipcError } from '../host.ts'
import { engNotice } from '../notices.ts'
import { fmtDateTime, usePoll, useRt } from '../page-context.ts'
import { Card } from './card.tsx'
import { orUnsupported, type Unsupported } from './unsupported.ts'

/** Who set an override: the script, and the user for whom it ran. */
function overrideBy(row: UiOverrideRow, scriptName: (id: string) => string): string {
  // Runs that no user started carry the actor 'system', which is shown as 'engine'.
  return `${scriptName(row.scriptId)} · ${row.actor === 'system' ? 'engine' : row.actor}`
}

/** The list is refreshed at this pace, since a script may change its overrides all the time. */
const REFRESH_MS = 250

/** Calls `run` so long after the first call. Calls that come in between do not call it again. */
export function throttled(run: () => void, delayMs: number) {
  // The waiting run, or undefined when none is waiting.
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    call() {
      // `??=` starts a timer only if none is waiting. Later calls neither add a run nor push the
      // waiting one back, so a constant stream of calls still gets a run per interval, where a
      // debounce would wait for a pause that may not come.
      timer ??= setTimeout(() => {
        // Cleared before `run`, so that a call made during or after it can start the next timer.
        // If it stayed set, there would be no second run.
        timer = undefined
        run()
      }, delayMs)
    },
    cancel() {
      // Does not clear `timer`, so once a waiting run has been cancelled, later calls on the same
      // object start nothing. Make a new throttle to begin again, as the effect in OverridesCard
      // does.
      clearTimeout(timer)
    },
  }
}

export function OverridesCard() {
  const client = useEngine()
  const { project } = useRt()
  const [busy, setBusy] = useState(false)
  // Undefined until the first answer, then either the rows or 'unsupported'.
  const { answer, refresh } = usePoll<UiOverrideRow[] | Unsupported>({
    ask: (call) => orUnsupported(call('ui.list').then(uiListRows)),
  })
  useEffect(() => {
    if (!client) return
    const load = throttled(refresh, REFRESH_MS)
    // The order matters at cleanup: both listeners are removed before the throttle is cancelled,
    // so no event can start a timer in between and refresh after the card has gone.
    const stops = [client.on('ui', load.call), client.on('project', load.call), load.cancel]
    return () => {
      for (const stop of stops) stop()
    }
  }, [client, refresh])
  // Stands after the hooks because React needs the same hooks to run in each render, with or
  // without a client.
  if (!client) return null

  const reset = async () => {
    const choice = await confirmDialog({
      title: 'Reset every script override?',
      message:
        'Every panel goes back to the widgets as the project draws them. Scripts that run again set their changes again.',
      confirmLabel: 'Reset',
    })
    if (choice !== 'confirm') return
    setBusy(true)
    try {
      await client.call('ui.reset', {})
      engNotice('ok', 'Script overrides reset')
      refresh()
    } catch (failure) {
      engNotice('err', 'Reset failed', ipcError(failure))
    }
    setBusy(false)
  }
  // `||` rather than `??`, so a script with an empty name is also shown by its id, as is one that
  // the project no longer has.
  const scriptName = (id: string) => project?.scripts.find((script) => script.id === id)?.name || id
  return <OverridesView answer={answer} busy={busy} scriptName={scriptName} onReset={reset} />
}

interface OverridesViewProps {
  /** Absent until the engine has answered. */
  answer: UiOverrideRow[] | Unsupported | undefined
  busy: boolean
  scriptName(id: string): string
  onReset(): void
}

function OverridesView({ answer, busy, scriptName, onReset }: OverridesViewProps) {
  const isUnsupported = answer === 'unsupported'
  // Undefined both while loading and when unsupported; `isUnsupported` tells the two apart. While
  // loading, the table is drawn with its headings and no rows, and the count reads 'Loading…' in
  // place of the text below.
  const rows = isUnsupported ? undefined : answer
  const count = rows?.length === 1 ? '1 override' : `${rows?.length} overrides`
  return (
    <Card
      title="Overrides"
      note="Widget changes made by scripts (ui API), not saved in the project"
      data-testid="overrides-card"
      actions={
        !isUnsupported && (
          <>
            <span data-testid="ov-count">{rows ? count : 'Loading…'}</span>
            <Button variant="ghost" disabled={busy || !rows?.length} onClick={onReset} data-testid="ov-reset">
              Reset
            </Button>
          </>
        )
      }
    >
      {isUnsupported && <p className="body">This station's Zelmora has no script overrides.</p>}
      {rows?.length === 0 && (
        <EmptyState title="No script overrides">
          Changes a script makes to widgets with ui.element(…) are listed here. They are cleared at every
          deploy, rollback and restart.
        </EmptyState>
      )}
      {!isUnsupported && rows?.length !== 0 && <OverridesTable rows={rows ?? []} scriptName={scriptName} />}
    </Card>
  )
}

function OverridesTable({ rows, scriptName }: { rows: UiOverrideRow[]; scriptName(id: string): string }) {
  return (
    <table className="zm-table zm-overrides" data-testid="ov-table">
      <thead>
        <tr>
          <th>Screen</th>
          <th>Element</th>
          <th>Property</th>
          <th className="value">Value</th>
          <th>Shown to</th>
          <th className="by">Set by</th>
          <th className="time">Since</th>
        </tr>
      </thead>
      <tbody>
        {rows.map((row) => {
          // The row key is these five values as a JSON array. Joining them with a plain separator
          // could make 'a-b' + 'c' and 'a' + 'b-c' equal; the quoted array keeps them distinct.
          // Scope and session belong to it because the same property can be overridden for every
          // panel and for one session.
          const { scope, session, sessionUser, screenId, elementId, key, value, ts } = row
          return (
            <tr
              key={JSON.stringify([scope, session, screenId, elementId, key])}
              data-testid="ov-row"
              data-scope={scope}
              data-element={elementId}
              data-key={key}
            >
              <MonoCell>{screenId}</MonoCell>
              <MonoCell>{elementId}</MonoCell>
              <MonoCell>{key}</MonoCell>
              <MonoCell>{uiValueText(value)}</MonoCell>
              <td className="wrap">
                {scope === 'global' ? 'Every panel' : `One session${sessionUser ? ` (${sessionUser})` : ''}`}
              </td>
              <td className="wrap">{overrideBy(row, scriptName)}</td>
              <td>{fmtDateTime(ts)}</td>
            </tr>
          )
        })}
      </tbody>
    </table>
  )
}

function MonoCell({ children }: { children: string }) {
  return (
    <td className="wrap">
      <span className="zm-mono">{children}</span>
    </td>
  )
}
