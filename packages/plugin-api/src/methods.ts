import type { Project, ProjectProblem, RecipeType, ReportDef, Role } from '@zelmora/project-schema'
import type { StationUser } from './accounts.ts'
import type { ActiveAlarm, AlarmEvent, AlarmKpis, NotifyResult } from './alarms.ts'
import type { AuditCheck, AuditRow } from './audit.ts'
import type { BrowseNode, ConnectionProblem, ConnectionState, ConnectionTestResult } from './connections.ts'
import type { DatabaseState, DbQueryResult, DbTestResult, TableRowsResult } from './databases.ts'
import type {
  DeployResult,
  Inspect,
  ProjectSummary,
  RollbackResult,
  SiteInfo,
  StoredDeployment,
} from './deployment.ts'
import type { Series } from './history.ts'
import type { SealIdentity, SecretsStatus } from './keys.ts'
import type { CompareResult, RecipeLoadResult, RecipeRecord } from './recipes.ts'
import type { ReportOutput } from './reports.ts'
import type { ScriptRunResult, ScriptStats, ScriptTestResult, UiList, UiPatch } from './scripts.ts'
import type { SessionInfo } from './session.ts'
import type { EngineInfo, LogEntry, SelfTest } from './station.ts'
import type { Vqt } from './values.ts'
import type { ConfirmRequestResult, HoldResult, OpenHold, PulseResult, TagView } from './writes.ts'

/** What each method of the engine answers. */
export interface MethodResults {
  'session.info': SessionInfo
  /** The engine's clock, milliseconds since 1970. */
  'session.ping': number
  'auth.login': SessionInfo
  'auth.loginWithPin': SessionInfo
  'auth.logout': SessionInfo
  'users.list': StationUser[]
  'users.roles': Role[]

  'engine.info': EngineInfo
  /** `last` is the number of the newest entry; sent as `after`, it brings those that came since. */
  'syslog.list': { entries: LogEntry[]; last: number }
  'station.selfTest': SelfTest
  'station.identity': SealIdentity

  /** As much of it as the session may see. */
  'project.get': Project | null
  'project.info': ProjectSummary | null
  'site.info': SiteInfo
  'site.reload': SiteInfo
  'project.inspect': Inspect
  'project.deploy': DeployResult
  /** The newest first. */
  'project.deployments': StoredDeployment[]
  'project.rollback': RollbackResult
  'project.loadDirect': { problems: ProjectProblem[] }

  'tags.list': TagView[]
  /** The tags that have a value, by name. */
  'tags.subscribe': Record<string, Vqt>
  'tags.unsubscribe': true
  /** The name alone for a tag without a value. */
  'tags.read': ({ name: string } & Partial<Vqt>)[]
  'tags.write': true
  'confirm.request': ConfirmRequestResult
  'tags.hold': HoldResult
  'tags.pulse': PulseResult
  /** How many holds ended. */
  'tags.release': { released: number }
  'tags.releaseAll': { released: number }
  'tags.holds': OpenHold[]

  'alarms.active': readonly ActiveAlarm[]
  /** The keys that were acknowledged. */
  'alarms.ack': string[]
  'alarms.shelve': true
  'alarms.unshelve': true
  'alarms.setOutOfService': true
  /** The newest first. */
  'alarms.history': AlarmEvent[]
  'alarms.kpis': AlarmKpis
  'alarms.notifyTest': NotifyResult
  /** In the order of the tags asked for. */
  'hist.query': Series[]
  /** The newest first. */
  'audit.query': AuditRow[]
  'audit.verify': AuditCheck

  'recipes.types': readonly RecipeType[]
  'recipes.list': RecipeRecord[]
  /** The newest first. */
  'recipes.versions': RecipeRecord[]
  'recipes.save': RecipeRecord
  /** `null`: a database that does not find the record again. */
  'recipes.teachIn': RecipeRecord | null
  'recipes.duplicate': RecipeRecord
  'recipes.rename': RecipeRecord | null
  'recipes.compare': CompareResult
  'recipes.delete': null
  'recipes.load': RecipeLoadResult
  'recipes.exportCsv': string
  /** How many records were saved. */
  'recipes.importCsv': number
  'reports.list': ReportDef[]
  'reports.run': ReportOutput

  'connections.status': ConnectionState[]
  'connections.test': ConnectionTestResult
  'connections.browse': BrowseNode[]
  'connections.restart': true
  'connections.problems': ConnectionProblem[]
  'secrets.status': SecretsStatus
  'secrets.set': true
  'databases.status': DatabaseState[]
  'databases.test': DbTestResult
  'databases.restart': true
  /** How many rows were deleted. */
  'databases.discardQueue': { rows: number }
  'databases.runQuery': DbQueryResult
  'db.tableRows': TableRowsResult

  /** `cid` ties the audit rows of the run together. */
  'scripts.run': ScriptRunResult & { cid: string }
  'scripts.test': ScriptTestResult
  /** By script id. */
  'scripts.stats': Record<string, ScriptStats>
  'ui.snapshot': UiPatch
  'ui.list': UiList
  /** How many overrides were removed. */
  'ui.reset': { cleared: number }
}
