import { Mark } from '@zelmora/ui'
import './shell/shell.css'

/**
 * Shown until the window has anything else to show. The page itself draws the same mark at the same place before any
 * script runs.
 */
export function Boot({ children }: { children?: string }) {
  return (
    <main className="zm-boot">
      <Mark size={48} keyline />
      <p role="status" aria-label={children ? undefined : 'Starting'}>
        <span className="zm-spin" />
        {children}
      </p>
    </main>
  )
}
