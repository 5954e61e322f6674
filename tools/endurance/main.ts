import { setTimeout as pause } from 'node:timers/promises'
import { parseArgs } from 'node:util'
import { canMakeNetworks, seededRandom } from '@zelmora/basics/test-support'
import { type EnduranceSettings, endure } from './endure.ts'
import { DEATH_NAMES, type FaultName, OUTSIDE_NAMES, TRIAL_NAMES } from './faults.ts'
import type { StationSettings } from './station.ts'

/** Runs the endurance test. `endure.mjs` calls this after it has built the programs. */
export async function run(programs: StationSettings['programs']): Promise<void> {
  const { values } = parseArgs({ options: { minutes: { type: 'string' }, seed: { type: 'string' } } })
  const seed = Number(values.seed ?? Date.now() % 1_000_000)
  const minutes = Number(values.minutes ?? 20)
  console.log(`${minutes} minutes with seed ${seed}`)
  const { broken, figures } = await endure({
    seed,
    size: { tags: 5000, shown: 500 },
    programs,
    databases: 'servers',
    smallDisk: true,
    gateway: canMakeNetworks,
    neighbours: true,
    report: console.log,
    happen: everythingFor(minutes, seed),
  })
  const width = Math.max(...figures.map(([what]) => what.length))
  for (const [what, figure] of figures) console.log(`${what.padEnd(width)}  ${figure}`)
  for (const promise of broken) console.error(`Broken: ${promise}`)
  process.exit(broken.length > 0 ? 1 : 0)
}

/** Lets every fault of a process happen in turn, each time together with another one from outside. */
function everythingFor(minutes: number, seed: number): EnduranceSettings['happen'] {
  return async (station, round) => {
    const random = seededRandom(seed)
    const trials = TRIAL_NAMES.filter((name) => station.disk || name !== 'the disk fills')
    const outside = OUTSIDE_NAMES.filter((name) => station.gateway || name !== 'a cable is pulled')
    if (!station.gateway) console.log('No cable is pulled: only an administrator can make a network.')
    if (!station.disk) console.log('The disk does not fill: only an administrator can make a small one.')
    const end = performance.now() + minutes * 60_000
    // After a third of the run, no process is started anew, so that one whose memory grows has enough time to show it.
    const lastDeath = end - (2 / 3) * minutes * 60_000
    const happen = async (names: FaultName[]) => {
      for (const name of shuffled(names, random)) {
        await round(name, outside[random(outside.length)]!)
        await pause(random(10_000))
      }
    }
    while (performance.now() < lastDeath) await happen([...DEATH_NAMES, ...trials])
    while (performance.now() < end) await happen(trials)
  }
}

function shuffled<Item>(items: readonly Item[], random: (limit: number) => number): Item[] {
  return items
    .map((item) => ({ item, place: random(2 ** 30) }))
    .sort((a, b) => a.place - b.place)
    .map(({ item }) => item)
}
