import CircleCheck from 'lucide-react/icons/circle-check'
import CircleX from 'lucide-react/icons/circle-x'
import Info from 'lucide-react/icons/info'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import X from 'lucide-react/icons/x'
import { useSyncExternalStore } from 'react'
import { Button } from './buttons.tsx'
import { dismissToast, onToasts, shownToasts } from './toast-store.ts'

const ICONS = { ok: CircleCheck, err: CircleX, warn: TriangleAlert, info: Info }

/** Draws the toasts. The attributes `data-toasts` and `data-login` of the body place them. */
export function Toaster() {
  const toasts = useSyncExternalStore(onToasts, shownToasts)
  return (
    <div className="zm-toasts" role="status" aria-live="polite">
      {toasts.map(({ id, kind, title, desc, action, testId }) => {
        const Icon = ICONS[kind]
        return (
          // Wherever it is pressed: it may cover what somebody needs at once.
          // biome-ignore lint/a11y: its button does the same for the keyboard
          <div key={id} className={`zm-toast ${kind}`} data-testid={testId} onClick={() => dismissToast(id)}>
            <Icon aria-hidden size={18} />
            <div className="text">
              <strong>{title}</strong>
              {desc && <p>{desc}</p>}
              {action && (
                <Button size="sm" onClick={action.onClick}>
                  {action.label}
                </Button>
              )}
            </div>
            <button type="button" className="zm-icon-btn sm" aria-label="Dismiss">
              <X aria-hidden size={14} />
            </button>
          </div>
        )
      })}
    </div>
  )
}
