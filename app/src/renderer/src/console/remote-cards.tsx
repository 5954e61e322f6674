/*
 * Shows the station's pairing with the publishing platform, the release on offer and the state of
 * software updates, with buttons for engineers. RemotePublishCard holds the remote state and hands
 * `act` down; each action resolves to a new RemoteState that replaces the old one, so the card
 * redraws from the host's reply. UpdatesCard works the same way for a check, while download and
 * install rely on the states that the host sends on its own. All host actions go through `run`,
 * which turns failures into notices.
 */
import type { SealIdentity } from '@zelmora/plugin-api'
import { Button, Input, Segmented } from '@zelmora/ui'
import { useState } from 'react'
import type { AppliedPolicy, HostApi, RemoteState, UpdateState } from '../../../shared/host-api.ts'
import { PairingCode, STATE_LABEL, useRemote, withoutScheme } from '../deploy/pairing.tsx'
import { ValueChanges } from '../deploy/value-changes.tsx'
import { type HostState, host, ipcError, useHostState, useStationPolicy } from '../host.ts'
import { engNotice } from '../notices.ts'
import { fmtDateTime, useRt } from '../page-context.ts'
import { pairLabel } from '../station-texts.ts'
import { Card, Pairs } from './card.tsx'
import './keys-and-remote.css'

const tellFailure = (message: string) => engNotice('err', 'Remote publish', message)

/** Asks the host to do something, and tells how it went. */
async function run(action: (host: HostApi) => Promise<void>, success?: string): Promise<void> {
  // `host()` is called inside the try, so a failure to reach the host is told like any other.
  // Since errors end here, the click handlers can drop the returned promise.
  try {
    await action(host())
    // Actions without a success text finish silently; their effect shows in the card itself.
    if (success) engNotice('ok', success)
  } catch (failure) {
    tellFailure(ipcError(failure))
  }
}

type RemoteAction = (remote: HostApi['remote']) => Promise<RemoteState>

/** Releases in these states can be installed now: a scheduled one before its time, and a failed one once more. */
const INSTALLABLE: ReadonlySet<string> = new Set(['awaiting-confirmation', 'failed', 'scheduled'])

export function RemotePublishCard({ sealKey }: { sealKey: SealIdentity | null }) {
  const [remote, setRemote] = useRemote()
  const isEngineer = useRt().can('engineer')
  // Nothing is drawn until the remote state is known. The hooks above must stay before this
  // return.
  if (!remote) return null
  // The body follows these flags: paired shows the facts, unpaired with a `pairing` in progress
  // shows its code, and neither shows the ways to pair. The release offer depends on `release`
  // alone.
  const { paired, pairing, name, release } = remote
  // A fingerprint is passed on only for a key in state 'ok'. Otherwise PairingCode gets none and
  // the facts read 'Not available'.
  const fingerprint = sealKey?.state === 'ok' ? sealKey.fingerprint : undefined
  // If the action rejects, `setRemote` is not reached, so the card keeps the last known state
  // while `run` tells the failure.
  const act = (action: RemoteAction, success?: string) =>
    run(async (host) => setRemote(await action(host.remote)), success)
  const actions = (
    <>
      <Button onClick={() => act((remote) => remote.check())} data-testid="remote-check">
        Check now
      </Button>
      <Button
        variant="ghost"
        onClick={() => act((remote) => remote.unpair(), 'Station unpaired')}
        data-testid="remote-unpair"
      >
        Unpair
      </Button>
    </>
  )
  return (
    <Card
      title="Remote publish"
      note={paired ? `Paired as ${name}` : 'Not paired'}
      half
      actions={paired && isEngineer && actions}
      data-testid="remote-card"
    >
      <div className="body">
        {!paired && !pairing && <NotPaired remote={remote} act={act} />}
        {!paired && pairing && (
          <PairingCode
            prefix="remote"
            pairing={pairing}
            sealFingerprint={fingerprint}
            onCancel={() => act((remote) => remote.pairCancel())}
            onError={tellFailure}
          />
        )}
        {release && INSTALLABLE.has(release.state) && (
          <div className="zm-offer" data-testid="remote-offer">
            <div>
              <p>
                <strong>Release {release.version}</strong>
                {release.site && ` for ${release.site}`}
              </p>
              {release.notes && <p className="note">{release.notes}</p>}
              <p className="note">Installing replaces the running project.</p>
              {release.siteValues && release.siteValues.length > 0 && (
                <>
                  <h4>Changed site values</h4>
                  <ValueChanges changes={release.siteValues} />
                </>
              )}
            </div>
            {isEngineer ? (
              <Button
                variant="primary"
                onClick={() => act((remote) => remote.install(), `Release ${release.version} installed`)}
                data-testid="remote-install"
              >
                Install now
              </Button>
            ) : (
              <span className="note">Engineer login required</span>
            )}
          </div>
        )}
        {paired && <PairedFacts remote={remote} fingerprint={fingerprint} />}
      </div>
    </Card>
  )
}

function PairedFacts({ remote, fingerprint }: { remote: RemoteState; fingerprint: string | undefined }) {
  const { serverUrl, lastPoll, tokenStorage, release } = remote
  // Stays empty without a poll, and the card then reads 'Not yet'. A good poll gives just its
  // time; a failed one gives the time and its error, such as '<time> · timeout'.
  const lastCheck = lastPoll && [
    fmtDateTime(Date.parse(lastPoll.at)),
    ...(lastPoll.ok ? [] : [lastPoll.error]),
  ]
  // Project 'Plant', version '1.4', site 'North' and the message 'disk full' give 'Plant 1.4 ·
  // North · <state> (disk full)'. Site and message are left out when absent, and a state without a
  // label is shown as it is.
  const offered = release && [
    `${release.project ?? ''} ${release.version}`,
    ...(release.site ? [release.site] : []),
    `${STATE_LABEL[release.state] ?? release.state}${release.message ? ` (${release.message})` : ''}`,
  ]
  return (
    <Pairs
      pairs={[
        { label: 'Platform', value: withoutScheme(serverUrl) },
        { label: 'Last check', value: lastCheck?.join(' · ') ?? 'Not yet', testId: 'remote-last-poll' },
        { label: 'Token', value: `Stored in ${tokenStorage}` },
        {
          label: 'Password key',
          value: fingerprint ? <span className="zm-mono">{fingerprint}</span> : 'Not available',
          testId: 'remote-seal-key',
          tooltip: 'Opens the connection passwords sent to this station (seal key)',
        },
        { label: 'Release', value: offered?.join(' · ') ?? 'None offered', testId: 'remote-release' },
      ]}
    />
  )
}

interface NotPairedProps {
  remote: RemoteState
  act(action: RemoteAction, success?: string): Promise<void>
}

function NotPaired({ remote: { lastPoll, serverUrl }, act }: NotPairedProps) {
  const policy = useStationPolicy()
  const isEngineer = useRt().can('engineer')
  return (
    <div className="zm-not-paired">
      <p>
        Pair this station with a Zelmora account to receive releases published from Studio. The station
        verifies every kit itself and installs it the way the project allows ({installWay(policy)}).
      </p>
      {lastPoll?.error && (
        <p role="alert" className="refusal">
          {lastPoll.error}
        </p>
      )}
      {isEngineer ? (
        <PairingChoice label={pairLabel(serverUrl)} act={act} />
      ) : (
        <p>An engineer login is needed to pair this station.</p>
      )}
      <p className="note" data-testid="remote-server">
        Platform: {serverUrl}
      </p>
    </div>
  )
}

function installWay(policy: AppliedPolicy | null): string {
  // Fills the sentence in NotPaired until the station's policy is known.
  if (!policy) return '…'
  const { remoteDeploy, deployWindow } = policy.effective
  // Looks up the wording by `remoteDeploy`. The result lands inside brackets in the middle of a
  // sentence, so it has no capital or full stop.
  return { confirm: 'an engineer confirms', auto: 'automatically', window: `in ${deployWindow}` }[
    remoteDeploy
  ]
}

function PairingChoice({ label, act }: { label: string; act: NotPairedProps['act'] }) {
  const [mode, setMode] = useState<'code' | 'key'>('code')
  // Kept here and not in the input, so a half-typed key survives switching to the code mode and
  // back.
  const [key, setKey] = useState('')
  const pairWithKey: RemoteAction = async (remote) => {
    const state = await remote.pairKey(key)
    // Reached only if pairing succeeded. A refused key stays in the field, so it can be corrected
    // without typing it again.
    setKey('')
    // `act` passes this state to `setRemote`, which moves the card on from the pairing choice once
    // the station counts as paired.
    return state
  }
  return (
    <>
      <Segmented
        aria-label="Pairing"
        value={mode}
        onChange={setMode}
        options={[
          { value: 'code', label: <span data-testid="remote-mode-code">{label}</span> },
          { value: 'key', label: <span data-testid="remote-mode-key">Pairing key</span> },
        ]}
      />
      {mode === 'code' ? (
        <Button
          variant="primary"
          onClick={() => act((remote) => remote.pairStart())}
          data-testid="remote-pair-start"
        >
          {label}
        </Button>
      ) : (
        <div className="key">
          <Input
            mono
            aria-label="Pairing key"
            value={key}
            onChange={(event) => setKey(event.currentTarget.value)}
          />
          <Button
            variant="primary"
            disabled={key.trim() === ''}
            onClick={() => act(pairWithKey, 'Station paired')}
            data-testid="remote-pair-key"
          >
            Pair
          </Button>
        </div>
      )}
    </>
  )
}

/**
 * Tells useHostState how to read the current state and how to receive later ones. It lives outside
 * the component so that each render passes the same object.
 */
const UPDATE_STATE: HostState<UpdateState> = {
  ask: (host) => host.updateState(),
  follow: (host, take) => host.onUpdateState(take),
}

/**
 * The Record type makes the type check fail if a policy is added without a text here.
 */
const INSTALLS: Record<NonNullable<UpdateState['policy']>, string> = {
  onRestart: 'At the next restart',
  window: 'In the maintenance window',
  notify: 'When an engineer chooses',
  off: 'Never',
}

export function UpdatesCard() {
  const [update, setUpdate] = useHostState(UPDATE_STATE)
  const isEngineer = useRt().can('engineer')
  if (!update) return null
  // A host that reports no policy is shown as 'onRestart', that is 'At the next restart'.
  const { state, policy = 'onRestart', feed, error } = update
  // Download and install are tied to one state each, while Check is offered whenever this bar is
  // shown. Its result goes straight to `setUpdate`. The bar is withheld from non-engineers and in
  // the states 'disabled' and 'off'.
  const actions = (
    <>
      {state === 'available' && (
        <Button onClick={() => run((host) => host.downloadUpdate())}>Download</Button>
      )}
      {state === 'downloaded' && (
        <Button
          variant="primary"
          onClick={() => run((host) => host.installUpdate())}
          data-testid="update-install"
        >
          Restart and install
        </Button>
      )}
      <Button
        onClick={() => run(async (host) => setUpdate(await host.checkUpdate()))}
        data-testid="update-check"
      >
        Check
      </Button>
    </>
  )
  return (
    <Card
      className="zm-updates"
      title="Software updates"
      note={<span data-testid="update-state">{updateLabel(update)}</span>}
      actions={isEngineer && state !== 'disabled' && state !== 'off' && actions}
      data-testid="updates-card"
    >
      <Pairs
        pairs={[
          { label: 'Installs', value: INSTALLS[policy] },
          {
            label: 'Feed',
            value: feed ? <span className="zm-mono">{feed}</span> : '—',
            testId: 'update-feed',
          },
          ...(error ? [{ label: 'Note', value: <span className="note">{error}</span> }] : []),
        ]}
      />
    </Card>
  )
}

function updateLabel({ state, version = '', percent }: UpdateState): string {
  // Version '2.1.0' at 40 percent gives 'Downloading 2.1.0 40%'. A percent of 0 counts as absent,
  // so no figure appears until there is progress. The Record type requires a text for each known
  // state.
  const labels: Record<UpdateState['state'], string> = {
    disabled: 'Updates disabled',
    off: 'Off (project setting)',
    idle: 'Up to date',
    checking: 'Checking…',
    'not-available': 'Up to date',
    available: `Version ${version} available`,
    downloading: `Downloading ${version} ${percent ? `${percent}%` : ''}`,
    downloaded: `Version ${version} ready`,
    error: 'Could not update',
  }
  // A state that the types do not list can still arrive at run time, and is then shown by its raw
  // name.
  return labels[state] ?? state
}
