import { tmpdir } from 'node:os'
import type { EngineEvent } from '@zelmora/plugin-api'
import type { Permission } from '@zelmora/project-schema'
import { Auth } from '../src/accounts/accounts.ts'
import type { Hasher } from '../src/accounts/sign-in.ts'
import { AlarmEngine } from '../src/alarms/alarm-engine.ts'
import { AuditLog } from '../src/audit/audit-log.ts'
import { type Clock, systemClock } from '../src/base/clock.ts'
import type { Log } from '../src/base/log.ts'
import { SystemLog } from '../src/base/system-log.ts'
import type { EngineOptions } from '../src/engine-options.ts'
import { EngineParts } from '../src/engine-parts.ts'
import { Historian } from '../src/historian/historian.ts'
import { SecretStore } from '../src/keys/password-store.ts'
import { RecipeService } from '../src/recipes/recipe-service.ts'
import { Recipes } from '../src/recipes/station-recipes.ts'
import { ScriptHost } from '../src/scripts/project-sandboxes.ts'
import type { Session } from '../src/sessions/session.ts'
import { systemTags } from '../src/tags/system-tags.ts'
import { HeldOutputNotes, type NotesCopy } from '../src/writes/held-output-notes.ts'
import { openMemoryDb } from './memory-db.ts'
import { openFilesHere } from './open-files-here.ts'
import { runningState } from './test-project.ts'

export interface MemoryStationOptions extends Partial<EngineOptions> {
  clock?: Clock
  hasher?: Hasher
  /** False for projects without sandboxes, which take longer to load than everything else. */
  scripts?: boolean
  heldOutputs?: HeldOutputNotes
}

/**
 * The parts of the product on a database in memory, which are ready in a millisecond. The disk is never touched, and
 * nothing happens by the clock: the test calls what the engine would call then.
 */
export function memoryStation({
  clock = systemClock,
  hasher,
  scripts = true,
  heldOutputs = memoryNotes(),
  ...options
}: MemoryStationOptions = {}): EngineParts {
  const { now } = clock
  const log = new SystemLog(options.log ?? (() => {}), now)
  const db = openMemoryDb()
  const audit = new AuditLog(db, 'local', now)
  const stores = {
    db,
    heldOutputs,
    audit,
    accounts: new Auth(db, audit, { now, ...(hasher && { hasher }) }),
    // The historian writes to this folder only when it is flushed.
    historian: new Historian(tmpdir(), { now, repeat: noTimer }),
    alarms: new AlarmEngine(db, {
      evaluate: (expression) => parts.scripts.evaluateCondition(expression),
      heard: () => parts.tags.heardConnections(),
      clock,
    }),
    recipes: new RecipeService(new Recipes(db, audit, now), () => parts.databases, {
      log,
      stores: { audit },
    }),
    close: () => db.close(),
  }
  const parts: EngineParts = new EngineParts({
    options: { dataDir: '', opener: openFilesHere, ...options },
    clock,
    log,
    stores,
  })
  parts.keys.secrets = new SecretStore({ dir: '', memory: true, log: log.log })
  if (!scripts) parts.scripts.prepare = async () => new ScriptHost({})
  return parts
}

/** Notes of held outputs on a disk in memory, which outlives the station and may be full. */
export function memoryNotes(
  log: Log = () => {},
  disk: { full?: boolean; copies?: string[] } = {},
): HeldOutputNotes {
  disk.copies ??= []
  const { copies } = disk
  const copy = (index: number): NotesCopy => ({
    read: () => copies[index],
    write(text) {
      if (disk.full) throw new Error('no space left on device')
      copies[index] = text
    },
  })
  const notes = new HeldOutputNotes([copy(0), copy(1)], log)
  notes.open()
  return notes
}

const noTimer = (() => ({ unref() {} })) as unknown as typeof setInterval

/** Puts a project in place at once, without the log lines and the audit row of a load. No driver and no script runs. */
export function placeProject(
  { state, stores, tags }: Pick<EngineParts, 'state' | 'stores' | 'tags'>,
  document: object,
): void {
  const { project } = Object.assign(state, runningState(document))
  const all = [...project.tags, ...systemTags()]
  tags.configure(all)
  stores.alarms.configure(all, project.alarmClasses)
  stores.recipes.configure(project.recipeTypes)
}

/** A client whose user has these rights, without an account. */
export function signedIn(
  { sessions }: Pick<EngineParts, 'sessions'>,
  user: string | null,
  perms: Permission[] = ['view', 'operate', 'setpoint'],
  areas = ['*'],
  onEvent: (event: EngineEvent, to: Session) => void = () => {},
): Session {
  const session = sessions.attach({
    station: `panel${[...sessions.all()].length + 1}`,
    send(frame) {
      if ('event' in frame) onEvent(frame, session)
    },
  })
  return Object.assign(session, { user, perms: new Set(perms), areas: new Set(areas) })
}
