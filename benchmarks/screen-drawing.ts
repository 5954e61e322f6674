import { amount } from './measure.ts'
import { openMeasuredPage } from './measured-page.ts'

/** What a screen of 2,000 elements costs in a browser, beside bare nodes that go through the same changes. */

const ROUNDS = amount(4)
const UPDATES = amount(25)

const { page, tools, metric, close } = await openMeasuredPage('many-elements.tsx')

/** The work of the page so far, in milliseconds. */
async function used(): Promise<{ total: number; script: number }> {
  return { total: 1000 * (await metric('TaskDuration')), script: 1000 * (await metric('ScriptDuration')) }
}

async function costOf(work: () => Promise<unknown>): Promise<{ total: number; script: number }> {
  const before = await used()
  await work()
  const after = await used()
  return { total: after.total - before.total, script: after.script - before.script }
}

interface Costs {
  total: number[]
  script: number[]
}
const costs = { ours: new Map<string, Costs>(), bare: new Map<string, Costs>() }

async function measure(side: keyof typeof costs, name: string, work: () => Promise<unknown>): Promise<void> {
  const { total, script } = await costOf(work)
  const known = costs[side].get(name) ?? { total: [], script: [] }
  costs[side].set(name, known)
  known.total.push(total)
  known.script.push(script)
}

/** Prints a figure from the quicker half of the runs, since a busy machine slows single ones. */
function print(name: string): void {
  const [ours, bare] = [costs.ours.get(name)!, costs.bare.get(name)!]
  const [milliseconds, baselineMilliseconds] = [quartile(ours.total), quartile(bare.total)]
  const figure = {
    name,
    milliseconds: rounded(milliseconds),
    baselineMilliseconds: rounded(baselineMilliseconds),
    ratio: rounded(milliseconds / baselineMilliseconds),
    scriptMilliseconds: rounded(quartile(ours.script)),
  }
  console.log(JSON.stringify(figure))
}

function quartile(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 4)]!
}

function rounded(value: number): number {
  return Math.round(value * 100) / 100
}

const DRAWING = 'first drawing of 2,000 elements'
const SHARES = [5, 20]
const updateOf = (percent: number) => `update of ${percent} % of 2,000 elements`

for (let round = 0; round < ROUNDS; round++) {
  for (const side of ['ours', 'bare'] as const) {
    await measure(side, DRAWING, () =>
      page.evaluate((side) => (side === 'ours' ? window.bench.drawScreen() : window.bench.drawBare()), side),
    )
    await page.evaluate(() => window.bench.change(1))
    for (const percent of SHARES) {
      for (let count = 0; count < UPDATES; count++) {
        await measure(side, updateOf(percent), () =>
          page.evaluate((every) => window.bench.change(every), 100 / percent),
        )
      }
    }
    await page.evaluate(() => window.bench.clear())
  }
}
for (const name of [DRAWING, ...SHARES.map(updateOf)]) print(name)

/**
 * The size of the heap after many changes of a parameter: as many as a faceplate that follows a value has in some
 * minutes.
 */
async function heapAfterChanges(): Promise<number> {
  await page.evaluate(async (changes) => {
    for (let change = 0; change < changes; change++) {
      window.bench.drawScreen(Math.random())
      await window.bench.change(20)
    }
  }, amount(80))
  await tools.send('HeapProfiler.collectGarbage')
  return metric('JSHeapUsedSize')
}
await page.evaluate(() => window.bench.drawScreen())
const heaps = [await heapAfterChanges(), await heapAfterChanges(), await heapAfterChanges()]
console.log(
  JSON.stringify({
    name: 'page memory while a parameter follows a value',
    megabytes: heaps.map((bytes) => rounded(bytes / 2 ** 20)),
    ratio: rounded(heaps[2]! / heaps[1]!),
  }),
)

await close()
