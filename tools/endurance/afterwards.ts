import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { ageOf, DEVICES, readValue, tagName } from './plant.ts'
import type { Station } from './station.ts'

/**
 * Readings of the last seconds before the engine's death may be missing, since the historian writes only once a second.
 */
const UNWRITTEN_SECONDS = 10

export interface Finding {
  what: string
  count: number
  missing: unknown[]
}

/** Looks for everything that the operators were told, in the files of a station that has ended and in its databases. */
export async function lookForAll(station: Station): Promise<Finding[]> {
  const { databases, witness } = station
  const rows = new Map<string, Set<number>>()
  for (const { name, values } of databases) rows.set(name, new Set(await values()))
  const audited = auditedWrites(station.dataDir)
  const recorded = recordedReadings(station)
  const readings = [...witness.readings.keys()]
  const ofFirstTag = readings.filter((value) => readValue(value).number === 0)
  const lasting = readings.filter((value) => !diedWithEngine(station, readValue(value).second))
  const happened = new Set(
    DEVICES.flatMap((device) => readFileSync(station.logOf(device), 'utf8').split('\n')),
  )
  const undone = [...witness.vain].filter((write) => !happened.has(write))
  return [
    finding('late writes that never happened', witness.vain, new Set(undone)),
    finding('acknowledged writes in the audit trail', witness.writes.keys(), audited),
    finding('batches in the first database', witness.batches, rows.get('batches')!),
    finding('readings in the second database', ofFirstTag, rows.get('readings')!),
    finding('readings in the historian', lasting, recorded),
  ]
}

function finding<Item>(what: string, expected: Iterable<Item>, found: ReadonlySet<Item>): Finding {
  const all = [...expected]
  return { what, count: all.length, missing: all.filter((item) => !found.has(item)) }
}

function diedWithEngine({ engineDeaths }: Station, second: number): boolean {
  return engineDeaths.some((death) => {
    const before = ageOf(second) - ageOf(death)
    return before >= 0 && before <= UNWRITTEN_SECONDS
  })
}

function auditedWrites(dataDir: string): Set<string> {
  const file = new Database(join(dataDir, 'runtime.db'), { readonly: true })
  const sql = "SELECT meta ->> 'cid' FROM audit WHERE action = 'tag.write'"
  const ids = new Set(file.prepare<[], string>(sql).pluck().all())
  file.close()
  return ids
}

/**
 * The readings that the historian has recorded. It keeps one sample of a tag for each millisecond, so that after the
 * clock was set back, a later reading can take the place of an earlier one.
 */
function recordedReadings({ dataDir, witness }: Station): Set<number> {
  const folder = join(dataDir, 'historian')
  const values = new Set<number>()
  const places = new Set<string>()
  for (const name of readdirSync(folder).filter((name) => name.endsWith('.db'))) {
    const file = new Database(join(folder, name), { readonly: true })
    const sql = 'SELECT name, ts, v FROM samples JOIN tags ON id = tag_id WHERE q = 192'
    for (const [tag, ts, value] of file.prepare<[], [string, number, number]>(sql).raw().iterate()) {
      values.add(value)
      places.add(`${tag} ${ts}`)
    }
    file.close()
  }
  const isRecorded = ([reading, ts]: [number, number]) =>
    values.has(reading) || places.has(`${tagName(readValue(reading).number)} ${ts}`)
  return new Set([...witness.readings].filter(isRecorded).map(([reading]) => reading))
}
