import type { Tag } from '../records/tags.ts'

interface Limits {
  min?: number | undefined
  max?: number | undefined
}

/** What is allowed where several limits hold. */
export function tighterLimits(...all: readonly Limits[]): Limits {
  const mins = all.flatMap(({ min }) => min ?? [])
  const maxes = all.flatMap(({ max }) => max ?? [])
  return {
    min: mins.length > 0 ? Math.max(...mins) : undefined,
    max: maxes.length > 0 ? Math.min(...maxes) : undefined,
  }
}

/** The limits of what is written to a tag. One whose scaling ends at its range takes nothing outside. */
export function tagLimits(tag: Pick<Tag, 'min' | 'max' | 'scaling' | 'source'>): Limits {
  if (tag.source.type !== 'device' || !tag.scaling?.clamp) return tag
  const { euMin, euMax } = tag.scaling
  return tighterLimits(tag, { min: Math.min(euMin, euMax), max: Math.max(euMin, euMax) })
}
