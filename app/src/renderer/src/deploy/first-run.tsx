/*
 * Offers two ways to bring a first project onto the station, from a file or through a paired
 * account, with the result of a machine check below them. The file side only hands over to the
 * deploy dialog's context. The account side draws itself from a single remote state, which is
 * replaced both by what the host reports and by the answers to the actions started here. The key
 * fingerprint and the machine check come from the engine client instead, and are asked for again
 * whenever that client changes.
 */
import type { SelfTest } from '@zelmora/plugin-api'
import { Button, classes, ZelmoraLogo } from '@zelmora/ui'
import { useEngine } from '@zelmora/widgets'
import CircleCheck from 'lucide-react/icons/circle-check'
import Cloud from 'lucide-react/icons/cloud'
import CloudDownload from 'lucide-react/icons/cloud-download'
import Download from 'lucide-react/icons/download'
import PackageOpen from 'lucide-react/icons/package-open'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import { type ReactNode, useEffect, useState } from 'react'
import type { HostApi, RemoteState } from '../../../shared/host-api.ts'
import { host, ipcError } from '../host.ts'
import { notify } from '../notices.ts'
import { pairLabel } from '../station-texts.ts'
import { useDeploy } from './deploy-dialog.tsx'
import { PairingCode, STATE_LABEL, useRemote } from './pairing.tsx'
import { ValueChanges } from './value-changes.tsx'
import './first-run.css'

interface FirstRunProps {
  /**
   * Disables the button that opens a file dialog and turns the pairing link into plain text; the
   * drop zone stays as it is.
   */
  kiosk: boolean
  /**
   * When undefined or empty, the separating dot is left out together with the name.
   */
  hostname?: string | undefined
}

/** Fills the window while the station has neither a project nor an account. */
export function FirstRun({ kiosk, hostname }: FirstRunProps) {
  return (
    <main className="zm-first-run" data-testid="first-run">
      <ZelmoraLogo size={36} />
      <h1>Set up this station</h1>
      <p>
        Everything it runs comes from Zelmora Studio: the project, its users and their passwords. Nothing is
        set up here.
        {hostname && (
          <>
            {' · '}
            <span className="zm-mono">{hostname}</span>
          </>
        )}
      </p>
      <div className="ways">
        <FromFile kiosk={kiosk} />
        <FromAccount kiosk={kiosk} />
      </div>
      <StationCheck />
    </main>
  )
}

function FromFile({ kiosk }: { kiosk: boolean }) {
  // Can be empty, in which case the button below stays disabled.
  const deploy = useDeploy()
  // Drives the highlight only. A drop has to clear it as well, because the browser sends no
  // dragleave after a drop.
  const [over, setOver] = useState(false)
  return (
    <section>
      <h2>
        <Download aria-hidden size={18} /> From a file
      </h2>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the whole window takes the drop; this only shows where */}
      <div
        className={classes('drop', over && 'over')}
        onDragEnter={() => setOver(true)}
        onDragLeave={(event) => {
          // Moving from the zone onto its own icon or text also fires dragleave, so the highlight
          // goes only when the element being entered lies outside. When the pointer leaves the
          // window, relatedTarget is null, which contains() answers with false, and the highlight
          // is cleared.
          if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
        }}
        onDrop={() => setOver(false)}
        data-testid="first-run-drop"
      >
        <PackageOpen aria-hidden size={48} strokeWidth={1.25} />
        <strong>Drop the .zmdeploy file here</strong>
        <p>or double-click it on this station</p>
      </div>
      <Button
        variant="primary"
        disabled={kiosk || !deploy}
        onClick={() => deploy?.pick()}
        data-testid="first-run-open"
      >
        <PackageOpen aria-hidden size={16} />
        Open the file from Zelmora Studio
      </Button>
      <p className="hint">
        {kiosk
          ? 'File dialogs are off on a kiosk station: double-click the file or drop it here, or pair the station.'
          : 'In Zelmora Studio choose Deploy to a station…, then Download for USB, and bring the file here.'}
      </p>
    </section>
  )
}

const tellPairing = (message: string) => notify('err', 'Pairing', message)

function FromAccount({ kiosk }: { kiosk: boolean }) {
  const [remote, setRemote] = useRemote()
  const [busy, setBusy] = useState(false)
  const fingerprint = useSealFingerprint()
  // Shared path of pairing, cancelling and installing: the state that the host answers replaces
  // the shown one, so the section changes at once. After a failure the old state stays and a
  // notice appears.
  const run = async (request: (remote: HostApi['remote']) => Promise<RemoteState>) => {
    setBusy(true)
    try {
      // host() throws outside the application; calling it inside the try turns that into a notice
      // too.
      setRemote(await request(host().remote))
    } catch (failure) {
      tellPairing(ipcError(failure))
    }
    // Reached after success and failure alike, since the catch does not rethrow; otherwise the
    // buttons would stay disabled after an error.
    setBusy(false)
  }
  // The four conditions exclude each other: state unknown, paired, pairing under way, neither.
  // Being paired wins over a pairing that is still present.
  return (
    <section>
      <h2>
        <CloudDownload aria-hidden size={18} /> From your Zelmora account
      </h2>
      {!remote && <Middle>Remote publish is starting…</Middle>}
      {remote?.paired && (
        <Paired remote={remote} busy={busy} onInstall={() => run((remote) => remote.install())} />
      )}
      {remote && !remote.paired && remote.pairing && (
        <PairingCode
          prefix="first-run"
          pairing={remote.pairing}
          linkOpens={!kiosk}
          sealFingerprint={fingerprint}
          onCancel={() => run((remote) => remote.pairCancel())}
          onError={tellPairing}
        />
      )}
      {remote && !remote.paired && !remote.pairing && (
        <>
          <Middle problem={remote.lastPoll?.error}>
            Pair the station once; then publish every release from Studio with one click. Passwords arrive
            sealed for this station.
          </Middle>
          <Button
            variant="primary"
            disabled={busy}
            onClick={() => run((remote) => remote.pairStart())}
            data-testid="first-run-pair"
          >
            <Cloud aria-hidden size={16} />
            {pairLabel(remote.serverUrl)}
          </Button>
        </>
      )}
    </section>
  )
}

/** The contents of the side opposite the drop zone. */
function Middle({ children, problem }: { children: ReactNode; problem?: string | undefined }) {
  return (
    <div className="middle">
      <CloudDownload aria-hidden size={48} strokeWidth={1.25} />
      {problem && (
        <p role="alert" className="refusal">
          {problem}
        </p>
      )}
      <p>{children}</p>
    </div>
  )
}

interface PairedProps {
  remote: RemoteState
  busy: boolean
  /**
   * Returns nothing to wait for: the caller's run handles failures and reports progress through
   * busy.
   */
  onInstall(): void
}

function Paired({ remote: { name, release }, busy, onInstall }: PairedProps) {
  // Only these two states leave something to do here, and a failed install can be started again. A
  // scheduled release, for example, shows its status line but neither value changes nor button.
  // Without a release this is false, so the uses below may read its fields.
  const canInstall = release?.state === 'awaiting-confirmation' || release?.state === 'failed'
  return (
    <div className="paired" data-testid="first-run-paired">
      <strong>Paired as {name}</strong>
      <p>
        In Zelmora Studio choose Deploy to a station…, then Publish to {name}. The first release installs by
        itself once the station's key is confirmed in your account.
      </p>
      {release && (
        <p className="release" data-testid="first-run-release">
          Release {release.version}: {STATE_LABEL[release.state] ?? release.state}
          {release.message && ` (${release.message})`}
        </p>
      )}
      {canInstall && release.siteValues && release.siteValues.length > 0 && (
        <ValueChanges changes={release.siteValues} />
      )}
      {canInstall && (
        <Button variant="primary" disabled={busy} onClick={onInstall} data-testid="first-run-install">
          Install now
        </Button>
      )}
    </div>
  )
}

/**
 * Stays undefined without a client, before the answer, when the identity is not ok and when the
 * first call fails; the pairing view then leaves out the key comparison.
 */
function useSealFingerprint(): string | undefined {
  const client = useEngine()
  const [fingerprint, setFingerprint] = useState<string>()
  useEffect(() => {
    client?.call('station.identity').then(
      (identity) => setFingerprint(identity.state === 'ok' ? identity.fingerprint : undefined),
      () => {},
    )
  }, [client])
  return fingerprint
}

/** Whether everything that a station needs of its machine works. Details of a failure are in the system log only. */
function StationCheck() {
  const client = useEngine()
  // Undefined while the check runs; 'failed' means that the call itself failed, as opposed to a
  // SelfTest whose ok is false.
  const [result, setResult] = useState<SelfTest | 'failed'>()
  useEffect(() => {
    client?.call('station.selfTest').then(setResult, () => setResult('failed'))
  }, [client])
  // The string has to be ruled out before ok is read, as only a SelfTest has that field.
  const state = !result ? 'running' : result !== 'failed' && result.ok ? 'ok' : 'failed'
  // Empty when the call failed, which gives the text without a list. With sqlite and driverHost
  // false it reads "Station check failed: database, driver host. See the system log."
  const failed = result && result !== 'failed' ? failedParts(result) : []
  const texts = {
    running: 'Checking this station…',
    ok: 'Station check passed: password hashing, database and driver host work on this machine.',
    failed: `Station check failed${failed.length > 0 ? `: ${failed.join(', ')}` : ''}. See the system log.`,
  }
  return (
    <p className="check" data-testid="station-check" data-state={state}>
      {CHECK_MARKS[state]}
      {texts[state]}
    </p>
  )
}

/**
 * Looked up with the same state as the texts in StationCheck, so a new state needs an entry in
 * both.
 */
const CHECK_MARKS = {
  running: <i className="zm-spin" />,
  ok: <CircleCheck aria-hidden size={18} />,
  failed: <TriangleAlert aria-hidden size={18} />,
}

/**
 * Goes by the three flags and not by ok, so the list can be empty even for a failed check.
 */
function failedParts({ argon2, sqlite, driverHost }: SelfTest): string[] {
  return [
    ...(argon2 ? [] : ['password hashing']),
    ...(sqlite ? [] : ['database']),
    ...(driverHost ? [] : ['driver host']),
  ]
}
