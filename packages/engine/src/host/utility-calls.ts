import type {
  DeployResult,
  HostCalls,
  HostDataKey,
  Inspect,
  KitVerdict,
  SealIdentity,
} from '@zelmora/plugin-api'
import type { ActivationOptions } from '../projects/activation-lock.ts'
import type { KitOptions } from '../projects/deploy-kit.ts'
import { bytesOf, numberOf, type Params, replacedBy, textIf } from '../rpc/params.ts'
import type { Session } from '../sessions/session.ts'

/** What the desktop host's main process asks the engine itself, past all sessions. */
export interface UtilityEngine {
  runtimePolicyInputs(): ReturnType<HostCalls['runtimePolicyInputs']>
  isFresh(): boolean
  isBusy(): boolean
  deployment(): string | undefined
  longestWork(): number
  inspectKit(bytes: Buffer, passwordsFile?: string): Promise<Inspect>
  deployKit(
    bytes: Buffer,
    station: string | undefined,
    actor: string,
    comment?: string,
    options?: Pick<KitOptions, 'secrets'> & Pick<ActivationOptions, 'requireFresh' | 'replaces'>,
  ): Promise<DeployResult>
  sealIdentity(): SealIdentity
  resetSealKey(actor: string, dataKey: HostDataKey): SealIdentity
}

/** Answers one call. A call of an unknown method is answered without a result. */
export async function utilityCall(
  engine: UtilityEngine,
  clients: ReadonlyMap<number, Session>,
  method: string,
  params: Params,
): Promise<unknown> {
  const answers = answersOf(engine, clients)
  if (Object.hasOwn(answers, method)) return answers[method as keyof HostCalls](params)
}

type Answers = {
  [Name in keyof HostCalls]: (
    params: Params,
  ) => ReturnType<HostCalls[Name]> | Promise<ReturnType<HostCalls[Name]>>
}

function answersOf(engine: UtilityEngine, clients: ReadonlyMap<number, Session>): Answers {
  return {
    runtimePolicyInputs: () => engine.runtimePolicyInputs(),
    stationState: () => ({
      fresh: engine.isFresh(),
      busy: engine.isBusy(),
      deployed: engine.deployment(),
    }),
    longestWork: () => engine.longestWork(),
    inspectKit: async ({ data, secrets }) =>
      kitVerdict(await engine.inspectKit(bytesOf(data), textIf(secrets))),
    installKit: async (params) => {
      const { file, release, site, secrets } = await engine.deployKit(
        bytesOf(params.data),
        textIf(params.station),
        textIf(params.actor) ?? 'remote',
        textIf(params.comment),
        {
          secrets: textIf(params.secrets),
          requireFresh: params.requireFresh === true,
          replaces: replacedBy(params),
        },
      )
      return { file, release, site, secrets }
    },
    stationIdentity: () => engine.sealIdentity(),
    resetSealKey: ({ actor, dataKey }) =>
      engine.resetSealKey(textIf(actor) ?? 'engineer', dataKey as HostDataKey),
    sessionPerms: ({ clientId }) => userOf(clients.get(numberOf(clientId))),
  }
}

/** How a failed call is reported. */
export function callError(failure: unknown): { error: string; code?: string } {
  const error = failure instanceof Error && failure.message ? failure.message : String(failure)
  const code = failure instanceof Error && 'code' in failure ? failure.code : undefined
  return { error, ...(typeof code === 'string' && { code }) }
}

function kitVerdict({ kit, deployable, problems, replaces }: Inspect): KitVerdict {
  const firstError = problems.find(({ severity }) => severity === 'error')?.message
  return {
    ok: kit?.ok === true && deployable,
    reason: kit?.reason ?? (deployable ? undefined : firstError),
    version: kit?.version,
    created: kit?.created,
    stations: kit?.stations ?? [],
    ownSite: kit?.ownSite,
    secrets: kit?.secrets ?? null,
    secretsSource: kit?.secretsSource ?? null,
    replaces,
  }
}

function userOf(session: Session | undefined): ReturnType<HostCalls['sessionPerms']> {
  return session ? { user: session.user, permissions: [...session.perms] } : { user: null, permissions: [] }
}
