/*
 * Builds the table of remote methods through which a client reads the engine's version, counters
 * and drivers, pages through the system log, runs the self-test and fetches the sealed identity.
 * The handlers share the parts handed in and a start time taken once, when the table is built.
 * Answers are put together anew on each call.
 */
import { DRIVER_INFO } from '@zelmora/project-schema'
import { ENGINE_VERSION } from '../../engine-options.ts'
import type { EngineParts } from '../../engine-parts.ts'
import type { Methods } from '../method-table.ts'
import { numberOf } from '../params.ts'

type Parts = Pick<
  EngineParts,
  'clock' | 'options' | 'log' | 'stores' | 'tags' | 'keys' | 'loader' | 'deploy' | 'selfTest'
>

/** What a client learns of the engine and the machine. */
export function stationMethods(parts: Parts) {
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
    /** Clients ask again and again, each time for the lines after the `last` of the previous answer. */
    'syslog.list': {
      permission: 'view',
      run(session, { after = 0 }) {
        const readsAll = session.perms.has('engineer')
        // `safe` is taken out of the entry in either case. Where an entry has one, a session
        // without the 'engineer' right gets it in place of `msg`.
        const entries = parts.log
          .entriesAfter(numberOf(after))
          .map(({ safe, ...entry }) => (safe === undefined || readsAll ? entry : { ...entry, msg: safe }))
        return { entries, last: parts.log.last }
      },
    },
    'station.selfTest': { run: () => parts.selfTest.run() },
    'station.identity': {
      run(session) {
        // Has to come first: if it throws, nothing is sealed.
        parts.deploy.assertEngineerOrFresh(session)
        return parts.keys.sealIdentity()
      },
    },
  } satisfies Methods
}
