import type { RecipeLoadResult } from '@zelmora/plugin-api'
import { coversArea, messageOf } from '@zelmora/project-schema'
import { DbCallError, RpcError } from '../base/errors.ts'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { Session, SessionActor } from '../sessions/session.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { auditMetaOf } from '../writes/audit-meta.ts'
import type { WriteRequest, WriteResult, WriteSource } from '../writes/write-request.ts'
import type { RecipeService } from './recipe-service.ts'
import { type RecipeIo, recipeTarget } from './recipe-values.ts'

interface RecipeLoadsParts {
  stores: { recipes: { keeperOf(typeId: string): Pick<ReturnType<RecipeService['keeperOf']>, 'load'> } }
  state: Pick<ProjectState, 'project'>
  tags: Pick<TagDB, 'get' | 'definition'>
  writes: { writeTag(request: WriteRequest): Promise<WriteResult> }
  log: Pick<SystemLog, 'log'>
}

interface RecipeLoadRequest {
  typeId: string
  name: string
  actor: SessionActor
  /** The script that loads, if one does. */
  scriptId?: string | undefined
  /** Ties the audit rows of the load and of its writes together. */
  correlationId: string
  /** Ms from the last write to the check of the values. */
  readbackDelayMs?: number | undefined
}

/** Loads recipes into the process on somebody's behalf, and holds recipes to that user's plant areas. */
export class RecipeLoads {
  readonly #parts: RecipeLoadsParts

  constructor(parts: RecipeLoadsParts) {
    this.#parts = parts
  }

  /** Each value takes the road of every other write: with its rights, its checks and its audit row. */
  async load(request: RecipeLoadRequest): Promise<RecipeLoadResult> {
    const { typeId, name, actor, scriptId, correlationId, readbackDelayMs } = request
    const { stores, tags, writes, log } = this.#parts
    const source: WriteSource = { kind: 'recipe', recipe: recipeTarget(typeId, name), scriptId }
    const io: RecipeIo = {
      read: (tag) => tags.get(tag)?.v,
      write: async (tag, value) => {
        try {
          return await writes.writeTag({ tag, value, actor, source, correlationId })
        } catch (error) {
          return { ok: false, error: messageOf(error) }
        }
      },
    }
    return stores.recipes.keeperOf(typeId).load(typeId, name, actor.user, io, readbackDelayMs, {
      meta: auditMetaOf(actor, source, correlationId),
      station: actor.station,
      log: log.log,
    })
  }

  /** Why these rights do not reach a recipe type: they must cover the tags of all its fields. */
  areaDenied(rights: { areas: ReadonlySet<string> }, typeId: string): string | undefined {
    const type = this.#parts.state.project?.recipeTypes.find(({ id }) => id === typeId)
    for (const { tag } of type?.fields ?? []) {
      const area = this.#parts.tags.definition(tag)?.area
      if (!coversArea(rights.areas, area)) return `Area "${area}" is not assigned to your role (${tag})`
    }
    return undefined
  }

  assertArea(session: Session, typeId: string): void {
    const refusal = this.areaDenied(session, typeId)
    if (refusal !== undefined) throw new RpcError('forbidden', refusal)
  }

  /** Runs a recipe call for a client. What a database server says may name hosts and logins: engineers alone read it. */
  async rpc<Result>(session: Session, call: () => Result | Promise<Result>): Promise<Result> {
    try {
      return await call()
    } catch (error) {
      if (!(error instanceof DbCallError)) throw error
      const engineer = session.perms.has('engineer')
      throw new RpcError(error.code, engineer ? error.message : recipeDbText(error.code))
    }
  }
}

/** What everyone may read of a failed call to a recipe database. */
export function recipeDbText(code: string): string {
  switch (code) {
    case 'read_only':
      return 'These recipes are kept in a read-only database: they load but cannot be changed (read_only)'
    case 'unavailable':
      return 'The recipe database cannot be reached now (unavailable)'
    default:
      return `The recipe database could not do this (${code})`
  }
}
