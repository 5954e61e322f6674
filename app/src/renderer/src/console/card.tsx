import { classes } from '@zelmora/ui'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import type { ComponentProps, ReactNode } from 'react'
import './console.css'

interface CardProps extends ComponentProps<'section'> {
  title: string
  /** Stands beside the title. */
  note?: ReactNode
  /** How many things in the card do not work. */
  failed?: number | undefined
  /** How many things in the card are incomplete. Counts only while nothing has failed. */
  missing?: number | undefined
  /** Stands at the right end of the head. */
  actions?: ReactNode
  /** Whether the card shares its row with the next one, where there is room. */
  half?: boolean | undefined
}

/** A card of the station console. Its head tells from afar whether it needs somebody. */
export function Card(props: CardProps) {
  const { title, note, failed = 0, missing = 0, actions, half, className, children, ...rest } = props
  const mark = failed > 0 ? 'failed' : missing > 0 && 'missing'
  return (
    <section className={classes('zm-section zm-card', half && 'half', mark, className)} {...rest}>
      <header>
        <h2>{title}</h2>
        {mark && (
          <strong className="badge">
            <TriangleAlert aria-hidden size={14} />
            {failed || missing}
          </strong>
        )}
        {note && <span className="note">{note}</span>}
        {actions && <div className="actions">{actions}</div>}
      </header>
      {children}
    </section>
  )
}

export type Tone = 'ok' | 'warn' | 'err'

/** The colour of a state; grey for what is off. */
export function StatusDot({ tone }: { tone: Tone | undefined }) {
  return <i aria-hidden className={classes('zm-status-dot', tone)} />
}

export interface Pair {
  label: string
  value: ReactNode
  /** Stands at the end of the line. */
  aside?: ReactNode
  /** Names the value for tests. */
  testId?: string | undefined
  tooltip?: string | undefined
}

/** Facts to read out, each on a line of its own. */
export function Pairs({ pairs }: { pairs: readonly Pair[] }) {
  return (
    <dl className="zm-pairs">
      {pairs.map(({ label, value, aside, testId, tooltip }) => (
        <div key={label} title={tooltip}>
          <dt>{label}</dt>
          <dd data-testid={testId}>{value}</dd>
          {aside}
        </div>
      ))}
    </dl>
  )
}
