import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ReportOutput } from '@zelmora/plugin-api'
import type { AuditLog } from '../../audit/audit-log.ts'
import { recordAfterwards } from '../../audit/record-afterwards.ts'
import type { Clock } from '../../base/clock.ts'
import { RpcError } from '../../base/errors.ts'
import type { SystemLog } from '../../base/system-log.ts'
import type { ProjectState } from '../../projects/project-state.ts'
import { buildReport, type ReportSources } from '../../reports/build-report.ts'
import { reportToCsv, reportToHtml } from '../../reports/report-output.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import type { Methods } from '../method-table.ts'
import { textIf } from '../params.ts'

interface ReportMethodsParts {
  clock: Clock
  log: Pick<SystemLog, 'log'>
  stores: ReportSources & { audit: Pick<AuditLog, 'log'> }
  state: ProjectState
  sessions: Pick<ClientSessions, 'sessionUser'>
}

export function reportMethods(parts: ReportMethodsParts): Methods {
  const { clock, state, sessions } = parts
  return {
    'reports.list': {
      permission: 'view',
      run: () => state.project?.reports ?? [],
    },
    'reports.run': {
      permission: 'report.run',
      isLong: true,
      run: async (session, { reportId, language }): Promise<ReportOutput> => {
        const user = sessions.sessionUser(session)
        const { project, running, site } = state
        const definition = project?.reports.find(({ id }) => id === reportId)
        if (!project || !running || !definition) throw new RpcError('not_found', 'Unknown report')

        const { stores } = parts
        const settings = { ...project.settings, locale: textIf(language) ?? project.settings.locale }
        // Those of the running project have the site's variables filled in.
        const { name, strings } = running
        const asked = { ...project, name, strings, settings }
        const data = await buildReport(definition, asked, stores, clock.now(), site.station?.timezone)
        const csv = reportToCsv(data)
        // Each takes a tenth of a second for a long report.
        await nextTurn()
        const output = { data, csv, html: reportToHtml(data) }
        recordAfterwards(parts, { user, action: 'report.run', target: definition.id })
        return output
      },
    },
  }
}
