import { isRecord } from '@zelmora/basics'
import type { MarkedQuality } from '../../values/value-format.ts'

/** The quality chip that the editor's preview of an element asks for. */
export function designQualityMark(designState: unknown): MarkedQuality | undefined {
  const quality = isRecord(designState) ? designState.quality : undefined
  if (quality === 'uncertain') return { mark: '?' }
  return quality === 'bad' ? { mark: 'BAD' } : undefined
}
