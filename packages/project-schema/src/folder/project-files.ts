import { base64ToBytes, bytesToBase64, isRecord } from '@zelmora/basics'
import * as z from 'zod'
import type { Project } from '../records/project.ts'
import { PROJECT_LIST_ENTRIES, type ProjectList } from '../records/project-lists.ts'
import { Asset, assetPath } from '../records/styles-and-assets.ts'

/**
 * A project document is kept as a folder of files, on disk and inside a package: one file per connection, tag group,
 * screen and so on, so that a change shows up in the file that it belongs to.
 */

type Document = Record<string, unknown>

/** The lists whose order `order.json` keeps, with the field that names an item. */
const ORDERED = PROJECT_LIST_ENTRIES.flatMap(([list, { key }]) => (key ? [{ list, key }] : []))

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
  const order = readOrder(files.get('order.json'))
  for (const [list, { file, folder, key, optional, text }] of PROJECT_LIST_ENTRIES) {
    if (file) document[list] = JSON.parse(files.get(file) || '[]')
    if (!folder || !key) continue
    const own = paths.filter((path) => path.startsWith(`${folder}/`))
    const places = order.get(list)
    if (optional && own.length === 0 && !places) continue
    let items = own
      .filter((path) => path.endsWith('.json'))
      .map((path): unknown => JSON.parse(files.get(path)!))
    if (list === 'tags') items = items.flatMap(tagsOfGroup)
    if (text) items = items.map((item) => withText(item, text, folder, files))
    document[list] = places ? inOrder(items, key, places) : items
  }
  if (Array.isArray(document.assets)) {
    document.assets = document.assets.map((asset) => withData(asset, assetFiles))
  }
  return document
}

/** Puts a text that has a file of its own back into the record that it belongs to. */
function withText(
  item: unknown,
  { ending, field }: NonNullable<ProjectList['text']>,
  folder: string,
  files: ReadonlyMap<string, string>,
): unknown {
  return isRecord(item) ? { ...item, [field]: files.get(`${folder}/${item.id}.${ending}`) ?? '' } : item
}

/** The tags of a group's file. A value that is no group is handed on as it is, for the schema to refuse. */
function tagsOfGroup(group: unknown): unknown[] {
  if (!isRecord(group)) return [group]
  return Array.isArray(group.tags) ? group.tags : []
}

/** The usable entries of `order.json`. A missing or damaged file orders nothing: the lists stay in path order. */
function readOrder(text: string | undefined): Map<string, string[]> {
  const order = new Map<string, string[]>()
  const value = parsedOrNull(text ?? '')
  if (!isRecord(value)) return order
  for (const { list } of ORDERED) {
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

/** The items in the given order. Items that it does not name follow, in the order in which they came. */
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
  const files = new Map<string, string>()
  const write = (path: string, text: string): void => addFile(files, path, text)
  const writeJson = (path: string, value: unknown): void => write(path, `${JSON.stringify(value, null, 2)}\n`)

  const document: Document = { ...project }
  if (project.assets) document.assets = project.assets.map(({ data: _data, ...asset }) => asset)
  for (const [list, { file, folder }] of PROJECT_LIST_ENTRIES) if (file ?? folder) delete document[list]
  writeJson('project.json', document)

  for (const [list, { file, folder, text }] of PROJECT_LIST_ENTRIES) {
    const items = (project[list] ?? []) as readonly Document[]
    if (file) {
      writeJson(file, items)
    } else if (list === 'tags') {
      for (const [group, tags] of groupBy(project.tags, (tag) => tagGroupOf(tag.name))) {
        writeJson(`${folder}/${group}.json`, { folder: group, tags })
      }
    } else if (folder) {
      for (const item of items) {
        const { [text?.field ?? '']: content, ...record } = item
        writeJson(`${folder}/${item.id}.json`, record)
        if (text) write(`${folder}/${item.id}.${text.ending}`, String(content))
      }
    }
  }
  writeJson('order.json', orderOf(project))

  refuseCaseCollisions([...files.keys()])
  return files
}

/**
 * Adds a file; fails where the path is taken. Otherwise the later of two items with one id would silently replace the
 * other.
 */
function addFile<Content>(files: Map<string, Content>, path: string, content: Content): void {
  if (files.has(path))
    throw new Error(`Two items of the project share the file ${path}. Give one another id.`)
  files.set(path, content)
}

function orderOf(project: Project): Record<string, string[]> {
  const order = ORDERED.map(({ key, list }) => {
    const items = project[list] as readonly Document[] | undefined
    return [list, items?.map((item) => String(item[key]))]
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
