/*
 * Starts a station, lets the caller's `happen` put it through rounds of faults, and then checks
 * what is left of its records. A memory record and a screen watch run beside it all the while and
 * are judged after the station has ended. Each finding becomes a line in `broken` rather than an
 * exception, so one run can report several. An error during the run skips the remaining checks in
 * the `try` block, but not the judgement of the two watchers.
 */
import { seededRandom } from '@zelmora/basics/test-support'
import { lookForAll } from './afterwards.ts'
import { FAULTS, type FaultName } from './faults.ts'
import { MemoryRecord } from './memory-record.ts'
import { ScreenWatch } from './screen-watch.ts'
import { Station, type StationSettings } from './station.ts'

/** In seconds. An older value must not look good on the screen. */
const OLDEST_GOOD = 20

export interface EnduranceSettings extends StationSettings {
  report(line: string): void
  /**
   * Lets things happen in rounds. Each round begins with the named faults at once, and gives the station time to be
   * well again.
   */
  happen(station: Station, round: (...names: FaultName[]) => Promise<void>): Promise<void>
}

export interface Outcome {
  figures: [what: string, figure: string | number][]
  /** The promises that were not kept. */
  broken: string[]
}

/** Runs a whole plant, lets things go wrong, and looks whether the station kept its promises. */
export async function endure(settings: EnduranceSettings): Promise<Outcome> {
  // A failure to start is not a broken promise: it rejects, as there is no station yet to clean
  // up.
  const station = await Station.start(settings)
  const broken: string[] = []
  const figures: Outcome['figures'] = []
  const memory = new MemoryRecord(station.window)
  const screen = new ScreenWatch(station.window)
  try {
    await station.settle()
    const rounds = new Rounds(station, settings)
    await settings.happen(station, rounds.run)
    figures.push(['faults', rounds.faults])
    if (station.neighbours) {
      const { broken: disobeyed, promises } = station.neighbours.verdict()
      figures.push(['commands beside devices that do not answer', promises])
      broken.push(...disobeyed)
    }
    if (!(await station.verifyAudit())) broken.push('the audit trail is not one chain')

    // The records are compared only after the operators have left and the engine has stopped, so
    // that the engine adds nothing while they are counted.
    for (const operator of station.operators) await operator.leave()
    await station.engine.stop()
    for (const { count, missing, what } of await lookForAll(station)) {
      // The figure is what was found: with 100 expected and 3 missing it is 97, and the message
      // below names at most five of the missing.
      figures.push([what, count - missing.length])
      if (missing.length > 0)
        broken.push(`${missing.length} of ${count} ${what} are missing: ${missing.slice(0, 5)}`)
    }
  } catch (error) {
    broken.push(messageOf(error))
    // A failure to keep evidence is swallowed, so that the error noted above stays the reported
    // one.
    await station.keepEvidence().catch(() => {})
  } finally {
    // Both watchers were given the station's window, so they stop before the station ends.
    memory.stop()
    await screen.stop()
    await station.end()
  }

  figures.push(['oldest value that looked good, in seconds', screen.oldest])
  if (screen.oldest > OLDEST_GOOD) broken.push(`a value of ${screen.oldest} s ago looked good`)
  // The set reports a message that came many times only once.
  for (const fault of new Set([...station.window.errors, ...station.witness.mixedUp])) broken.push(fault)
  // A process with too few samples has no entry here, so a short run says nothing about memory.
  for (const { isFlat, megabytes, name } of memory.thirds()) {
    figures.push([`memory of the ${name} in each third, in MB`, megabytes.join(', ')])
    if (!isFlat) broken.push(`memory of the ${name} grows: ${megabytes.join(', ')} MB`)
  }
  if (broken.length === 0) station.removeFolder()
  else settings.report(`The logs are in ${station.folder}`)
  return { figures, broken }
}

class Rounds {
  faults = 0
  readonly #station: Station
  readonly #settings: EnduranceSettings
  readonly #random
  readonly #started = performance.now()

  constructor(station: Station, settings: EnduranceSettings) {
    this.#station = station
    this.#settings = settings
    this.#random = seededRandom(settings.seed)
  }

  /**
   * An arrow function in a field, because `endure` hands it to `happen` without its object.
   */
  readonly run = async (...names: FaultName[]): Promise<void> => {
    const began = performance.now()
    try {
      await Promise.all(names.map((name) => FAULTS[name](this.#station, this.#random)))
      await this.#station.settle()
      // The neighbours are commanded only after the station has settled, since that needs an
      // engine that is well.
      await this.#station.commandNeighbours()
    } catch (error) {
      throw new Error(`After "${names.join('", "')}": ${messageOf(error)}`)
    }
    // Reached only when the round has passed: a failed one adds nothing to the count.
    this.faults += names.length
    const minutes = ((performance.now() - this.#started) / 60_000).toFixed(1)
    const seconds = Math.round((performance.now() - began) / 1000)
    this.#settings.report(`${minutes} min: ${names.join(', ')}: well again after ${seconds} s`)
  }
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
