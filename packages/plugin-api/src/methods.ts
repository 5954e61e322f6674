import type {
  AlarmClass,
  AlarmNotify,
  Connection,
  Project,
  ProjectProblem,
  RecipeType,
  ReportDef,
  Role,
  TagMeaning,
  VarValues,
} from '@zelmora/project-schema'
import type { StationUser } from './accounts.ts'
import type { ActiveAlarm, AlarmEvent, AlarmHistoryFilter, AlarmKpis, NotifyResult } from './alarms.ts'
import type { AuditCheck, AuditQuery, AuditRow } from './audit.ts'
import type { BrowseNode, ConnectionProblem, ConnectionState, ConnectionTestResult } from './connections.ts'
import type { DatabaseState, DbQueryResult, DbTestResult, TableRowsResult } from './databases.ts'
import type {
  DeployResult,
  Inspect,
  RollbackInspection,
  RollbackResult,
  RunningProject,
  SiteInfo,
  StoredDeployment,
} from './deployment.ts'
import type { Series } from './history.ts'
import type { SealIdentity, SecretsStatus } from './keys.ts'
import type { CompareResult, RecipeLoadResult, RecipeRecord } from './recipes.ts'
import type { ReportOutput } from './reports.ts'
import type { RpcRequest } from './rpc.ts'
import type { ScriptRunResult, ScriptStats, ScriptTestResult, UiList, UiPatch } from './scripts.ts'
import type { SessionInfo } from './session.ts'
import type { EngineInfo, LogEntry, SelfTest } from './station.ts'
import type { TagValue, Vqt } from './values.ts'
import type {
  ConfirmRequestResult,
  HoldResult,
  OpenHold,
  PulseResult,
  TagView,
  WindowReleaseReason,
} from './writes.ts'

type NoParams = Record<string, never>

/** A widget on a screen. */
interface WidgetAddress {
  screenId: string
  elementId: string
}

/** What a method takes when somebody enters a value for a tag. */
interface EntryParams extends Partial<WidgetAddress> {
  name: string
  /** What the tag meant when the entry began. Refused with "changed" when it means anything else now. */
  meaning?: TagMeaning | undefined
}

/** The parameters of every method that writes a tag. */
interface WriteParams extends EntryParams {
  /** The token and the old value that `confirm.request` handed out. */
  confirm?: { token: string; expectedOld: TagValue } | undefined
  /** Ties the audit rows of one action together. */
  cid?: string | undefined
}

/** A package or a deploy kit. */
interface PackageFile {
  /** Base64. */
  data: string
  /** The passwords file that came with a kit. */
  secrets?: string | undefined
}

/**
 * For methods that replace the running deployment. They are refused with "changed" when another one runs than the one
 * that the inspection named.
 */
interface Replacing {
  replaces?: string | null | undefined
}

interface RecipeName {
  typeId: string
  name: string
}

/** For methods that use recipe values which somebody has read on a page. */
interface RecipeMeanings {
  /**
   * What the tags of the fields meant on that page, by tag name. The call is refused when one means anything else now.
   */
  meanings?: Readonly<Record<string, TagMeaning>> | undefined
}

/**
 * What each method of the engine takes and answers. The types bind its clients; the engine checks what arrives, which
 * may come from anywhere.
 */
export interface EngineMethods {
  'session.info': { params: NoParams; result: SessionInfo }
  /** The engine's clock, milliseconds since 1970. */
  'session.ping': { params: NoParams; result: number }
  /**
   * Tells that the client has received everything up to the "alive" with this `at`. After a client has called this
   * once, the engine sends it no more changes of tags and alarms than it can take.
   */
  'session.taken': { params: { at: number }; result: null }
  'auth.login': { params: { username: string; password: string }; result: SessionInfo }
  'auth.loginWithPin': { params: { username: string; pin: string }; result: SessionInfo }
  'auth.logout': { params: NoParams; result: SessionInfo }
  'users.list': { params: NoParams; result: StationUser[] }
  'users.roles': { params: NoParams; result: Role[] }

  'engine.info': { params: NoParams; result: EngineInfo }
  /** `last` is the number of the newest entry. Sent as `after`, it brings only later entries. */
  'syslog.list': { params: { after?: number | undefined }; result: { entries: LogEntry[]; last: number } }
  'station.selfTest': { params: NoParams; result: SelfTest }
  'station.identity': { params: NoParams; result: SealIdentity }

  /** Answers as much of the project as the session may see. */
  'project.get': { params: NoParams; result: Project | null }
  'project.info': { params: NoParams; result: RunningProject | null }
  'site.info': { params: NoParams; result: SiteInfo }
  'site.reload': { params: NoParams; result: SiteInfo }
  'project.inspect': { params: PackageFile; result: Inspect }
  'project.deploy': {
    params: PackageFile &
      Replacing & {
        comment?: string | undefined
        /** Names the station in a kit, by its site file or by its label. */
        station?: string | undefined
        unlockCode?: string | undefined
      }
    result: DeployResult
  }
  /** The newest first. */
  'project.deployments': { params: NoParams; result: StoredDeployment[] }
  'project.inspectRollback': { params: { file: string }; result: RollbackInspection }
  'project.rollback': { params: { file: string } & Replacing; result: RollbackResult }
  'project.loadDirect': { params: { project: unknown }; result: { problems: ProjectProblem[] } }

  'tags.list': { params: NoParams; result: TagView[] }
  /** The tags that have a value, by name. */
  'tags.subscribe': { params: { names: readonly string[] }; result: Record<string, Vqt> }
  'tags.unsubscribe': { params: { names: readonly string[] }; result: true }
  /** A tag without a value comes with its name alone. */
  'tags.read': { params: { names: readonly string[] }; result: ({ name: string } & Partial<Vqt>)[] }
  'tags.write': {
    params: WriteParams & {
      value: TagValue
      /** Absent when a widget writes. */
      source?: 'alarm' | undefined
      comment?: string | undefined
    }
    result: true
  }
  'confirm.request': {
    params: EntryParams & { value: TagValue }
    result: ConfirmRequestResult
  }
  'tags.hold': { params: WriteParams; result: HoldResult }
  'tags.pulse': {
    params: WriteParams & {
      /** Used when the widget gives no length of its own. */
      ms?: number | undefined
      /** Absent when a widget writes. */
      source?: 'alarm' | undefined
    }
    result: PulseResult
  }
  /** How many holds ended. */
  'tags.release': {
    params: ({ holdId: string } | { name: string }) & { reason?: WindowReleaseReason | undefined }
    result: { released: number }
  }
  'tags.releaseAll': {
    params: { reason?: WindowReleaseReason | undefined }
    result: { released: number }
  }
  'tags.holds': { params: NoParams; result: OpenHold[] }

  'alarms.active': { params: NoParams; result: readonly ActiveAlarm[] }
  /** The keys that were acknowledged. */
  'alarms.ack': {
    params: ({ all: true } | { keys: readonly string[] }) & { comment?: string | undefined }
    result: string[]
  }
  'alarms.shelve': {
    params: { key: string; minutes: number | string; reason?: string | undefined }
    result: true
  }
  'alarms.unshelve': { params: { key: string }; result: true }
  'alarms.setOutOfService': {
    params: { key: string; oos: boolean; comment?: string | undefined }
    result: true
  }
  /** The newest first. */
  'alarms.history': { params: AlarmHistoryFilter; result: AlarmEvent[] }
  'alarms.kpis': { params: NoParams; result: AlarmKpis }
  'alarms.notifyTest': {
    params: {
      classId: string
      /** Settings that are not saved yet, to be used in place of the saved ones. */
      class?: Pick<AlarmClass, 'id' | 'name' | 'priority' | 'notify'> | undefined
      notify?: AlarmNotify | undefined
      message?: string | undefined
    }
    result: NotifyResult
  }
  /** Answers the series in the order of the tags. */
  'hist.query': {
    params: {
      tags: readonly string[]
      /** Milliseconds since 1970. */
      from: number
      to: number
      maxPoints?: number | undefined
      /** Adds the values that stood at `from` and `to`, for a line that has no sample there. */
      withEnds?: boolean | undefined
    }
    result: Series[]
  }
  /** The newest first. */
  'audit.query': { params: AuditQuery; result: AuditRow[] }
  'audit.verify': { params: NoParams; result: AuditCheck }

  'recipes.types': { params: NoParams; result: readonly RecipeType[] }
  'recipes.list': { params: { typeId: string }; result: RecipeRecord[] }
  /** The newest first. */
  'recipes.versions': { params: RecipeName; result: RecipeRecord[] }
  'recipes.save': {
    params: RecipeName &
      RecipeMeanings & {
        values: Record<string, number>
        /**
         * The values that the record had when the editor last read it; `null` for a new record. The save is refused
         * with "changed" when they are different now. Absent: whatever is there is replaced.
         */
        expected?: Record<string, number> | null | undefined
      }
    result: RecipeRecord
  }
  /** Answers `null` where a project database does not find the record again. */
  'recipes.teachIn': { params: RecipeName; result: RecipeRecord | null }
  'recipes.duplicate': { params: RecipeName & { newName: string }; result: RecipeRecord }
  'recipes.rename': { params: RecipeName & { newName: string }; result: RecipeRecord | null }
  'recipes.compare': { params: RecipeName; result: CompareResult }
  'recipes.delete': { params: RecipeName; result: null }
  'recipes.load': {
    params: RecipeName &
      RecipeMeanings & {
        /** The values that the record had when it was last read, as for a save. Absent: whatever is there is loaded. */
        expected?: Record<string, number> | undefined
        readbackDelayMs?: number | undefined
      }
    result: RecipeLoadResult
  }
  'recipes.exportCsv': { params: { typeId: string }; result: string }
  /** How many records were saved. */
  'recipes.importCsv': { params: { typeId: string; csv: string }; result: number }
  'reports.list': { params: NoParams; result: ReportDef[] }
  'reports.run': {
    params: {
      reportId: string
      /** Absent for the project's own language. */
      language?: string | undefined
    }
    result: ReportOutput
  }

  'connections.status': { params: NoParams; result: ConnectionState[] }
  'connections.test': {
    params: {
      /** A connection that need not be saved yet. */
      connection: Connection
      vars?: VarValues | undefined
      timeoutMs?: number | undefined
    }
    result: ConnectionTestResult
  }
  'connections.browse': {
    params: {
      connectionId: string
      /** Empty for the root. */
      nodeId: string
    }
    result: BrowseNode[]
  }
  'connections.restart': { params: { connectionId: string }; result: true }
  'connections.problems': { params: NoParams; result: ConnectionProblem[] }
  'secrets.status': { params: NoParams; result: SecretsStatus }
  'secrets.set': { params: { ref: string; value: string }; result: true }
  'databases.status': { params: NoParams; result: DatabaseState[] }
  'databases.test': { params: { databaseId: string }; result: DbTestResult }
  'databases.restart': { params: { databaseId: string }; result: true }
  /** How many rows were deleted. */
  'databases.discardQueue': { params: { loggerId: string }; result: { rows: number } }
  'databases.runQuery': {
    params: { queryId: string; params?: Record<string, unknown> | undefined }
    result: DbQueryResult
  }
  'db.tableRows': { params: WidgetAddress; result: TableRowsResult }

  /** The widget is the one that runs the script. `cid` ties the audit rows of the run together. */
  'scripts.run': {
    params: { scriptId: string } & Partial<WidgetAddress>
    result: ScriptRunResult & { cid: string }
  }
  'scripts.test': { params: { code: string; timeoutMs?: number | undefined }; result: ScriptTestResult }
  /** By script id. */
  'scripts.stats': { params: NoParams; result: Record<string, ScriptStats> }
  'ui.snapshot': { params: NoParams; result: UiPatch }
  'ui.list': { params: NoParams; result: UiList }
  /** How many overrides were removed. */
  'ui.reset': {
    params: {
      /** Absent for the overrides of every screen. The next two narrow it down. */
      screenId?: string | undefined
      elementId?: string | undefined
      key?: string | undefined
    }
    result: { cleared: number }
  }
}

export type MethodName = keyof EngineMethods

/** Asks the engine. A refusal is thrown as an error with a `code`, one of `FailureCode`. */
export type EngineCall = <Name extends MethodName>(
  method: Name,
  ...request: RequestArguments<EngineMethods[Name]['params']>
) => Promise<EngineMethods[Name]['result']>

/** The parameters may be left out where none is required. */
export type RequestArguments<Params> = NoParams extends Params
  ? [params?: Params, options?: RequestOptions]
  : [params: Params, options?: RequestOptions]

export interface RequestOptions extends Pick<RpcRequest, 'background' | 'work'> {
  /** Set for calls that end an output: they are carried out however late they come, and whoever is signed in then. */
  evenLate?: boolean
}
