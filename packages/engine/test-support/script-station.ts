import { effectiveVars, type Permission } from '@zelmora/project-schema'
import type { Session } from '../src/sessions/session.ts'
import { signedIn } from './memory-station.ts'
import { countScriptTime } from './script-time.ts'
import { TestClock } from './test-clock.ts'
import { element, screen } from './test-project.ts'
import { writeStation } from './write-station.ts'

/** A station that runs the scripts of a small project. Its one project database is played. */
export async function scriptStation(document: object) {
  countScriptTime()
  const clock = new TestClock()
  const station = writeStation(document, { clock, scripts: true })
  const { expressions, scripts } = station
  const sent: { to: Session; event: string; data: unknown }[] = []
  Object.assign(station.databases, {
    scriptCall: async () => ({ rowsAffected: 1 }),
    scriptRefused: () => {},
    statusOf: (id) => (id === 'plant' ? 'connected' : 'not_found'),
  } satisfies Partial<typeof station.databases>)

  const project = station.state.project!
  const load = async (next = station.state.running) => {
    await scripts.takeDown({ project: next, afterStart: false })
    scripts.swap(await scripts.prepare(project, effectiveVars(project)))
    scripts.configure(project)
    expressions.configure(project)
  }
  await load()

  return {
    ...station,
    clock,
    /** Everything that clients were sent. */
    sent,
    /** Loads the same project again. Another one may be given to which its scripts give way. */
    load,
    signIn: (user: string | null, perms?: Permission[], areas?: string[]): Session =>
      signedIn(station, user, perms, areas, ({ data, event }, to) => sent.push({ to, event, data })),
    /** The system log, as engineers read it. */
    logged: () => station.log.entriesAfter(0).map(({ msg }) => msg),
    /** Runs the scripts that tags have triggered, and those that these trigger in turn. */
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
export const action = { type: 'action' } as const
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
