/*
 * Builds the methods with which clients list, edit, compare and load recipes. A common helper
 * reads the parameters once, finds the keeper for the recipe type and runs the work inside the
 * recipe loads' own call wrapper. Two further wrappers can be put around it, one for the caller's
 * areas and one for the meaning of the tags, and they refuse a request before the inner method
 * starts. Records go to the keeper, while a load is handed to the recipe loads together with the
 * caller, a new correlation id and what the caller has seen.
 */
import { recordOf } from '@zelmora/basics'
import { meaningProblem, type Permission } from '@zelmora/project-schema'
import { RpcError } from '../../base/errors.ts'
import type { ProjectState } from '../../projects/project-state.ts'
import { liveProcess } from '../../recipes/live-process.ts'
import type { ExpectedValues } from '../../recipes/load-record.ts'
import type { RecipeLoads } from '../../recipes/recipe-load.ts'
import type { RecipeService } from '../../recipes/recipe-service.ts'
import type { ClientSessions } from '../../sessions/client-sessions.ts'
import { withoutStoreLayout } from '../../sessions/project-view.ts'
import type { Session } from '../../sessions/session.ts'
import type { TagDB } from '../../tags/tag-database.ts'
import { newCorrelationId } from '../../writes/audit-meta.ts'
import type { Asked, Method, Methods } from '../method-table.ts'
import { meaningIf, numberIf, type Params, textIf } from '../params.ts'

interface RecipeMethodsParts {
  stores: { recipes: RecipeService }
  state: Pick<ProjectState, 'project'>
  sessions: Pick<ClientSessions, 'sessionUser' | 'sessionActor'>
  tags: Pick<TagDB, 'definition' | 'get'>
  recipeLoads: RecipeLoads
}

/** What the recipe methods have in common. */
interface RecipeCall {
  /**
   * The keeper that belongs to typeId, found anew for each call.
   */
  recipes: ReturnType<RecipeService['keeperOf']>
  typeId: string
  name: string
  newName: string
  /** The caller as audit rows name it. */
  user: string
  session: Session
  params: Params
  asked: Asked
}

export function recipeMethods(parts: RecipeMethodsParts): Methods {
  const { sessions, tags, recipeLoads } = parts

  // Turns a function of the prepared call into a method. Missing or unsuitable texts become empty,
  // so a malformed request ends as an unknown recipe type and not as a type error.
  const method = <Result>(
    permission: Permission,
    run: (call: RecipeCall) => Result | Promise<Result>,
  ): Method<Result> => ({
    permission,
    run: (session, params, asked) => {
      const typeId = textIf(params.typeId) ?? ''
      const call = {
        typeId,
        name: textIf(params.name) ?? '',
        newName: textIf(params.newName) ?? '',
        user: sessions.sessionUser(session),
        session,
        params,
        asked,
      }
      // The keeper is looked up inside the callback, so that an error from the lookup takes the
      // same way to the client as one from the work itself.
      return recipeLoads.rpc(session, () => run({ ...call, recipes: parts.stores.recipes.keeperOf(typeId) }))
    },
  })

  /** Wraps a method so that it refuses callers whose plant areas do not cover the tags of the recipe type. */
  const inArea = <Result>({ permission, run }: Method<Result>): Method<Result> => ({
    permission,
    run: (session, params, asked) => {
      // Throws when an area is missing, so the inner method is not reached and nothing is read or
      // changed.
      recipeLoads.assertArea(session, textIf(params.typeId) ?? '')
      return run(session, params, asked)
    },
  })

  /** Wraps a method so that it refuses values that were entered for tags which have changed their meaning since. */
  const asMeant = <Result>({ permission, run }: Method<Result>): Method<Result> => ({
    permission,
    run: (session, params, asked) => {
      const { project } = parts.state
      // Without meanings the record is empty and the values are taken as they are, so clients that
      // send none are not refused.
      for (const [tag, given] of Object.entries(recordOf(params.meanings))) {
        const meaning = meaningIf(given)
        // An entry that holds no readable meaning is passed over, as are all of them without a
        // project. The first real problem refuses the whole request, even if the other values
        // still fit.
        const problem = project && meaning && meaningProblem(project, tag, meaning)
        if (problem) throw new RpcError('invalid', problem)
      }
      return run(session, params, asked)
    },
  })

  // Comparing and teaching in share this view of the live tags, so both read a switch in the same
  // way.
  const liveTags = liveProcess(tags)

  return {
    'recipes.types': {
      permission: 'view',
      // Who is not an engineer still gets the types, but without the details of how the database
      // stores them.
      run: (session) => {
        const types = parts.stores.recipes.typesList()
        return session.perms.has('engineer') ? types : types.map(withoutStoreLayout)
      },
    },

    'recipes.list': method('view', ({ recipes, typeId }) => recipes.list(typeId)),
    'recipes.versions': method('view', ({ recipes, typeId, name }) => recipes.versions(typeId, name)),
    'recipes.exportCsv': method('view', ({ recipes, typeId }) => recipes.exportCsv(typeId)),
    'recipes.compare': inArea(
      method('view', ({ recipes, typeId, name }) => recipes.compare(typeId, name, liveTags)),
    ),

    'recipes.save': asMeant(
      method('recipe.edit', ({ recipes, typeId, name, user, params }) =>
        recipes.save(typeId, name, recordOf(params.values), user, expectedValues(params)),
      ),
    ),
    'recipes.delete': method('recipe.edit', async ({ recipes, typeId, name, user }) => {
      await recipes.delete(typeId, name, user)
      return null
    }),
    'recipes.importCsv': method('recipe.edit', ({ recipes, typeId, user, params }) =>
      recipes.importCsv(typeId, textIf(params.csv) ?? '', user),
    ),
    'recipes.teachIn': inArea(
      method(
        'recipe.edit',
        async ({ recipes, typeId, name, user }) =>
          (await recipes.teachIn(typeId, name, user, liveTags)) ?? null,
      ),
    ),
    'recipes.duplicate': inArea(
      method('recipe.edit', ({ recipes, typeId, name, newName, user }) =>
        recipes.duplicate(typeId, name, newName, user),
      ),
    ),
    'recipes.rename': inArea(
      method(
        'recipe.edit',
        async ({ recipes, typeId, name, newName, user }) =>
          (await recipes.rename(typeId, name, newName, user)) ?? null,
      ),
    ),

    'recipes.load': inArea(
      asMeant(
        method('recipe.load', ({ typeId, name, user, session, params, asked }) =>
          recipeLoads.load({
            typeId,
            name,
            actor: { ...sessions.sessionActor(session), onBehalfOf: user },
            correlationId: newCorrelationId(),
            ...asked,
            // A function and not a value, because the panel may confirm again while the recipe is
            // still being read. The load has to see the latest time: with a copy from the start, a
            // recipe read after 14 s would be refused although the panel confirmed at 13 s.
            shownUntil: () => session.takenAt,
            expected: expectedValues(params),
            readbackDelayMs: numberIf(params.readbackDelayMs),
          }),
        ),
      ),
    ),
  }
}

function expectedValues({ expected }: Params): ExpectedValues {
  // Missing and null mean different things and must stay apart. Without the field nothing is
  // compared, so a save may replace a record. With null the caller expects no record, and saving
  // over an existing one is refused as changed.
  return expected === undefined || expected === null ? expected : recordOf(expected)
}
