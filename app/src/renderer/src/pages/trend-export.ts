import type { Series } from '@zelmora/plugin-api'
import { toast } from '@zelmora/ui'
import { type EngineClient, failureOf } from '@zelmora/widgets'
import { saveCsv } from '../csv-export.ts'
import type { TimeSpan } from './trend-chart.tsx'

/** Each part of the time is asked for by itself, so that no answer is so long that it holds up the engine. */
const PARTS = 10
const SAMPLES_PER_PART = 10_000

/** Saves what the historian has recorded of the pens, which is far more than a chart shows. */
export async function exportTrend(
  { call }: Pick<EngineClient, 'call'>,
  pens: readonly string[],
  { from, to }: TimeSpan,
): Promise<void> {
  const lines = ['tag,time,value']
  const thinned = new Set<string>()
  const partMs = Math.ceil((to - from + 1) / PARTS)
  try {
    for (const tag of pens) {
      for (let start = from; start <= to; start += partMs) {
        const part = { from: start, to: Math.min(to, start + partMs - 1), maxPoints: SAMPLES_PER_PART }
        const [series] = await call('hist.query', { tags: [tag], ...part })
        lines.push(...trendLines(series!))
        if (series!.decimated) thinned.add(tag)
      }
    }
  } catch (failure) {
    toast('err', 'Export failed', failureOf(failure).message)
    return
  }
  const path = await saveCsv('trend-export.csv', lines.join('\n'))
  if (path === null || thinned.size === 0) return
  const pensTold = [...thinned].join(', ')
  toast(
    'warn',
    'Not all samples exported',
    `There are too many of ${pensTold}. The file has the lowest and highest values; a shorter range has them all.`,
    { durationMs: Number.POSITIVE_INFINITY },
  )
}

export function trendLines({ tag, ts, v }: Series): string[] {
  return ts.map((time, index) => `${tag},${new Date(time).toISOString()},${v[index] ?? null}`)
}
