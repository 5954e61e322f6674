import type { SiteInfo } from '@zelmora/plugin-api'
import {
  type Connection,
  coversArea,
  type Database,
  PROJECT_LIST_ENTRIES,
  type PROJECT_LISTS,
  type Project,
  type RecipeType,
} from '@zelmora/project-schema'
import { redactProjectSecrets } from './redaction.ts'
import type { Session } from './session.ts'

/**
 * What a session reads of the project and the site's values. Engineers read everything. Others read what the screens of
 * their areas need, and nothing of how the plant is reached.
 */

type Reader = Pick<Session, 'perms' | 'areas'>

interface Views {
  /** Names of the variables that people read the values of. */
  variables: Set<string>
  /** The reduced copies, by the areas they are for. */
  byAreas: Map<string, Project>
}

/** Made once for each project and set of areas, since after a load all clients ask at once. */
const viewsOf = new WeakMap<Project, Views>()

export function projectFor(session: Reader, project: Project | undefined): Project | null {
  if (!project) return null
  if (session.perms.has('engineer')) return project
  const { byAreas, variables } = views(project)
  const key = JSON.stringify([...session.areas].sort())
  const known = byAreas.get(key)
  if (known) return known
  const reduced = reducedProject(project, session.areas, variables)
  byAreas.set(key, reduced)
  return reduced
}

export function siteInfoFor(session: Reader, info: SiteInfo, project: Project | undefined): SiteInfo {
  if (!project || session.perms.has('engineer')) return info
  const { variables } = views(project)
  const used = <Value>(values: Readonly<Record<string, Value>>) =>
    Object.fromEntries(Object.entries(values).filter(([name]) => variables.has(name)))
  return {
    ...info,
    values: used(info.values),
    effective: used(info.effective),
    variables: info.variables.filter(({ name }) => variables.has(name)),
    issues: info.issues.map(({ severity }) => ({
      severity,
      path: '',
      message: 'Site configuration problem (sign in as an engineer for details).',
    })),
  }
}

function views(project: Project): Views {
  const known = viewsOf.get(project)
  if (known) return known
  const made = { variables: renderVariables(project), byAreas: new Map() }
  viewsOf.set(project, made)
  return made
}

function renderVariables({ name, screens, components, strings, tags, settings }: Project): Set<string> {
  const told = tags.map(({ description, alarms }) => [description, alarms])
  const text = JSON.stringify([name, screens, components, strings, told])
  const names = Array.from(text.matchAll(/\$\{([A-Za-z_][A-Za-z0-9_]*)\}/g), ([, name]) => name!)
  // The frame around the screens of older projects shows the site's name.
  return new Set(settings.legacyFrame ? [...names, 'SITE_NAME'] : names)
}

/**
 * Fields of the project that everybody reads. A field that a later version adds stays unread until it is listed here or
 * in the table of lists.
 */
const READ_BY_ALL = [
  'schemaVersion',
  'id',
  'name',
  'description',
  'createdWith',
  'minRuntime',
  'version',
  'modified',
  'settings',
  'styles',
] as const satisfies (keyof Project)[]

type PartlyRead = {
  [List in keyof typeof PROJECT_LISTS]: (typeof PROJECT_LISTS)[List] extends { operators: 'part' }
    ? List
    : never
}[keyof typeof PROJECT_LISTS]

function reducedProject(project: Project, areas: ReadonlySet<string>, variables: Set<string>): Project {
  const screens = project.screens.filter(({ area }) => coversArea(areas, area))
  const { startScreen } = project.settings
  const firstScreen = screens.some(({ id }) => id === startScreen)
    ? startScreen
    : (screens.find(({ kind }) => kind !== 'popup' && kind !== 'layout')?.id ?? startScreen)
  const parts: Pick<Project, PartlyRead> = {
    screens,
    scripts: project.scripts.map((script) => ({ ...script, code: '' })),
    connections: project.connections.map(withoutParams),
    recipeTypes: project.recipeTypes.map(withoutStoreLayout),
    variables: project.variables.filter(({ name }) => variables.has(name)),
    databases: project.databases?.map(withoutParams),
    dbQueries: project.dbQueries?.map((query) => ({ ...query, sql: '' })),
  }
  const lists = PROJECT_LIST_ENTRIES.map(([list, { operators }]) => {
    const whole = project[list]
    const read = operators === 'all' ? whole : operators === 'part' ? parts[list as PartlyRead] : whole && []
    return [list, read] as const
  })
  const members = READ_BY_ALL.map((member) => [member, project[member]] as const)
  const present = [...members, ...lists].filter(([, value]) => value !== undefined)
  const settings = { ...project.settings, startScreen: firstScreen }
  return redactProjectSecrets({ ...Object.fromEntries(present), settings } as Project)
}

/** A copy of a connection or a database without its address and its other settings, which no screen needs. */
function withoutParams<Target extends Connection | Database>(target: Target): Target {
  return { ...target, params: {} }
}

export function withoutStoreLayout(type: RecipeType): RecipeType {
  if (!type.store) return type
  return { ...type, store: { databaseId: type.store.databaseId, table: '', nameColumn: '', columns: {} } }
}
