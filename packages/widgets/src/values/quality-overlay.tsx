import type { MarkedQuality } from './value-format.ts'

const CLASS = { '?': 'uncertain', BAD: 'bad', COMM: 'comm' } as const

/** Marks a value that cannot be trusted: at the corner of an element, or after the text of a table cell. */
export function QualityOverlay({ mark, title }: Partial<MarkedQuality>) {
  if (!mark) return null
  return (
    <span className={`hmi-qtag hmi-qtag-${CLASS[mark]}`} data-quality={mark} title={title}>
      {mark}
    </span>
  )
}
