import * as z from 'zod'
import { base64ToBytes, bytesToBase64 } from '../basics/base64.ts'
import { isRecord } from '../basics/json.ts'
import type { Project } from '../records/project.ts'
import { Asset, assetPath } from '../records/styles-and-assets.ts'

/**
 * A project document is kept as a folder of files, on disk and inside a package: one file per connection, tag group,
 * screen and so on, so that a change shows up in the file that it belongs to.
 */

type Document = Record<string, unknown>

/** The lists whose order `order.json` keeps, with the field that names an item. */
const ORDERED = {
  connections: 'id',
  tags: 'name',
  screens: 'id',
  components: 'id',
  scripts: 'id',
  recipeTypes: 'id',
  reports: 'id',
  databases: 'id',
  dbQueries: 'id',
  dbLoggers: 'id',
} as const
type OrderedList = keyof typeof ORDERED
const ORDERED_LISTS = Object.keys(ORDERED) as OrderedList[]

/** A tag belongs to the group that its name begins with: "Pump1.Speed" and "Pump1[2]" to "Pump1". */
export function tagGroupOf(name: string): string {
  return name.split(/[./[]/, 1)[0] || 'root'
}

/** Rebuilds the document from its text files and asset files. Whether it is a valid project is not tested here. */
export function filesToProject(
  files: ReadonlyMap<string, string>,
  assetFiles: ReadonlyMap<string, Uint8Array>,
): unknown {
  const projectText = files.get('project.json')
  if (!projectText) throw new Error('project.json missing')
  const document: unknown = JSON.parse(projectText)
  if (!isRecord(document)) return document

  const paths = [...files.keys()].sort()
  const itemsIn = (folder: string): unknown[] =>
    paths
      .filter((path) => path.startsWith(`${folder}/`) && path.endsWith('.json'))
      .map((path) => JSON.parse(files.get(path)!))
  const listIn = (path: string): unknown => JSON.parse(files.get(path) || '[]')
  /** Puts a text that has a file of its own back into the record that it belongs to. */
  const withText = (item: unknown, key: string, folder: string, extension: string): unknown => {
    if (!isRecord(item)) return item
    const path = typeof item.id === 'string' ? `${folder}/${item.id}.${extension}` : ''
    return { ...item, [key]: files.get(path) ?? '' }
  }

  document.connections = itemsIn('connections')
  document.tags = itemsIn('tags').flatMap(tagsOfGroup)
  document.screens = itemsIn('screens')
  document.components = itemsIn('components')
  document.alarmClasses = listIn('alarms/classes.json')
  document.roles = listIn('security/roles.json')
  document.scripts = itemsIn('scripts').map((script) => withText(script, 'code', 'scripts', 'js'))
  document.recipeTypes = itemsIn('recipes')
  document.reports = itemsIn('reports')

  const order = readOrder(files.get('order.json'))
  const isKept = (folder: string, list: OrderedList): boolean =>
    order.has(list) || paths.some((path) => path.startsWith(`${folder}/`))
  if (isKept('databases', 'databases')) document.databases = itemsIn('databases')
  if (isKept('db-queries', 'dbQueries')) {
    document.dbQueries = itemsIn('db-queries').map((query) => withText(query, 'sql', 'db-queries', 'sql'))
  }
  if (isKept('db-loggers', 'dbLoggers')) document.dbLoggers = itemsIn('db-loggers')

  for (const [list, keys] of order) {
    const items = document[list]
    if (Array.isArray(items)) document[list] = inOrder(items, ORDERED[list], keys)
  }
  if (Array.isArray(document.assets)) {
    document.assets = document.assets.map((asset) => withData(asset, assetFiles))
  }
  return document
}

/** What is no group stays in the list, for the schema to refuse. */
function tagsOfGroup(group: unknown): unknown[] {
  if (!isRecord(group)) return [group]
  return Array.isArray(group.tags) ? group.tags : []
}

/** The usable entries of `order.json`. A missing or damaged file orders nothing: the lists stay in path order. */
function readOrder(text: string | undefined): Map<OrderedList, string[]> {
  const order = new Map<OrderedList, string[]>()
  const value = parsedOrNull(text ?? '')
  if (!isRecord(value)) return order
  for (const list of ORDERED_LISTS) {
    const keys = value[list]
    if (Array.isArray(keys) && keys.every((key) => typeof key === 'string')) order.set(list, keys)
  }
  return order
}

function parsedOrNull(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

/** Items that the order does not name follow the others, as they stood. */
function inOrder(items: unknown[], keyField: string, order: string[]): unknown[] {
  const positions = new Map<unknown, number>()
  for (const [position, key] of order.entries()) if (!positions.has(key)) positions.set(key, position)
  const positionOf = (item: unknown): number =>
    (isRecord(item) ? positions.get(item[keyField]) : undefined) ?? order.length
  return items.toSorted((a, b) => positionOf(a) - positionOf(b))
}

const NamedAsset = Asset.pick({ id: true, mime: true })

function withData(asset: unknown, assetFiles: ReadonlyMap<string, Uint8Array>): unknown {
  const bytes = z.validate(NamedAsset, asset) ? assetFiles.get(assetPath(asset)) : undefined
  return bytes ? { ...(asset as Document), data: bytesToBase64(bytes) } : asset
}

/** The text files of a project, in the order in which they are written. Throws when two of them would share a file. */
export function projectToFiles(project: Project): Map<string, string> {
  const {
    connections,
    tags,
    screens,
    components,
    roles,
    scripts,
    recipeTypes,
    reports,
    alarmClasses,
    databases,
    dbQueries,
    dbLoggers,
    ...rest
  } = project
  const files = new Map<string, string>()
  const write = (path: string, text: string): void => addFile(files, path, text)
  const writeJson = (path: string, value: unknown): void => write(path, `${JSON.stringify(value, null, 2)}\n`)
  const writeEach = (folder: string, items: readonly { id: string }[] = []): void => {
    for (const item of items) writeJson(`${folder}/${item.id}.json`, item)
  }

  const assets = rest.assets?.map(({ data: _data, ...asset }) => asset)
  writeJson('project.json', assets ? { ...rest, assets } : rest)
  writeEach('connections', connections)
  for (const [folder, group] of groupBy(tags, (tag) => tagGroupOf(tag.name))) {
    writeJson(`tags/${folder}.json`, { folder, tags: group })
  }
  writeEach('screens', screens)
  writeEach('components', components)
  writeJson('alarms/classes.json', alarmClasses)
  writeJson('security/roles.json', roles)
  for (const { code, ...script } of scripts) {
    writeJson(`scripts/${script.id}.json`, script)
    write(`scripts/${script.id}.js`, code)
  }
  writeEach('recipes', recipeTypes)
  writeEach('reports', reports)
  writeEach('databases', databases)
  for (const { sql, ...query } of dbQueries ?? []) {
    writeJson(`db-queries/${query.id}.json`, query)
    write(`db-queries/${query.id}.sql`, sql)
  }
  writeEach('db-loggers', dbLoggers)
  writeJson('order.json', orderOf(project))

  refuseCaseCollisions([...files.keys()])
  return files
}

/** Two items with one id would otherwise leave only the later one, without a word. */
function addFile<Content>(files: Map<string, Content>, path: string, content: Content): void {
  if (files.has(path))
    throw new Error(`Two items of the project share the file ${path}. Give one another id.`)
  files.set(path, content)
}

function orderOf(project: Project): Record<string, string[]> {
  const order = ORDERED_LISTS.map((list) => {
    const items: readonly Document[] | undefined = project[list]
    return [list, items?.map((item) => String(item[ORDERED[list]]))]
  })
  return Object.fromEntries(order)
}

function refuseCaseCollisions(paths: readonly string[]): void {
  const collisions = caseCollisions(paths)
  if (collisions.length === 0) return
  const groups = collisions.map((group) => group.join(' / ')).join('; ')
  throw new Error(`Project files collide on case-insensitive file systems: ${groups}. Rename one of them.`)
}

/** Groups of paths that only letter case tells apart. */
function caseCollisions(paths: readonly string[]): string[][] {
  const groups = groupBy(new Set(paths), (path) => path.toLowerCase())
  return [...groups.values()].filter((group) => group.length > 1).map((group) => group.sort())
}

/** The asset files of a project, of those assets whose bytes are loaded. */
export function projectAssetFiles(project: Project): Map<string, Uint8Array> {
  const files = new Map<string, Uint8Array>()
  for (const asset of project.assets ?? []) {
    if (asset.data !== undefined) addFile(files, assetPath(asset), base64ToBytes(asset.data))
  }
  refuseCaseCollisions([...files.keys()])
  return files
}

function groupBy<Item>(items: Iterable<Item>, keyOf: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}
