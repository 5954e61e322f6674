/*
 * Draws the station's password key and the list of connection passwords, and lets both be
 * replaced. useSealIdentity fetches the key's identity, which KeychainBanner and SealKeyCard
 * receive as a prop rather than asking for it themselves. ConnectionPasswordsCard polls its own
 * list of references, names their users through secretUsers and opens PasswordDialog for one
 * reference at a time. A new password goes to the engine by `secrets.set`; after that the dialog
 * closes and the list is polled again. Both polls build `keyCount` into their question, so a
 * caller gets fresh answers by passing a different number.
 */
import type { SealIdentity, SecretsStatus } from '@zelmora/plugin-api'
import { type Project, SECRET_VALUE_MAX } from '@zelmora/project-schema'
import { Button, confirmDialog, Dialog, EmptyState, Field, Input } from '@zelmora/ui'
import { useEngine } from '@zelmora/widgets'
import KeyRound from 'lucide-react/icons/key-round'
import Lock from 'lucide-react/icons/lock'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import { type FormEvent, useState } from 'react'
import { host, ipcError, saveOrTell } from '../host.ts'
import { engNotice } from '../notices.ts'
import { fmtDateTime, usePoll, useRt } from '../page-context.ts'
import { Card } from './card.tsx'
import './keys-and-remote.css'

/** The station's password key, for engineers; asked for again whenever `keyCount` changes. */
export function useSealIdentity(keyCount = 0): SealIdentity | null {
  const { session, can } = useRt()
  const isEngineer = can('engineer')
  // Null stands for three cases here: no answer yet, a failed call, and a user who is not an
  // engineer. Callers cannot tell them apart and simply draw nothing.
  const { answer = null } = usePoll({
    question: `${keyCount} ${session?.user} ${isEngineer}`,
    // The user and the role are part of the question above, so a login or logout changes it and
    // one user's answer is not kept for the next. Without the engineer role the station is not
    // called at all.
    ask: async (call) => (isEngineer ? call('station.identity').catch(() => null) : null),
  })
  return answer
}

interface IdentityProps {
  identity: SealIdentity | null
}

export function KeychainBanner({ identity }: IdentityProps) {
  // The other states, and an identity that is still null, draw no banner. SealKeyCard shows the
  // same warning text in its footer, since such a key does not count as protected there.
  if (identity?.state !== 'key_unavailable') return null
  return (
    <p role="alert" className="zm-keychain-banner">
      <TriangleAlert aria-hidden size={18} />
      {identity.warning}
    </p>
  )
}

const RESET_QUESTION = {
  title: 'Unpair and reset the password key?',
  message:
    'Kits and passwords sealed for the old key will no longer open here. The station is unpaired, its stored ' +
    'connection passwords are kept in a backup file and must be set again. Pair again and rebuild kits.',
  confirmLabel: 'Unpair and reset key',
  danger: true,
}

export function SealKeyCard({ identity, onReset }: IdentityProps & { onReset(): void }) {
  const [busy, setBusy] = useState(false)
  // State 'none' hides the whole card. A station in another state but without a fingerprint still
  // gets the card, with a sentence in place of the fingerprint and the reset button below it.
  if (!identity || identity.state === 'none') return null
  const { publicKey, fingerprint, storage, state, warning } = identity
  // Both conditions are needed: a key stored in the OS keychain that is not in state 'ok' falls
  // through to the station's warning text, not to the lock icon.
  const isProtected = storage === 'os-keychain' && state === 'ok'
  // The reset unpairs the station and makes its stored passwords unreadable, so nothing happens
  // unless the dialog answers exactly 'confirm'. `busy` is set after the question, which leaves
  // the button unlocked if the user backs out.
  const reset = async () => {
    if ((await confirmDialog(RESET_QUESTION)) !== 'confirm') return
    setBusy(true)
    try {
      await host().resetSealKey()
      const next = 'Pair this station again and give the new key to whoever builds its deploy kits.'
      engNotice('ok', 'New password key made', next)
      // Called after a successful reset and not after a failed one, so the owner can fetch the new
      // identity. This card does not change `identity` itself.
      onReset()
    } catch (failure) {
      engNotice('err', 'Seal key', ipcError(failure))
    }
    // Reached on success and on failure alike, because the catch above swallows the error. The
    // card may stay on screen either way, and its button must work again.
    setBusy(false)
  }
  return (
    <Card
      className="zm-seal-key"
      title="Password key"
      note="Opens the connection passwords sent to this station (seal key)"
      half
      actions={
        publicKey && (
          <>
            <Button onClick={() => copyKey(publicKey)}>Copy key</Button>
            <Button onClick={() => saveKey(publicKey, fingerprint)}>Save key to file…</Button>
          </>
        )
      }
    >
      <div className="body">
        {fingerprint ? (
          <p>
            <span className="note">Fingerprint</span>
            <code className="fingerprint">{fingerprint}</code>
          </p>
        ) : (
          <p>This station has no password key yet.</p>
        )}
        <p className="note">
          Give this key to whoever builds deploy kits for this station. It can only lock passwords for this
          station, not open them. When you approve this station in your Zelmora account, check that it shows
          the same fingerprint.
        </p>
        <footer>
          <p className={isProtected ? 'note' : 'zm-cause'}>
            {isProtected && <Lock aria-hidden size={16} />}
            {isProtected ? 'Private key protected by the OS keychain' : warning}
          </p>
          <Button variant="danger" disabled={busy} onClick={reset}>
            Unpair and reset key…
          </Button>
        </footer>
      </div>
    </Card>
  )
}

async function copyKey(publicKey: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(publicKey)
    // Inside the try, after the await, so that the notice appears only once the clipboard has
    // taken the text.
    engNotice('ok', 'Password key copied')
  } catch {
    // The clipboard cannot be used, but the key can still be saved to a file.
  }
}

async function saveKey(publicKey: string, fingerprint: string | undefined): Promise<void> {
  const path = await saveOrTell((host) =>
    host.saveFile({
      name: `seal-key-${fingerprint}.txt`,
      content: `${publicKey}\n`,
      filters: [{ name: 'Text', extensions: ['txt'] }],
    }),
  )
  // Without a path nothing was saved, so no success is told.
  if (path) engNotice('ok', 'Password key saved', path)
}

type SecretRefStatus = SecretsStatus['refs'][number]

export function ConnectionPasswordsCard({ keyCount }: { keyCount: number }) {
  const { project } = useRt()
  // Holds the reference whose password is being set, or null while no dialog is open. Closing
  // unmounts PasswordDialog, so a typed password does not survive into the next opening.
  const [editing, setEditing] = useState<string | null>(null)
  const { answer: secrets, refresh } = usePoll({
    question: String(keyCount),
    follows: project,
    ask: (call) => call('secrets.status').catch(() => null),
  })
  // Covers the time before the first answer as well as a failed call, which the poll turns into
  // null. An answer with no references is different: it draws the card with its empty state.
  if (!secrets) return null
  const { available, refs } = secrets
  // An unset password counts as missing only if something uses it. With one reference set, one
  // unset and used by 'plc', and one unset with no users, the count is 1; the last one shows a
  // plain 'Not set' without the warning icon. The table finds these rows with `includes`, which
  // works because filter keeps the same objects.
  const missing = refs.filter((ref) => !ref.set && secretUsers(ref, project).length > 0)
  return (
    <Card
      className="zm-passwords"
      title="Connection passwords"
      note="On this station, encrypted. Never in the project."
      missing={missing.length}
      half
    >
      {!available && (
        <p className="zm-cause">
          Passwords are not available until the OS keychain unlocks this station's keys.
        </p>
      )}
      {refs.length === 0 ? (
        <EmptyState icon={<KeyRound aria-hidden size={20} />} title="No connection passwords">
          The running project uses no connection or database passwords.
        </EmptyState>
      ) : (
        <table className="zm-table">
          <thead>
            <tr>
              <th>Reference</th>
              <th>Used by</th>
              <th>Status</th>
              <th className="act" />
            </tr>
          </thead>
          <tbody>
            {refs.map((ref) => (
              <tr key={ref.ref}>
                <td className="wrap">
                  <span className="zm-mono">{ref.ref}</span>
                </td>
                <td className="wrap">
                  <UsedByCell r={ref} project={project} />
                </td>
                <td className="wrap">
                  {ref.set ? (
                    `Set${ref.at ? ` · ${fmtDateTime(Date.parse(ref.at))}` : ''}`
                  ) : missing.includes(ref) ? (
                    <strong className="unset">
                      <TriangleAlert aria-hidden size={14} /> Not set
                    </strong>
                  ) : (
                    'Not set'
                  )}
                </td>
                <td className="act">
                  <Button size="sm" disabled={!available} onClick={() => setEditing(ref.ref)}>
                    Set…
                  </Button>
                </td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
      {editing !== null && (
        <PasswordDialog name={editing} onClose={() => setEditing(null)} onSaved={refresh} />
      )}
    </Card>
  )
}

interface UsersProps {
  r: SecretRefStatus
  project: Project | null
}

function UsedByCell({ r, project }: UsersProps) {
  const users = secretUsers(r, project)
  return users.length > 0 ? users.join(', ') : <span className="note">Not used by the running project</span>
}

/**
 * The connections and databases that use a password: by their names in the running project, or by id where that has
 * them no longer.
 */
export function secretUsers(r: SecretRefStatus, project: Project | null): string[] {
  // Falls back to the id in each case where no name can be found: no project, no such list in it,
  // or no entry with that id.
  const nameIn = (list: readonly { id: string; name: string }[] | undefined, id: string) =>
    list?.find((item) => item.id === id)?.name ?? id
  // Connections come first, then databases, each in the order the station reports. The 'Database '
  // prefix keeps a database apart from a connection of the same name. `usedByDatabases` may be
  // absent and then adds nothing.
  return [
    ...r.usedBy.map((id) => nameIn(project?.connections, id)),
    ...(r.usedByDatabases ?? []).map((id) => `Database ${nameIn(project?.databases, id)}`),
  ]
}

interface PasswordDialogProps {
  name: string
  onClose(): void
  onSaved(): void
}

function PasswordDialog({ name, onClose, onSaved }: PasswordDialogProps) {
  const client = useEngine()
  const [value, setValue] = useState('')
  const [error, setError] = useState<string>()
  const [busy, setBusy] = useState(false)
  const save = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    // The save button already covers `busy` and the empty value, but not an absent client; in that
    // case nothing is sent and the dialog stays open. The value is not trimmed, so spaces count as
    // part of a password.
    if (!client || busy || value === '') return
    setBusy(true)
    setError(undefined)
    try {
      await client.call('secrets.set', { ref: name, value })
      engNotice('ok', 'Password saved', `${name}: connections and databases that use it restarted.`)
      // `busy` stays true on this path, because closing removes the dialog. The refresh afterwards
      // makes the table show the new status.
      onClose()
      onSaved()
    } catch (failure) {
      setError(ipcError(failure))
      // The dialog stays open after a failure with the typed value still in place, so the user can
      // read the error and try again.
      setBusy(false)
    }
  }
  // While a save is running, Cancel is disabled and `onOpenChange` is ignored, so the dialog
  // cannot be dismissed before the result is known.
  return (
    <Dialog
      open
      onOpenChange={() => !busy && onClose()}
      title={`Password for ${name}`}
      description="Stored on this station, encrypted. Not in the project; kept across updates."
    >
      <form className="zm-text-dialog" onSubmit={save}>
        <Field label="Password" error={error && <span role="alert">{error}</span>}>
          <Input
            type="password"
            autoComplete="new-password"
            maxLength={SECRET_VALUE_MAX}
            value={value}
            onChange={(event) => setValue(event.currentTarget.value)}
          />
        </Field>
        <footer>
          <Button variant="ghost" size="lg" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button type="submit" variant="primary" size="lg" disabled={busy || value === ''}>
            Save password
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}
