import type { ValueChange } from '@zelmora/plugin-api'
import './value-changes.css'

/** Old and new values beside each other, for whoever decides about them. */
export function ValueChanges({ changes }: { changes: readonly ValueChange[] }) {
  return (
    <dl className="zm-value-changes">
      {changes.map(({ name, from, to }) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>
            <span>{from ?? 'none'}</span> → <strong>{to === undefined ? 'not set' : to || '(blank)'}</strong>
          </dd>
        </div>
      ))}
    </dl>
  )
}
