import type { AlarmReactions } from './alarms/alarm-reactions.ts'
import type { Clock } from './base/clock.ts'
import type { SystemLog } from './base/system-log.ts'
import type { Drivers } from './connections/driver-wiring.ts'
import type { StationSelfTest } from './connections/station-self-test.ts'
import type { EngineOptions } from './engine-options.ts'
import type { StationKeys } from './keys/station-keys.ts'
import type { Stores } from './open-stores.ts'
import type { ScriptOverrides } from './overrides/script-overrides.ts'
import type { DatabaseManager } from './project-databases/database-manager.ts'
import type { ActivationLock } from './projects/activation-lock.ts'
import type { Deployer } from './projects/deploy-package.ts'
import type { ProjectLoader } from './projects/load-project.ts'
import type { ProjectState } from './projects/project-state.ts'
import type { StoredDeployments } from './projects/stored-deployments.ts'
import type { RecipeLoads } from './recipes/recipe-load.ts'
import type { RenderedElements } from './screens/rendered-elements.ts'
import type { ExpressionTags } from './scripts/expression-tags.ts'
import type { ProjectScripts } from './scripts/project-scripts.ts'
import type { ClientEvents } from './sessions/client-events.ts'
import type { ClientSessions } from './sessions/client-sessions.ts'
import type { TagDB } from './tags/tag-database.ts'
import type { ConfirmTokens } from './writes/confirmation-tokens.ts'
import type { HeldOutputs } from './writes/held-outputs.ts'
import type { WritePath } from './writes/write-path.ts'

/**
 * Every part of a running engine. A part is built with this record, names in its own file the few members it uses,
 * and reads them when it needs them: some are made after it.
 */
export interface EngineParts {
  options: EngineOptions
  clock: Clock
  log: SystemLog
  /** What lies on the disk; there from the engine's start on. */
  readonly stores: Stores
  state: ProjectState

  tags: TagDB
  screens: RenderedElements
  tokens: ConfirmTokens
  writes: WritePath
  holds: HeldOutputs

  sessions: ClientSessions
  events: ClientEvents
  overrides: ScriptOverrides

  scripts: ProjectScripts
  expressions: ExpressionTags
  alarmReactions: AlarmReactions
  recipeLoads: RecipeLoads

  keys: StationKeys
  drivers: Drivers
  databases: DatabaseManager
  selfTest: StationSelfTest

  activation: ActivationLock
  loader: ProjectLoader
  deployments: StoredDeployments
  deploy: Deployer
}
