import { renameSync, rmSync } from 'node:fs'
import { messageOf } from '@zelmora/basics'
import type { DeployResult, Inspect } from '@zelmora/plugin-api'
import type { Database } from 'better-sqlite3'
import type { AccountChanges } from '../accounts/accounts.ts'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import { RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import type { ActivationLock, ActivationOptions } from './activation-lock.ts'
import { KitInstall, type KitOptions, type KitParts } from './deploy-kit.ts'
import { stagingPath, timeInFileName } from './deployment-files.ts'
import { type InspectionParts, inspectionOf } from './inspect-package.ts'
import { dropCopies, forgetDeployNote, noteDeploy, undoInterruptedDeploy } from './interrupted-deploy.ts'
import type { ProjectLoader } from './load-project.ts'
import type { FileKind, OpenedFile } from './opener/open-file.ts'
import type { Opener } from './opener/project-opener.ts'
import { rememberDigests } from './project-differences.ts'
import { type StoredDeployments, syncCounts } from './stored-deployments.ts'

interface DeployerParts extends InspectionParts, KitParts {
  options: KitParts['options'] & Pick<EngineOptions, 'station'>
  log: Pick<SystemLog, 'log'>
  state: InspectionParts['state'] & KitParts['state']
  stores: KitParts['stores'] & { db: Database; audit: Pick<AuditLog, 'log'> }
  activation: Pick<ActivationLock, 'activate'>
  loader: Pick<ProjectLoader, 'loadProjectNow'>
  opener: Pick<Opener, 'open'>
  deployments: Pick<
    StoredDeployments,
    'completeChange' | 'endDeploySession' | 'promoteDeployment' | 'running'
  >
  sessions: Pick<ClientSessions, 'isFresh' | 'sessionUser'>
}

interface ClientDeploy
  extends Pick<KitOptions, 'secrets' | 'unlockCode'>,
    Pick<ActivationOptions, 'replaces'> {
  bytes: Uint8Array
  comment: string | undefined
  /** The station's label, for a kit. */
  station: string | undefined
}

/** A file that somebody sends to the station, whose project is to run. */
interface Delivery extends KitOptions {
  bytes: Uint8Array
  kind: FileKind
  actor: string
  comment: string | undefined
  /** Which station of a kit this is: its site file in the kit, or its label. */
  station?: string | undefined
}

interface Release {
  opened: OpenedFile
  /** Where the package lies until its project is loaded. */
  received: string
  actor: string
  comment: string | undefined
  /** What comes with the package when it is that of a kit. */
  install?: KitInstall
  /** Writes the kit's own rows of the audit trail. */
  record?: () => void
}

/** So many files may wait while another is inspected, since each is held in memory. */
const WAITING_MAX = 4

/** Takes packages and deploy kits from outside and makes their project the one that runs. */
export class Deployer {
  readonly #parts: DeployerParts
  #inspections: Promise<unknown> = Promise.resolve()
  #waiting = 0

  constructor(parts: DeployerParts) {
    this.#parts = parts
  }

  inspectPackage(bytes: Uint8Array, passwordsFile?: string): Promise<Inspect> {
    return this.#inspect('any', bytes, passwordsFile)
  }

  inspectKit(bytes: Uint8Array, passwordsFile?: string): Promise<Inspect> {
    return this.#inspect('kit', bytes, passwordsFile)
  }

  /** Inspects files one after the other, since opening one may take a large part of the station's memory. */
  async #inspect(kind: FileKind, bytes: Uint8Array, passwordsFile?: string): Promise<Inspect> {
    if (this.#waiting > WAITING_MAX) throw new RpcError('busy', 'Other files are being inspected')
    this.#waiting += 1
    const opened = this.#inspections.then(() => this.#parts.opener.open({ for: 'inspection', kind }, bytes))
    this.#inspections = opened.catch(() => {})
    try {
      const file = await opened
      // Read before the comparison, so that a deploy which happens during it is noticed.
      const replaces = this.#parts.deployments.running()
      return { ...(await inspectionOf(this.#parts, file, passwordsFile)), replaces }
    } finally {
      this.#waiting -= 1
    }
  }

  deployPackage(
    bytes: Uint8Array,
    actor: string,
    comment?: string,
    options: ActivationOptions = {},
  ): Promise<DeployResult> {
    return this.#deploy({ bytes, kind: 'package', actor, comment }, options)
  }

  /** `station` names the station by its site file in the kit or by its label. */
  deployKit(
    bytes: Uint8Array,
    station: string | undefined,
    actor: string,
    comment?: string,
    { requireFresh, wait, replaces, ...passwords }: KitOptions & ActivationOptions = {},
  ): Promise<DeployResult> {
    const delivery: Delivery = { bytes, kind: 'kit', station, actor, comment, ...passwords }
    return this.#deploy(delivery, { requireFresh, wait, replaces })
  }

  #deploy(delivery: Delivery, options: ActivationOptions): Promise<DeployResult> {
    return this.#parts.activation.activate('deploy', options, async () => {
      const {
        clock,
        opener,
        options: { dataDir },
      } = this.#parts
      const { actor, bytes, comment, kind, station } = delivery
      const received = stagingPath(dataDir, timeInFileName(clock.now()))
      try {
        const opened = await opener.open({ for: 'deploy', kind, received, station }, bytes)
        const release = { opened, received, actor, comment }
        return opened.kit
          ? await this.#deployKit(release, new KitInstall(this.#parts, opened.kit, delivery), station)
          : await this.#deployRelease(release)
      } finally {
        this.#remove(() => rmSync(received, { force: true }))
      }
    })
  }

  async #deployKit(
    release: Release,
    install: KitInstall,
    station: string | undefined,
  ): Promise<DeployResult> {
    const { audit } = this.#parts.stores
    const { projectName, projectVersion: version, releaseId } = install.release
    const { actor, comment, opened } = release
    const siteValues = opened.project && install.siteChanges(opened.project)
    const site = install.sitePath
    const secrets = install.passwords && {
      refs: [...install.passwords.values.keys()].sort(),
      unlock: install.passwords.unlock,
    }
    const record = () => {
      audit.log({
        user: actor,
        action: 'release.install',
        target: projectName,
        newValue: { releaseId, version, station: station ?? null, site: site ?? null, siteValues },
        comment,
      })
      if (!secrets) return
      audit.log({
        user: actor,
        action: 'secrets.import',
        target: projectName,
        newValue: { releaseId, ...secrets },
      })
    }
    const result = await this.#deployRelease({
      ...release,
      comment: comment ?? `release ${version}${station ? ` for ${station}` : ''}`,
      install,
      record,
    })
    return { ...result, release: { releaseId, version }, site, secrets: secrets ?? null }
  }

  /**
   * Everything that lasts changes in one transaction, once the project runs. Until then a deploy does only what it, or
   * the next start of the engine, can undo.
   */
  async #deployRelease(release: Release): Promise<DeployResult> {
    const { clock, deployments, loader, options, stores } = this.#parts
    const { actor, comment, install, opened, received, record } = release
    const { credentials, refusal, stagingError } = opened
    if (refusal) throw new RpcError(refusal.code, refusal.message)
    const project = opened.project!
    if (opened.digests) rememberDigests(project, opened.digests)
    const { kit: _, ...inspection } = await inspectionOf(this.#parts, opened)
    const { diff, hash, signerFingerprint } = inspection
    const file = `${timeInFileName(clock.now())}-${hash.slice(0, 8)}.zmproj`
    const staged = stagingPath(options.dataDir, file)
    const replaced = install?.files ?? []

    let changes: AccountChanges | undefined
    try {
      changes = await loader.loadProjectNow(project, {
        actor,
        source: `deploy ${file}`,
        hash,
        audit: false,
        credentials,
        disk: {
          make() {
            noteDeploy(stores.db, options.dataDir, file, replaced)
            if (stagingError !== undefined) throw new Error(stagingError)
            renameSync(received, staged)
            install?.write()
          },
          commit() {
            deployments.promoteDeployment(file, staged)
            forgetDeployNote(stores.db)
            const signer = signerFingerprint ?? 'unsigned'
            const newValue = { file, hash, signer, diff }
            stores.audit.log({
              user: actor,
              action: 'project.deploy',
              target: project.name,
              newValue,
              comment,
            })
            record?.()
          },
          undo() {
            try {
              undoInterruptedDeploy(stores.db, options.dataDir)
            } finally {
              install?.restorePasswords()
            }
          },
        },
      })
    } catch (error) {
      const removed = this.#remove(() => rmSync(staged, { force: true }))
      recordAfterwards(this.#parts, {
        user: actor,
        action: 'project.deploy_failed',
        target: project.name,
        newValue: { file, hash, error: messageOf(error), removed },
        comment,
      })
      throw error
    }
    this.#remove(() => dropCopies(replaced))
    deployments.completeChange()
    return { ...inspection, accounts: syncCounts(changes), file }
  }

  /** Clears a file away. Failing to do so does not change how the deploy went. */
  #remove(work: () => void): boolean {
    try {
      work()
      return true
    } catch (error) {
      this.#parts.log.log('warn', `deploy: a file could not be removed: ${messageOf(error)}`)
      return false
    }
  }

  /** A package or a kit that a client sent; the session must have passed `assertEngineerOrFresh`. */
  async deployFromSession(
    session: Session,
    { comment: given, replaces, ...delivery }: ClientDeploy,
  ): Promise<DeployResult> {
    const { deployments, options, sessions } = this.#parts
    const requireFresh = !session.perms.has('engineer')
    const [actor, comment] = requireFresh
      ? [
          `first-use (${session.link.station || options.station || 'local'})`,
          ['trust on first use', ...(given ? [given] : [])].join('; '),
        ]
      : [sessions.sessionUser(session), given]
    const { user } = session
    const result = await this.#deploy(
      { ...delivery, kind: 'any', actor, comment },
      { requireFresh, replaces },
    )
    deployments.endDeploySession(session, user)
    return { ...result, signedOut: user !== null }
  }

  /** An empty station trusts its first user; after that, only engineers deploy. */
  assertEngineerOrFresh(session: Session): void {
    if (session.perms.has('engineer') || this.#parts.sessions.isFresh()) return
    throw new RpcError('forbidden', 'Permission "engineer" required')
  }
}
