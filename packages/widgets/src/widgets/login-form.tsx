/*
 * Lets a user sign in with a username and a password or PIN, and shows who is signed in once there
 * is a session. The widget picks between the signed-in panel and the form, and the form can also
 * be used without the widget, with its own heading, brand and callbacks. A submit passes the typed
 * values and an abort signal to the system API, then either reports completion or turns the
 * failure into readable text. The secret is emptied after each attempt, whatever its outcome.
 */
import { fmtLocalMoment, type Project } from '@zelmora/project-schema'
import { Button, classes, Field, Input } from '@zelmora/ui'
import { LogInIcon } from 'lucide-react'
import Lock from 'lucide-react/icons/lock'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { P, type WidgetDef } from './shared/definition.ts'
import { ControlBox } from './shared/frames.tsx'
import './login-form.css'

export const loginForm: WidgetDef = {
  type: 'core.loginForm',
  name: 'Login form',
  category: 'Controls',
  icon: LogInIcon,
  size: [360, 300],
  scaleWithBox: true,
  description: 'Username, password, or PIN. Sign-in follows the login policy screen once.',
  props: [
    { key: 'title', label: 'Title', kind: 'text', default: 'Sign in' },
    {
      key: 'subtitle',
      label: 'Subtitle',
      kind: 'text',
      default: 'Your actions are recorded in the audit trail.',
    },
  ],
  binds: [],
  render: LoginForm,
}

function LoginForm(ctx: WidgetCtx) {
  const system = useSystem()
  // Outside live mode the session is ignored, so the editor shows the form even while its own user
  // is signed in.
  const session = ctx.mode === 'live' ? system?.session : undefined
  return (
    <ControlBox className="hmi-login">
      {session?.user ? (
        <div className="signed-in">
          <p>
            Signed in as <strong>{session.displayName || session.user}</strong>
          </p>
          <Button size="xl" onClick={() => system?.run({ type: 'logout' })}>
            Sign out
          </Button>
        </div>
      ) : (
        <LoginFormView
          design={ctx.mode !== 'live'}
          title={String(P<unknown>(ctx, 'title', 'Sign in'))}
          subtitle={String(P<unknown>(ctx, 'subtitle', ''))}
          policy={policyLabel(ctx.project)}
        />
      )}
    </ControlBox>
  )
}

interface LoginFormViewProps {
  /** An empty title draws no heading. */
  title?: string | undefined
  /**
   * Left out or empty, it draws no paragraph.
   */
  subtitle?: string | undefined
  /** The name of the screen that opens after the sign-in. Absent for the one that the project names. */
  policy?: string | undefined
  /** Drawn above the heading. */
  brand?: ReactNode
  /** Offers a sign-in by PIN even before the host does. */
  pin?: boolean | undefined
  /** Whether the form is only shown, as on the editor's canvas. */
  design?: boolean | undefined
  /**
   * Runs after the login promise has resolved, not after a failed attempt.
   */
  onDone?: (() => void) | undefined
  /**
   * Without it the form has no Cancel button.
   */
  onCancel?: (() => void) | undefined
}

interface LoginError {
  text: string
  /** The account is locked for now, whatever is typed. */
  locked: boolean
}

/** The sign-in itself, for screens, sheets and the station's first page. */
export function LoginFormView(props: LoginFormViewProps) {
  // The default title applies only to undefined. An empty string is kept, which is how a caller
  // hides the heading.
  const { title = 'Sign in', subtitle, brand, design = false, onDone, onCancel } = props
  const system = useSystem()
  // A policy given by the caller wins even when it is empty, and an empty one hides the "After
  // sign-in" line. Only undefined falls back to the project's login settings.
  const policy = (props.policy ?? policyLabel(system?.project)).trim()
  const [username, setUsername] = useState('')
  const [secret, setSecret] = useState('')
  const [error, setError] = useState<LoginError>()
  const [isBusy, setIsBusy] = useState(false)
  const [wantsPin, setWantsPin] = useState(false)
  const offersPin = props.pin === true || system?.loginPin !== undefined
  // Derived and not stored, so that the form returns to the password field by itself if PIN
  // sign-in stops being offered while it is chosen.
  const isPin = offersPin && wantsPin
  // The username is compared untrimmed, so a single space counts as filled in.
  const canSubmit = !design && !isBusy && username !== '' && secret !== ''
  const gone = useGone()

  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    // Repeats the button's condition for submits that come another way, and does nothing when
    // there is no system to sign in to.
    if (!canSubmit || !system) return
    setIsBusy(true)
    setError(undefined)
    try {
      // The signal is fetched at the moment of the call, because it does not exist until the
      // component has mounted.
      if (!isPin) await system.login(username, secret, gone())
      else if (system.loginPin) await system.loginPin(username, secret, gone())
      else throw new Error('PIN sign-in is not available')
      onDone?.()
    } catch (failure) {
      // Also receives the error thrown above when a PIN is offered by the caller but the host has
      // no PIN login.
      setError(loginError(failure))
    } finally {
      // Success and failure both end here. The username stays, so that a retry needs only the
      // secret.
      setSecret('')
      setIsBusy(false)
    }
  }
  // Drops the typed secret and the old error, since neither belongs to the other kind of sign-in.
  // Otherwise letters of a password could remain in the digits-only PIN field.
  const switchMode = () => {
    setWantsPin(!isPin)
    setSecret('')
    setError(undefined)
  }

  return (
    <form className="zm-login" onSubmit={submit}>
      {brand}
      {title && (
        <h2>
          <Lock aria-hidden size={18} strokeWidth={1.75} />
          {title}
        </h2>
      )}
      {subtitle && <p>{subtitle}</p>}
      {policy && <p>After sign-in: {policy}</p>}
      <Field label="Username">
        <Input
          value={username}
          onChange={(event) => setUsername(event.currentTarget.value)}
          name="username"
          autoCapitalize="none"
          autoFocus={!design}
          disabled={design}
        />
      </Field>
      <div className="secret">
        <Field label={isPin ? 'PIN' : 'Password'}>
          <Input
            // A new field for each kind, so that no password manager takes a PIN for a password.
            key={isPin ? 'pin' : 'password'}
            type="password"
            value={secret}
            disabled={design}
            {...(isPin
              ? {
                  onChange: (event) => setSecret(pinDigits(event.currentTarget.value)),
                  inputMode: 'numeric',
                  'data-osk': 'numeric',
                }
              : { onChange: (event) => setSecret(event.currentTarget.value) })}
          />
        </Field>
        {offersPin && (
          <Button variant="link" className="mode" disabled={design} onClick={switchMode}>
            {isPin ? 'Password' : 'PIN'}
          </Button>
        )}
      </div>
      {error && (
        <p className={classes('error', error.locked && 'locked')} role="alert">
          <TriangleAlert aria-hidden size={16} />
          {error.text}
        </p>
      )}
      <footer>
        {onCancel && (
          <Button size="xl" onClick={onCancel}>
            Cancel
          </Button>
        )}
        <Button type="submit" variant="primary" size="xl" disabled={!canSubmit}>
          {isBusy ? 'Signing in…' : 'Sign in'}
        </Button>
      </footer>
    </form>
  )
}

/** Answers a signal that is aborted once the component is no longer shown. */
function useGone(): () => AbortSignal | undefined {
  // A ref keeps the controller across renders without causing one.
  const life = useRef<AbortController>(undefined)
  // Each mount makes its own controller. One made during render would stay aborted if React ran
  // the cleanup and then the effect again, as Strict Mode does.
  useEffect(() => {
    const controller = new AbortController()
    life.current = controller
    return () => controller.abort()
  }, [])
  return () => life.current?.signal
}

const PIN_DIGITS = 8

/**
 * Removes everything but digits before cutting, so separators do not use up the length: "12-34
 * 567890" becomes "12345678".
 */
function pinDigits(text: string): string {
  return text.replace(/\D/g, '').slice(0, PIN_DIGITS)
}

/** The name of the screen that opens after a sign-in. */
export function policyLabel(project: Project | undefined): string {
  // A blank id counts as none. An id that matches no screen, or a screen without a name, is shown
  // as the id itself.
  const id = project?.settings.login?.afterLogin?.trim()
  return (id && project?.screens.find((screen) => screen.id === id)?.name) || id || ''
}

/**
 * Has no global flag, so only the first time in a message is converted.
 */
const UTC_TIME = /\d{4}-\d\d-\d\dT[\d:.]+Z/

/** The text for a failed sign-in. The engine tells times in UTC, but people read them on the clock beside the form. */
export function loginError(failure: unknown, now = Date.now()): LoginError {
  // Accepts whatever was thrown. A plain string has no message property and becomes the text
  // itself, and null does not break the destructuring.
  const { code, message } = (failure ?? {}) as { code?: unknown; message?: unknown }
  const text = String(message ?? failure).replace(UTC_TIME, (time) => fmtLocalMoment(Date.parse(time), now))
  // Either the error code or the word in the message is enough.
  const locked = code === 'locked' || /locked/i.test(text)
  // A "too many" message keeps its wording but is still marked as locked.
  if (!locked || /too many/i.test(text)) return { text, locked }
  // Puts the state first without saying it twice: "Account locked until 10:00" becomes "Account
  // locked. Locked until 10:00".
  return { text: `Account locked. ${text.replace(/^account locked/i, 'Locked')}`, locked }
}
