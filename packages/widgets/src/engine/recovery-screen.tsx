/*
 * Draws a modal dialog from what is known of the engine and hands each choice back through `run`.
 * It carries out nothing itself: health, the running action and its message come in as props, and
 * the one state kept here is which choice was pressed once. The ways to recover are offered only
 * while the engine has failed and no action is busy, but the data folder can be opened in every
 * state. Starting fresh, and restoring a backup without a project, take two presses: the first
 * arms the choice, the second runs it.
 */
import type { BackupFile, EngineHealth, RecoveryAction } from '@zelmora/plugin-api'
import { Button } from '@zelmora/ui'
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from 'react'
import type { RecoveryState } from './recovery-state.ts'

interface RecoveryScreenProps {
  appName: string
  note?: string | undefined
  /**
   * While this is undefined, the screen shows the waiting texts, or the working ones if an action
   * is busy.
   */
  health?: EngineHealth | undefined
  /** The action that is running. */
  busy?: RecoveryAction | undefined
  message?: RecoveryState['message']
  run(action: RecoveryAction): void
  /**
   * Without it there is no button to dismiss the screen, and while an action is busy the button is
   * left out too. Escape does not close the dialog either, because of `closedby`.
   */
  onDismiss?: (() => void) | undefined
  dismissLabel?: string | undefined
}

/**
 * Each title is a function, though only one uses the name, so that the screen can call whichever
 * it picks in the same way.
 */
const TEXTS = {
  working: { title: () => 'Starting the engine…', lead: 'This usually takes a few seconds.' },
  fatal: {
    title: (appName: string) => `${appName} could not start its engine`,
    lead: 'The process data could not be opened. Nothing has been deleted. Choose how to continue.',
  },
  waiting: {
    title: () => 'The engine is not responding',
    lead: 'The engine has not answered yet. You can wait, or open the data folder for diagnostics.',
  },
}

/** The recovery screen. It is always light, since whoever stands before it may never have chosen a theme. */
export function RecoveryScreen(props: RecoveryScreenProps) {
  const { appName, note, health, busy, message, run, onDismiss, dismissLabel } = props
  // The dialog's `tabIndex` of -1 lets code focus it without making it a stop for the Tab key.
  const screen = useRef<HTMLDialogElement>(null)
  const title = useId()
  // One value for all choices, so arming one disarms the other.
  const [armed, setArmed] = useState<RecoveryAction>()
  // A modal dialog of the browser lies above every layer, and nothing below it can be operated.
  useLayoutEffect(() => {
    // A dialog is not displayed until it is opened. The layout effect does that before the first
    // paint.
    screen.current?.showModal()
    // The focus must not go to the first button, which a key that is still held down would press.
    screen.current?.focus()
  }, [])
  // Busy comes first: with health 'fatal' and 'retry' running this gives 'working', which takes
  // the choices away so that no second one can be pressed. Missing health, or any state but
  // 'fatal', gives 'waiting'.
  const display = busy ? 'working' : health?.state === 'fatal' ? 'fatal' : 'waiting'
  // An error of nothing but blanks is trimmed to an empty text, and the details are then left out.
  const error = health?.error?.trim()
  return (
    <dialog
      ref={screen}
      className="zm-recovery"
      data-theme="light"
      role="alertdialog"
      aria-labelledby={title}
      closedby="none"
      tabIndex={-1}
    >
      <div className="card">
        {display === 'fatal' ? <span className="sign">!</span> : <span className="zm-spin" />}
        <h1 id={title}>{TEXTS[display].title(appName)}</h1>
        <p>{TEXTS[display].lead}</p>
        {note && <p>{note}</p>}
        {error && (
          <details>
            <summary>Details</summary>
            <pre>{error}</pre>
          </details>
        )}
        {display === 'fatal' && <RecoveryChoices health={health} run={run} armed={armed} arm={setArmed} />}
        <footer>
          <Button variant="link" onClick={() => run('openDataFolder')}>
            Open data folder
          </Button>
          {health?.dataDir && (
            <span className="path" title={health.dataDir}>
              {health.dataDir}
            </span>
          )}
          {onDismiss && !busy && (
            <Button variant="link" className="dismiss" onClick={onDismiss}>
              {dismissLabel}
            </Button>
          )}
        </footer>
        {message && (
          <p role="status" className={message.ok ? 'ok' : 'failed'}>
            {message.text}
          </p>
        )}
      </div>
    </dialog>
  )
}

interface RecoveryChoicesProps extends Pick<RecoveryScreenProps, 'health' | 'run'> {
  /** The action whose button was pressed once. It runs when the button is pressed again. */
  armed: RecoveryAction | undefined
  arm(action: RecoveryAction): void
}

function RecoveryChoices({ health, run, armed, arm }: RecoveryChoicesProps) {
  // Only the first backup is described and offered, and `run` is told just the action, not which
  // backup. With no health or an empty list this is undefined, which disables the restore button.
  const backup = health?.backups[0]
  // The button that confirms has a key of its own, and so is another button: a double press does not confirm.
  return (
    <div className="choices">
      {armed === 'restoreBackup' && backup && !backup.project ? (
        <Choice
          key="confirm restore"
          danger
          label="Confirm restore"
          explanation="This backup has no project to run. Without accounts, the station is open to whoever uses it next."
          onClick={() => run('restoreBackup')}
        />
      ) : (
        <Choice
          label="Restore last backup"
          explanation={backup ? backupText(backup) : 'No backup available yet'}
          disabled={!backup}
          onClick={() => (backup?.project ? run('restoreBackup') : arm('restoreBackup'))}
        />
      )}
      {armed === 'startFresh' ? (
        <Choice
          key="confirm start"
          danger
          label="Confirm start fresh"
          explanation="Users, audit trail, alarm journal and the station's own recipes start empty. The old file is kept in the data folder."
          onClick={() => run('startFresh')}
        />
      ) : (
        <Choice
          label="Start fresh"
          explanation="Empty user list; the next deploy brings the users"
          onClick={() => arm('startFresh')}
        />
      )}
      <Choice
        label="Try again"
        explanation="Restart the engine without changes"
        onClick={() => run('retry')}
      />
    </div>
  )
}

interface ChoiceProps {
  label: string
  explanation: ReactNode
  danger?: boolean
  disabled?: boolean
  onClick(): void
}

/**
 * Whatever is not taken out here, now `disabled` and `onClick`, goes straight onto the button
 * element. A new prop that is not a button attribute must be taken out by name.
 */
function Choice({ label, explanation, danger, ...rest }: ChoiceProps) {
  return (
    <button type="button" className={danger ? 'danger' : ''} {...rest}>
      <strong>{label}</strong>
      <span>{explanation}</span>
    </button>
  )
}

/**
 * The size is divided by 1024, rounded, and never shown below 1: 300 gives 1 KB and 10,240 gives
 * 10 KB. The date follows the browser's own locale.
 */
function backupText({ mtime, project, size }: BackupFile): string {
  const written = new Date(mtime).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
  return `${project?.name ?? 'No project'} · ${written} · ${Math.max(1, Math.round(size / 1024))} KB`
}
