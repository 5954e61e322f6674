import type { ScriptStats } from '@zelmora/plugin-api'
import { recordAfterwards } from '../../audit/record-afterwards.ts'
import type { EngineParts } from '../../engine-parts.ts'
import { runActionScript } from '../../scripts/run-action-script.ts'
import { SCRIPT_LOG_HIDDEN } from '../../scripts/script-operations.ts'
import type { Methods } from '../method-table.ts'
import { numberOf, optStr, textIf, textOf } from '../params.ts'

const TEST_MS = 500
const TEST_MS_MAX = 10_000

type ScriptMethodParts = Pick<
  EngineParts,
  | 'events'
  | 'log'
  | 'options'
  | 'overrides'
  | 'screens'
  | 'scripts'
  | 'sessions'
  | 'state'
  | 'stores'
  | 'tags'
>

export function scriptMethods(parts: ScriptMethodParts) {
  const { options, overrides, scripts, sessions } = parts
  return {
    'scripts.run': {
      run(session, { elementId, scriptId, screenId }, { begunAt }) {
        const source = { screenId: optStr(screenId), elementId: optStr(elementId) }
        return runActionScript(parts, session, { scriptId: textOf(scriptId), source, begunAt })
      },
    },
    'scripts.test': {
      permission: 'engineer',
      run(_session, { code, timeoutMs }) {
        const asked = numberOf(timeoutMs)
        const limit = asked > 0 ? Math.min(asked, TEST_MS_MAX) : TEST_MS
        return scripts.test(textIf(code) ?? '', limit, { live: options.previewMode === true })
      },
    },
    'scripts.stats': {
      permission: 'view',
      run(session) {
        const readsAll = session.perms.has('engineer')
        const shown = (stats: ScriptStats) =>
          readsAll || stats.lastError === undefined ? stats : { ...stats, lastError: SCRIPT_LOG_HIDDEN }
        return Object.fromEntries(Array.from(scripts.stats, ([id, stats]) => [id, shown(stats)]))
      },
    },
    'ui.snapshot': { permission: 'view', run: (session) => overrides.snapshot(session) },
    'ui.list': { permission: 'engineer', run: () => overrides.list() },
    'ui.reset': {
      permission: 'engineer',
      run(session, params) {
        const screenId = optStr(params.screenId, 1000)
        const elementId = screenId && optStr(params.elementId, 1000)
        const key = elementId && optStr(params.key)
        const cleared = overrides.resetEverywhere(screenId, elementId, key)
        recordAfterwards(parts, {
          user: sessions.sessionUser(session),
          action: 'ui.reset',
          target: screenId ?? '*',
          station: session.link.station,
          newValue: { elementId: elementId ?? null, key: key ?? null, cleared },
        })
        return { cleared }
      },
    },
  } satisfies Methods
}
