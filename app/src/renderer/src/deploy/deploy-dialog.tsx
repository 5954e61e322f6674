/*
 * Draws the dialog in which an engineer checks a package or kit and deploys it. A single
 * `DeployFlow` holds the state and does the work; the components here read its current view and
 * pass clicks and typing back to it. The upper part shows what the inspection found, the lower
 * part what is still to be chosen. Other pages reach the flow through a context that lets them
 * open or pick a package, and nothing more.
 */
import type { Inspect, KitInspection } from '@zelmora/plugin-api'
import { Button, classes, Dialog, Input, noteSwap, Select } from '@zelmora/ui'
import CircleX from 'lucide-react/icons/circle-x'
import Rocket from 'lucide-react/icons/rocket'
import ShieldAlert from 'lucide-react/icons/shield-alert'
import ShieldCheck from 'lucide-react/icons/shield-check'
import ShieldX from 'lucide-react/icons/shield-x'
import TriangleAlert from 'lucide-react/icons/triangle-alert'
import UserRound from 'lucide-react/icons/user-round'
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { accountsLine } from '../station-texts.ts'
import {
  canDeploy,
  DeployFlow,
  type DeployOptions,
  type DeployView,
  missingFor,
  passwordsOf,
  passwordsWord,
} from './deploy-state.ts'
import { ValueChanges } from './value-changes.tsx'
import './deploy-dialog.css'

/**
 * The narrow side of the flow that other components get. Choosing, cancelling and deploying stay
 * with the dialog.
 */
export type DeployApi = Pick<DeployFlow, 'open' | 'pick'>

/** The window's one deploy dialog. */
export const DeployCtx = createContext<DeployApi | null>(null)

/**
 * Gives `null` outside the provider, so callers use it as `deploy?.pick()`.
 */
export function useDeploy(): DeployApi | null {
  return useContext(DeployCtx)
}

/** Gives the window its deploy dialog. `options` may change with every drawing; `api` stays the same. */
export function useDeployFlow(options: DeployOptions): { api: DeployApi; element: ReactNode } {
  // The initializer runs once, so the flow and what it holds survive each new drawing. It sees
  // just the first `options`.
  const [flow] = useState(() => new DeployFlow(options))
  // Has no dependency list on purpose: it runs after each drawing and hands the flow the latest
  // options, which the initializer above would miss.
  useEffect(() => flow.setOptions(options))
  const { client } = options
  // What `on` returns serves as the cleanup of the effect, so a new client replaces the old
  // subscription. `projectChanged` is passed without its object and therefore has to work unbound,
  // like the other handlers of the flow used below.
  useEffect(() => client.on('project', flow.projectChanged), [client, flow])
  return { api: flow, element: <DeployDialog flow={flow} /> }
}

function DeployDialog({ flow }: { flow: DeployFlow }) {
  // Draws again when the flow reports a change. `flow.view` must stay the same object in between,
  // because React compares snapshots by identity.
  const view = useSyncExternalStore(flow.subscribe, () => flow.view)
  const { pkg, busy, isComparedAnew } = view
  const confirm = useRef<HTMLButtonElement>(null)
  const info = pkg?.info
  // Whoever is about to press the button has read what the dialog showed before.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the button is dealt with before the new
    // comparison can be seen. `info` is a dependency as well: another comparison while the flag is
    // still true counts again. The button exists by then, since the dialog is open whenever there
    // is a package.
    if (info && isComparedAnew) noteSwap(confirm.current!)
  }, [info, isComparedAnew])
  return (
    <Dialog
      className="zm-deploy"
      open={pkg !== null}
      onOpenChange={flow.cancel}
      title={`Deploy ${pkg?.info.name ?? ''}`}
      description={pkg?.name}
      footer={
        <>
          <Button variant="ghost" size="xl" disabled={busy} onClick={flow.cancel} data-testid="deploy-cancel">
            Cancel
          </Button>
          <Button
            ref={confirm}
            variant="primary"
            size="xl"
            disabled={!canDeploy(view)}
            onClick={flow.deploy}
            data-testid="deploy-confirm"
          >
            <Rocket aria-hidden size={16} />
            {busy ? 'Deploying…' : 'Deploy now'}
          </Button>
        </>
      }
    >
      {pkg && <Findings info={pkg.info} isComparedAnew={isComparedAnew} />}
      {pkg && <Choices flow={flow} view={view} pkg={pkg} />}
    </Dialog>
  )
}

interface BlockProps extends ComponentProps<'section'> {
  /** Whether something is missing in this block that the deploy waits for. */
  missing?: boolean | undefined
}

/**
 * Marks a section that holds up the deploy. `missing` is taken out of the rest, so it does not end
 * up as an attribute of the element.
 */
function Block({ missing, className, ...rest }: BlockProps) {
  return <section className={classes(className, missing && 'missing')} {...rest} />
}

/**
 * Longer lists are cut. Errors are sorted to the front beforehand, so warnings are the first to
 * fall out.
 */
const MAX_PROBLEMS = 8

/** What the engine has found in the file. */
function Findings({ info, isComparedAnew }: { info: Inspect; isComparedAnew: boolean }) {
  // May be empty, and then the line about accounts is left out.
  const accounts = accountsLine(info.accounts)
  const isError = ({ severity }: Inspect['problems'][number]) => severity === 'error'
  const errors = info.problems.filter(isError)
  // With 6 errors and 5 warnings, the list shows all 6 errors and the first 2 warnings. Within
  // each group the engine's order remains.
  const problems = [...errors, ...info.problems.filter((problem) => !isError(problem))]
  // The engine refuses the package although no problem counts as an error, so the reason lies in
  // its signature or integrity. With errors present, the list of problems below explains the
  // refusal instead.
  const isDistrusted = !info.deployable && errors.length === 0
  // Picks the word for the refusal. "Not signed" is right only when the contents are intact and
  // the signature is absent; a failed integrity check or an invalid signature reads as "not
  // intact".
  const isUnsigned = info.integrity === 'ok' && info.signature === 'unsigned'
  return (
    <>
      <Block missing={isDistrusted}>
        <div className="checks" data-testid="deploy-checks">
          <Check
            heading="Integrity"
            state={info.integrity === 'ok' ? 'success' : 'danger'}
            text={info.integrity === 'ok' ? 'SHA-256 matches manifest' : info.integrity}
          />
          <Check
            heading="Signature"
            state={SIGNATURE_STATES[info.signature]}
            text={info.signature === 'valid' ? `Ed25519 · signer ${info.signerFingerprint}` : info.signature}
          />
        </div>
        {isDistrusted && (
          <p className="refusal">
            The station does not take this package: it is not {isUnsigned ? 'signed' : 'intact'}.
          </p>
        )}
        {accounts && (
          <p className="accounts" data-testid="deploy-accounts">
            <UserRound aria-hidden size={18} />
            {accounts}. Users and passwords come from Zelmora Studio.
          </p>
        )}
      </Block>
      <Block className={classes(isComparedAnew && 'anew')}>
        {isComparedAnew && (
          <p role="alert" className="strong" data-testid="deploy-compared-anew">
            Somebody has changed the running project meanwhile. These are the changes against it as it is now.
          </p>
        )}
        <table>
          <thead>
            <tr>
              <th>Changes vs running</th>
              <th>Added</th>
              <th>Changed</th>
              <th>Removed</th>
            </tr>
          </thead>
          <tbody>
            {Object.entries(info.diff).map(([section, { added, changed, removed }]) => (
              <tr key={section}>
                <th scope="row">{section}</th>
                <Count value={added} />
                <Count value={changed} />
                <Count value={removed} />
              </tr>
            ))}
          </tbody>
        </table>
        {info.sameAsCurrent && <p className="hint">This package is identical to the running project.</p>}
      </Block>
      {problems.length > 0 && (
        <Block missing={errors.length > 0} data-testid="deploy-problems">
          <ul>
            {problems.slice(0, MAX_PROBLEMS).map(({ severity, message, path }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and may name a problem twice
              <li key={index} className={severity === 'error' ? 'danger' : 'warning'}>
                {severity === 'error' ? (
                  <CircleX aria-hidden size={16} />
                ) : (
                  <TriangleAlert aria-hidden size={16} />
                )}
                <span>
                  {severity}: {message} <code>{path}</code>
                </span>
              </li>
            ))}
          </ul>
        </Block>
      )}
    </>
  )
}

/**
 * An unsigned package is a warning here and not a danger, since `deployable` decides whether the
 * station takes it. The values are keys of `SHIELDS`, which `Check` relies on for its icon.
 */
const SIGNATURE_STATES = { valid: 'success', unsigned: 'warning', invalid: 'danger' } as const
const SHIELDS = { success: ShieldCheck, warning: ShieldAlert, danger: ShieldX }

/**
 * The state chooses the icon and is also its class, so shape and colour cannot drift apart.
 */
function Check({ heading, state, text }: { heading: string; state: keyof typeof SHIELDS; text: string }) {
  const Shield = SHIELDS[state]
  return (
    <div>
      <Shield aria-hidden size={18} className={state} />
      <h3>{heading}</h3>
      <p>{text}</p>
    </div>
  )
}

/**
 * A zero gets a class of its own, so that real changes can stand out in the table.
 */
function Count({ value }: { value: number }) {
  return <td className={classes(value === 0 && 'zero')}>{value}</td>
}

/**
 * `pkg` is never null here, because `DeployDialog` draws the choices only when there is a package.
 * `view` comes along for what has been chosen and typed so far.
 */
interface ChoicesProps {
  flow: DeployFlow
  view: DeployView
  pkg: NonNullable<DeployView['pkg']>
}

/** The choices that are left to the engineer. */
function Choices({ flow, view, pkg }: ChoicesProps) {
  const { kit } = pkg.info
  // Tells which choices the deploy still waits for. The blocks below use it for their marks.
  const missing = missingFor(view)
  // The changes belong to the chosen station. Before a choice no path matches, and the list is
  // empty, so the block with changed values stays away.
  const changes = kit?.stations.find(({ path }) => path === view.station)?.changes ?? []
  return (
    <>
      {kit && kit.stations.length > 0 && (
        <Block className="choice" missing={missing.station || missing.siteFile} data-testid="deploy-station">
          <div>
            <h3>This station</h3>
            <p>
              Release {kit.version}
              {kit.notes && ` · ${kit.notes}`}. The station's site.json is installed and the current one is
              backed up.
            </p>
            {missing.siteFile && (
              <p className="refusal">The site.json for this station has errors. Mend it in Zelmora Studio.</p>
            )}
            {isUnknownStation(kit) && (
              <p className="strong" data-testid="deploy-other-station">
                {kit.ownSite
                  ? `This station is “${kit.ownSite}”, which is not in this kit.`
                  : 'The site.json of this station gives it no name.'}
              </p>
            )}
          </div>
          <Select
            aria-label="This station"
            value={view.station}
            onChange={flow.choose}
            options={[
              { value: '', label: 'Choose the station…' },
              ...kit.stations.map(({ path, site, errors }) => ({
                value: path,
                label: errors > 0 ? `${site} (${errors} error${errors === 1 ? '' : 's'})` : site,
              })),
            ]}
            data-testid="deploy-station-select"
          />
          {changes.length > 0 && (
            <div className="changes" data-testid="deploy-site-changes">
              <h3>Changed site values</h3>
              <ValueChanges changes={changes} />
            </div>
          )}
        </Block>
      )}
      {kit && <Passwords flow={flow} view={view} pkg={pkg} missing={missing.passwords} />}
      <Block>
        <Input
          placeholder="Deployment comment (recorded in the audit trail)"
          value={view.comment}
          onChange={(event) => flow.typeComment(event.currentTarget.value)}
        />
      </Block>
    </>
  )
}

/** Whether the kit does not tell which of its stations this one is, although this one has a label or runs already. */
function isUnknownStation({ ownSite, stations }: KitInspection): boolean {
  // An `ownSite` of undefined means there is nothing to compare, and no hint is shown. With
  // "North" and a kit for "South" and "East" the answer is true, and the dialog names the station.
  // A missing name that is not undefined also gives true, and the dialog then says that the
  // station has no name.
  return ownSite !== undefined && !stations.some(({ site }) => site === ownSite)
}

/**
 * Covers three cases: no passwords, passwords that are refused, and passwords that can be used. It
 * is drawn for kits only. A file can be added while there is no source, and only an added file can
 * be removed again, not passwords that are part of the kit. The unlock code is asked for just when
 * the verdict says that a code opens them.
 */
function Passwords({ flow, view, pkg, missing }: ChoicesProps & { missing: boolean }) {
  // `source` is `null` without passwords, `kit` when they came inside the kit, and `file` when
  // they were added by hand. The verdict tells whether this station can use them.
  const { source, verdict } = passwordsOf(pkg)
  // A source without any verdict counts as refused too. The dialog then falls back to its general
  // sentence, as it does when the verdict gives an empty reason.
  const refused = source !== null && !verdict?.ok
  return (
    <Block className="choice" missing={missing} data-testid="deploy-secrets">
      <div>
        <h3>Connection passwords</h3>
        <p
          className={classes(source !== null && 'strong', refused && 'refusal')}
          data-testid="deploy-secrets-state"
        >
          {!source && 'No passwords file. Connections keep the passwords this station already has.'}
          {refused && (verdict?.reason || 'These passwords cannot be read here.')}
          {verdict?.ok &&
            `${passwordsWord(verdict.refs.length)}, ${verdict.unlock === 'station' ? 'sealed for this station' : 'locked with an unlock code'}.`}
        </p>
        {source && (
          <code data-testid="deploy-secrets-source">
            {source === 'kit' ? 'in the kit' : pkg.secrets?.name}
          </code>
        )}
      </div>
      <div className="control">
        {!source && (
          <Button size="sm" onClick={flow.addSecrets} data-testid="deploy-secrets-add">
            Add .zmsecrets file…
          </Button>
        )}
        {verdict?.ok && verdict.unlock === 'code' && (
          <Input
            mono
            aria-label="Unlock code"
            placeholder="XXXXX-XXXXX-XXXXX-XXXXX"
            value={view.unlockCode}
            invalid={view.secretsErr !== null}
            onChange={(event) => flow.typeUnlockCode(event.currentTarget.value)}
            data-testid="deploy-unlock-code"
          />
        )}
        {view.secretsErr !== null && (
          <p role="alert" className="refusal" data-testid="deploy-secrets-error">
            {view.secretsErr}
          </p>
        )}
        {source === 'file' && (
          <Button size="sm" onClick={() => flow.withSecrets()} data-testid="deploy-secrets-remove">
            Remove file
          </Button>
        )}
      </div>
    </Block>
  )
}
