import { cpSync } from 'node:fs'
import { expect, test } from 'vitest'
import { Historian } from '../src/historian/historian.ts'
import { type Dice, manySeeds, playSeeds } from '../test-support/random-runs.ts'
import { temporaryFolder } from '../test-support/temporary-folder.ts'
import { testTag } from '../test-support/test-project.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const STEP = 10 * SECOND
const START = Date.UTC(2025, 4, 31, 22)

const NAMES = ['lively', 'quiet'] as const
const TAGS = NAMES.map((name) =>
  testTag(name, { historian: { enabled: true, heartbeatMs: name === 'quiet' ? 0 : MINUTE } }),
)

/** The values that the plant had at one time of the station's clock. */
type Measured = Record<(typeof NAMES)[number], number>

/**
 * Plays a station whose clock has no battery: after a power cut it goes on at the time of the cut, or some time before.
 */
async function play(dice: Dice): Promise<void> {
  let folder = temporaryFolder()
  let now = START
  let behind = 0
  let onTimer = () => {}
  let historian = begin()
  const plant: Measured = { lively: 0, quiet: 0 }
  const record = new Map<number, Measured>()
  /** Times that the clock has shown twice. */
  const repeated = new Set<number>()
  const ends: number[] = []

  function begin(): Historian {
    const repeat = ((run: () => void) => {
      onTimer = run
      return setTimeout(() => {}, 0)
    }) as typeof setInterval
    const begun = new Historian(folder, { now: () => now, repeat })
    begun.configure(TAGS)
    return begun
  }

  function run(steps: number): void {
    // The notes and heartbeats of the previous run reach a little beyond its last value.
    for (let time = now; time < Math.max(0, ...record.keys()) + 30 * SECOND; time += STEP) repeated.add(time)
    for (const end = now + steps * STEP; now < end; now += STEP) {
      for (const name of NAMES) {
        if (dice.chance(1)) plant[name] += 1
        historian.record(name, { v: plant[name], q: 'good', ts: now })
      }
      record.set(now, { ...plant })
      onTimer()
    }
    ends.push(now)
  }

  function switchOff(): void {
    if (dice.chance(50)) {
      historian.close()
      return
    }
    const left = temporaryFolder()
    cpSync(folder, left, { recursive: true })
    historian.close()
    folder = left
  }

  for (let event = 0; event < 6; event++) {
    const steps = 6 + dice.below(dice.pick([10, 200]))
    run(steps)
    if (behind === 0 || dice.chance(30)) {
      switchOff()
      behind += STEP * (12 + dice.below(dice.pick([30, 3000])))
      const lost = STEP * dice.below(dice.pick([1, steps]))
      now -= lost
      behind += lost
      if (dice.chance(30)) {
        now += behind
        behind = 0
      }
      for (const name of NAMES) if (dice.chance(30)) plant[name] += 100
      historian = begin()
    } else {
      now += behind
      behind = 0
    }
  }
  now += behind
  run(6)

  for (const { tag, ts, v } of await historian.query(NAMES, 0, now, 1e6)) {
    let at = 0
    for (let time = START; time < now; time += STEP) {
      while (ts[at + 1]! <= time) at += 1
      const drawn = { tag, at: new Date(time).toISOString(), v: v[at] }
      const measured = record.get(time)?.[tag as keyof Measured] ?? null
      // The last minute before a break may show as not measured.
      const mayBeGap = ends.some((end) => end > time && end <= time + MINUTE + STEP)
      if (repeated.has(time) || (drawn.v === null && mayBeGap)) continue
      expect(drawn).toEqual({ ...drawn, v: measured })
    }
  }
  historian.close()
}

// Only a quarter of the seeds, since every step of these runs is written to a disk.
const seeds = manySeeds.filter((seed) => seed % 4 === 1)

test('after power cuts and wrong clocks, history shows what was measured, and gaps where nothing was', () =>
  playSeeds(seeds, play))
