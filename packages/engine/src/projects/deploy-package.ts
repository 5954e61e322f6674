import { rmSync } from 'node:fs'
import type { DeployResult, Inspect } from '@zelmora/plugin-api'
import type { Project } from '@zelmora/project-schema'
import { isDeployKit, type OpenedPackage, openPackage, writeDurably } from '@zelmora/project-schema/node'
import type { Database } from 'better-sqlite3'
import type { AccountChanges } from '../accounts/accounts.ts'
import type { AuditLog } from '../audit/audit-log.ts'
import { recordAfterwards } from '../audit/record-afterwards.ts'
import { messageOf, RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ClientSessions } from '../sessions/client-sessions.ts'
import type { Session } from '../sessions/session.ts'
import type { ActivationLock } from './activation-lock.ts'
import { KitInstall, type KitOptions, type KitParts } from './deploy-kit.ts'
import { stagingPath, timeInFileName } from './deployment-files.ts'
import {
  type InspectionParts,
  inspectKit,
  inspectOpenedPackage,
  inspectPlainPackage,
} from './inspect-package.ts'
import { dropCopies, forgetDeployNote, noteDeploy, undoInterruptedDeploy } from './interrupted-deploy.ts'
import type { ProjectLoader } from './load-project.ts'
import { packageTrustProblem, refusalCode } from './package-acceptance.ts'
import { type StoredDeployments, syncCounts } from './stored-deployments.ts'

export interface DeployerParts extends InspectionParts, KitParts {
  options: KitParts['options'] & Pick<EngineOptions, 'station'>
  log: Pick<SystemLog, 'log'>
  state: InspectionParts['state'] & KitParts['state']
  stores: { db: Database; audit: Pick<AuditLog, 'log'> }
  activation: Pick<ActivationLock, 'activate'>
  loader: Pick<ProjectLoader, 'loadProjectNow'>
  deployments: Pick<StoredDeployments, 'endDeploySession' | 'promoteDeployment' | 'pruneDeployments'>
  sessions: Pick<ClientSessions, 'isFresh' | 'sessionUser'>
}

export interface DeployOptions {
  /** Deploys only while the station has neither a project nor an account. */
  requireFresh?: boolean | undefined
}

export interface ClientDeploy extends Pick<KitOptions, 'secrets' | 'unlockCode'> {
  bytes: Uint8Array
  comment: string | undefined
  /** For a kit. */
  station: string | undefined
}

interface Release {
  bytes: Uint8Array
  pkg: OpenedPackage
  actor: string
  comment: string | undefined
  /** What comes with the package when it is that of a kit. */
  install?: KitInstall
  /** Writes the kit's own rows of the audit trail. */
  record?: () => void
}

/** Takes packages and deploy kits from outside and makes their project the one that runs. */
export class Deployer {
  readonly #parts: DeployerParts

  constructor(parts: DeployerParts) {
    this.#parts = parts
  }

  inspectPackage(bytes: Uint8Array, passwordsFile?: string): Inspect {
    return isDeployKit(bytes)
      ? this.inspectKit(bytes, passwordsFile)
      : inspectPlainPackage(this.#parts, bytes)
  }

  inspectKit(bytes: Uint8Array, passwordsFile?: string): Inspect {
    return inspectKit(this.#parts, bytes, passwordsFile)
  }

  deployPackage(
    bytes: Uint8Array,
    actor: string,
    comment?: string,
    options: DeployOptions = {},
  ): Promise<DeployResult> {
    return this.#parts.activation.activate('deploy', options, () =>
      this.#deploy({ bytes, pkg: openPackage(bytes), actor, comment }),
    )
  }

  /** `station` names the station by its site file in the kit or by its label. */
  deployKit(
    bytes: Uint8Array,
    station: string | undefined,
    actor: string,
    comment?: string,
    options: KitOptions & DeployOptions = {},
  ): Promise<DeployResult> {
    return this.#parts.activation.activate('deploy', options, () =>
      this.#deployKitNow(new KitInstall(this.#parts, bytes, station, options), station, actor, comment),
    )
  }

  async #deployKitNow(
    install: KitInstall,
    station: string | undefined,
    actor: string,
    comment: string | undefined,
  ): Promise<DeployResult> {
    const { audit } = this.#parts.stores
    const { packageBytes, pkg, release } = install.kit
    const { projectName, projectVersion: version, releaseId } = release
    const site = install.site?.path
    const secrets = install.passwords && {
      refs: [...install.passwords.values.keys()].sort(),
      unlock: install.passwords.unlock,
    }
    const record = () => {
      audit.log({
        user: actor,
        action: 'release.install',
        target: projectName,
        newValue: { releaseId, version, station: station ?? null, site: site ?? null },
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
    const result = await this.#deploy({
      bytes: packageBytes,
      pkg,
      actor,
      comment: comment ?? `release ${version}${station ? ` for ${station}` : ''}`,
      install,
      record,
    })
    return { ...result, release: { releaseId, version }, site, secrets: secrets ?? null }
  }

  /**
   * Everything that lasts changes in one transaction, once the project runs. Before that a deploy only does what can be
   * undone, by itself or by the next start of the engine.
   */
  async #deploy({ actor, bytes, comment, install, pkg, record }: Release): Promise<DeployResult> {
    const { clock, deployments, loader, options, stores } = this.#parts
    const inspection = inspectOpenedPackage(this.#parts, pkg)
    const project = deployableProject(pkg, inspection)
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
        credentials: pkg.credentials,
        disk: {
          make() {
            noteDeploy(stores.db, options.dataDir, file, replaced)
            writeDurably(staged, bytes)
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
    deployments.pruneDeployments()
    return { ...inspection, accounts: syncCounts(changes), file }
  }

  /** What cannot be cleared away does not change how the deploy went. */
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
    { bytes, comment: given, station, ...passwords }: ClientDeploy,
  ): Promise<DeployResult> {
    const { deployments, options, sessions } = this.#parts
    const requireFresh = !session.perms.has('engineer')
    const [actor, comment] = requireFresh
      ? [
          `first-use (${session.link.station || options.station || 'local'})`,
          ['trust on first use', ...(given ? [given] : [])].join('; '),
        ]
      : [sessions.sessionUser(session), given]
    const signedOut = session.user !== null
    const result = isDeployKit(bytes)
      ? await this.deployKit(bytes, station, actor, comment, {
          ...passwords,
          requireFresh,
        })
      : await this.deployPackage(bytes, actor, comment, { requireFresh })
    deployments.endDeploySession(session)
    return { ...result, signedOut }
  }

  /** An empty station trusts its first user; after that, only engineers deploy. */
  assertEngineerOrFresh(session: Session): void {
    if (session.perms.has('engineer') || this.#parts.sessions.isFresh()) return
    throw new RpcError('forbidden', 'Permission "engineer" required')
  }
}

/** The project, when nothing speaks against running it. */
function deployableProject(pkg: OpenedPackage, { deployable, problems }: Inspect): Project {
  if (deployable && pkg.project) return pkg.project
  const distrust = packageTrustProblem(pkg)
  if (distrust !== null) throw new RpcError('not_deployable', `Refused: ${distrust}`)
  const [first, ...others] = problems.filter(({ severity }) => severity === 'error')
  if (!first) throw new RpcError('not_deployable', 'Project has errors')
  const more = others.length > 0 ? ` (+${others.length} more error${others.length > 1 ? 's' : ''})` : ''
  throw new RpcError(refusalCode(first), first.message + more)
}
