import type { SealIdentity } from '@zelmora/plugin-api'
import { DRIVER_INFO } from '@zelmora/project-schema'
import type { Clock } from '../../base/clock.ts'
import type { SystemLog } from '../../base/system-log.ts'
import { ENGINE_VERSION, type EngineOptions } from '../../engine-options.ts'
import type { Historian } from '../../historian/historian.ts'
import type { Session } from '../../sessions/session.ts'
import type { Method } from '../method-table.ts'
import { numberOf } from '../params.ts'

export interface StationMethodsParts {
  clock: Clock
  options: Pick<EngineOptions, 'previewMode' | 'station'>
  log: Pick<SystemLog, 'entriesAfter' | 'last'>
  stores: { historian: Pick<Historian, 'written'> }
  tags: { readonly changes: number }
  keys: { sealIdentity(): Omit<SealIdentity, 'state'>; stationFingerprint(): string | undefined }
  loader: { projectInfo(): unknown }
  deploy: { assertEngineerOrFresh(session: Session): void }
  selfTest: { run(): unknown }
}

/** What a client learns of the engine and the machine. */
export function stationMethods(parts: StationMethodsParts) {
  const startedAt = parts.clock.monotonic()
  return {
    'engine.info': {
      run: () => ({
        version: ENGINE_VERSION,
        uptimeMs: Math.round(parts.clock.monotonic() - startedAt),
        project: parts.loader.projectInfo(),
        previewMode: parts.options.previewMode ?? false,
        tagChanges: parts.tags.changes,
        historianWritten: parts.stores.historian.written,
        drivers: Object.values(DRIVER_INFO).map(({ manifest }) => manifest),
        station: parts.options.station ?? 'local',
        stationFingerprint: parts.keys.stationFingerprint(),
      }),
    },
    /** Clients poll with the `last` of the answer before. */
    'syslog.list': {
      permission: 'view',
      run(session, { after = 0 }) {
        const readsAll = session.perms.has('engineer')
        const entries = parts.log
          .entriesAfter(numberOf(after))
          .map(({ safe, ...entry }) => (safe === undefined || readsAll ? entry : { ...entry, msg: safe }))
        return { entries, last: parts.log.last }
      },
    },
    'station.selfTest': { run: () => parts.selfTest.run() },
    'station.identity': {
      run(session) {
        parts.deploy.assertEngineerOrFresh(session)
        return parts.keys.sealIdentity()
      },
    },
  } satisfies Record<string, Method>
}
