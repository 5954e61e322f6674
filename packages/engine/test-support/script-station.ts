import { effectiveVars } from '@zelmora/project-schema'
import { AlarmEngine } from '../src/alarms/alarm-engine.ts'
import { SystemLog } from '../src/base/system-log.ts'
import { ScriptOverrides } from '../src/overrides/script-overrides.ts'
import type { DatabaseManager } from '../src/project-databases/database-manager.ts'
import { RecipeLoads } from '../src/recipes/recipe-load.ts'
import type { RecipeService } from '../src/recipes/recipe-service.ts'
import { ExpressionTags } from '../src/scripts/expression-tags.ts'
import { ProjectScripts } from '../src/scripts/project-scripts.ts'
import type { CallerRights, Session } from '../src/sessions/session.ts'
import { openMemoryDb } from './memory-db.ts'
import { countScriptTime } from './script-time.ts'
import { TestClock } from './test-clock.ts'
import { element, screen } from './test-project.ts'
import { writeStation } from './write-station.ts'

/**
 * A station that runs the scripts of a small project: real sandboxes, tags, write path, alarms and overrides. Clients,
 * devices, databases and the audit trail are played.
 */
export async function scriptStation(document: object) {
  countScriptTime()
  const station = writeStation(document)
  const { state, tags, writes } = station
  const clock = new TestClock()
  const log = new SystemLog((level, line) => station.lines.push([level, line]))
  const db = openMemoryDb()
  const alarms = new AlarmEngine(db, { evaluate: (expr) => scripts.evaluateCondition(expr) })

  const clients = new Map<number, Session>()
  const sent: { to: Session; event: string; data: unknown }[] = []
  const sessions = {
    ...station.sessions,
    all: () => clients.values(),
    callerRights({ user, sessionId }: { user: string; sessionId: number }): CallerRights {
      const session = clients.get(sessionId)
      if (!session) return { error: `the session of ${user} has ended` }
      if (session.user !== user) return { error: `${user} is no longer signed in on this session` }
      return session
    },
  }
  const events = {
    send: (to: Session, event: string, data: object) => void sent.push({ to, event, data }),
  }
  const databases: Pick<DatabaseManager, 'scriptCall' | 'scriptRefused' | 'statusOf'> = {
    scriptCall: async () => ({ rowsAffected: 1 }),
    scriptRefused: () => {},
    statusOf: (id) => (id === 'plant' ? 'connected' : 'not_found'),
  }
  const recipes: { keeperOf: () => Pick<ReturnType<RecipeService['keeperOf']>, 'load'> } = {
    keeperOf: () => ({
      async load(typeId, _name, user, io) {
        const type = state.project!.recipeTypes.find(({ id }) => id === typeId)!
        const results = []
        for (const { tag } of type.fields) results.push({ tag, ...(await io.write(tag, 1, user)) })
        return { ok: results.every(({ ok }) => ok), verified: true, results, version: 1 }
      },
    }),
  }
  const stores = { ...station.stores, alarms, recipes }
  const common = { ...station, clock, log, sessions, events, stores, databases }
  const recipeLoads = new RecipeLoads(common)
  const overrides = new ScriptOverrides(common)
  const scripts: ProjectScripts = new ProjectScripts({ ...common, overrides, recipeLoads })
  const expressions = new ExpressionTags({ ...common, scripts })

  const project = state.project!
  alarms.configure(project.tags, [])
  tags.subscribe((name, value) => alarms.onValue(name, value), 'alarms')
  tags.subscribe((name, value) => scripts.tagChanged(name, value), 'scripts')
  tags.subscribe((name) => expressions.tagChanged(name), 'expressions')
  const load = async () => {
    scripts.takeDown()
    scripts.swap(await scripts.prepare(project, effectiveVars(project)))
    scripts.configure(project)
    expressions.configure(project)
  }
  await load()

  return {
    ...common,
    overrides,
    scripts,
    expressions,
    recipeLoads,
    writes,
    /** Everything that clients were sent. */
    sent,
    /** Loads the same project again. */
    load,
    signIn(...args: Parameters<typeof station.signIn>): Session {
      const session = station.signIn(...args)
      clients.set(session.id, session)
      return session
    },
    /** The system log, as engineers read it. */
    logged: () => log.entriesAfter(0).map(({ msg }) => msg),
    /** Lets the scripts run that tags have triggered, and those that these trigger. */
    async idle(): Promise<void> {
      for (let turn = 0; turn < 100; turn += 1) await new Promise((resolve) => setImmediate(resolve))
    },
  }
}

export const script = (id: string, trigger: object, code: string, fields: object = {}) => ({
  id,
  name: id,
  trigger,
  code,
  ...fields,
})
export const action = { type: 'action' }
export const onChange = (...tags: string[]) => ({ type: 'tagChange', tags })

/** A screen whose one button starts the scripts. */
export const screenWith = (id: string, scriptIds: string[], fields: object = {}, button: object = {}) => {
  const click = scriptIds.map((scriptId) => ({ type: 'script', scriptId }))
  return screen(
    id,
    [element('button', 'core.button', { props: { label: 'Go' }, events: { click }, ...button })],
    fields,
  )
}
