import { Button, useFocusReturn, ZelmoraLogo } from '@zelmora/ui'
import { LoginFormView } from '@zelmora/widgets'
import { type MouseEvent, useEffect, useRef } from 'react'
import './shell.css'

/**
 * Pressing a button leaves the focus in the field that has it. The on-screen keyboard then stays open for whoever has
 * to type again.
 */
function keepFocus(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault()
}

const RECORDED = 'Your actions are recorded in the audit trail.'

interface SystemLoginProps {
  /** The name of whoever is signed in and may open no screen. */
  user: string | undefined
  /** Absent where that user may not open the console. */
  openConsole: (() => void) | undefined
}

/** Fills the window while its session may not see the process. */
export function SystemLogin({ user, openConsole }: SystemLoginProps) {
  return (
    <main className="zm-system-login">
      <div className="column">
        <ZelmoraLogo size={36} />
        <strong>Zelmora Runtime</strong>
        <h1>{user ? `${user} may open no screen` : 'Sign in to continue'}</h1>
        <p>
          {user
            ? 'Sign in as somebody else to view the process.'
            : 'This station requires a login to view the process.'}
        </p>
        {openConsole && (
          <Button size="xl" className="console" onClick={openConsole}>
            Open station console
          </Button>
        )}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: it only leaves the focus where it is */}
        <div className="zm-login-card" onMouseDown={keepFocus}>
          <LoginFormView title="" subtitle={RECORDED} />
        </div>
      </div>
    </main>
  )
}

interface LoginSheetProps {
  reason?: string | undefined
  onClose(): void
}

/** The sign-in over whatever the window shows. */
export function LoginSheet({ reason, onClose }: LoginSheetProps) {
  useFocusReturn()
  const close = useRef(onClose)
  useEffect(() => {
    close.current = onClose
  })
  useEffect(() => {
    // Seen before all other listeners: a popup of the screen below must not take the key as well.
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      close.current()
    }
    addEventListener('keydown', onKeyDown, true)
    return () => removeEventListener('keydown', onKeyDown, true)
  }, [])
  return (
    <div
      className="zm-scrim zm-login-sheet"
      onPointerDown={(event) => {
        if (event.target === event.currentTarget) onClose()
      }}
    >
      <div
        className="zm-login-card"
        role="dialog"
        aria-modal="true"
        aria-label="Sign in"
        onMouseDown={keepFocus}
      >
        {reason && <p className="reason">{reason}</p>}
        <LoginFormView title="Sign in" subtitle={RECORDED} onDone={onClose} onCancel={onClose} />
      </div>
    </div>
  )
}
