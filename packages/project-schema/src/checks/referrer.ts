import { hasTemplate, templateNames } from '../expansion/templates.ts'

export type ReferenceKind =
  | 'tag'
  | 'screen'
  | 'script'
  | 'component'
  | 'connection'
  | 'alarmClass'
  | 'role'
  | 'asset'
  | 'variable'
  | 'area'

/** Object keys and list indexes from the document's root. */
export type DocumentPath = readonly (string | number)[]

/** The edit that removes a reference from the document. "manual" where only a person can tell what to write instead. */
type ReferenceDrop =
  | { type: 'deleteKey'; path: DocumentPath; key: string }
  | { type: 'splice'; path: DocumentPath; index: number }
  | { type: 'manual' }

/** One place where an item of the project names another. */
export interface Reference {
  kind: ReferenceKind
  /** The name or id as it is written in the document. */
  target: string
  /** The path of the field that holds the name. */
  path: DocumentPath
  /**
   * In what form the name stands in the field: as its whole value, in a tag call of an expression or of script code, as
   * a "${NAME}" in a text, or in a menu written as one text.
   */
  mode: 'exact' | 'expr' | 'code' | 'var' | 'navItems'
  /** The field in words. */
  field: string
  /** The item that holds the field, in words. */
  where: string
  drop: ReferenceDrop
  /** The target holds a template, so that it is known only on a drawn screen which item is meant. */
  templated?: true
}

/** Gathers references, all of them or only those that are wanted: a large project has hundreds of thousands. */
export class ReferenceList {
  readonly references: Reference[] = []
  readonly #isWanted: (kind: ReferenceKind, target: string) => boolean

  constructor(isWanted: (kind: ReferenceKind, target: string) => boolean = () => true) {
    this.#isWanted = isWanted
  }

  wants(kind: ReferenceKind, target: string): boolean {
    return target !== '' && this.#isWanted(kind, target)
  }
}

/**
 * What has to be removed from the document to drop a reference: the name itself, or the record or list entry that holds
 * it.
 */
type Removal = 'name' | 'holder' | 'nothing'

const TAG_CALL = /\btags?(?:\.(?:read|quality|write))?\(\s*(['"])([^'"]+)\1/g

/** Collects the references of one item of the document. Paths are given from that item on. */
export class Referrer {
  readonly #list: ReferenceList
  readonly #where: string
  readonly #path: DocumentPath

  constructor(list: ReferenceList, where: string, path: DocumentPath) {
    this.#list = list
    this.#where = where
    this.#path = path
  }

  /** Notes a field whose whole value is a name. Values that are no text name nothing. */
  names(kind: ReferenceKind, target: unknown, at: DocumentPath, field: string, removal: Removal): void {
    if (typeof target !== 'string' || !this.#list.wants(kind, target)) return
    const path = [...this.#path, ...at]
    this.#add({ kind, target, path, mode: 'exact', field, drop: dropOf(path, removal) })
  }

  /** Notes names inside a longer text, which no automatic edit can take out. */
  mentions(
    kind: ReferenceKind,
    targets: Iterable<string>,
    at: DocumentPath,
    field: string,
    mode: Reference['mode'],
  ): void {
    for (const target of targets) {
      if (!this.#list.wants(kind, target)) continue
      this.#add({ kind, target, path: [...this.#path, ...at], mode, field, drop: { type: 'manual' } })
    }
  }

  /** Notes the tags that an expression or a script reads or writes by a literal name, each once. */
  tagCalls(text: unknown, at: DocumentPath, field: string, mode: 'expr' | 'code' = 'expr'): void {
    if (typeof text !== 'string' || !text.includes('tag')) return
    this.mentions('tag', new Set(Array.from(text.matchAll(TAG_CALL), (call) => call[2]!)), at, field, mode)
  }

  /** Notes every "${NAME}" in the texts of a value, at any depth. */
  variables(value: unknown, at: DocumentPath, field: string): void {
    // One path serves the whole search: a new one for each value would cost more than all the rest.
    const path = [...at]
    const search = (inner: unknown) => {
      if (typeof inner === 'string') {
        if (inner.includes('${')) this.mentions('variable', templateNames(inner).vars, path, field, 'var')
      } else if (Array.isArray(inner)) {
        for (const [index, item] of inner.entries()) searchAt(index, item)
      } else if (typeof inner === 'object' && inner !== null) {
        for (const [key, item] of Object.entries(inner)) searchAt(key, item)
      }
    }
    const searchAt = (step: string | number, inner: unknown) => {
      path.push(step)
      search(inner)
      path.pop()
    }
    search(value)
  }

  #add(reference: Omit<Reference, 'where' | 'templated'>): void {
    const templated = hasTemplate(reference.target) && { templated: true as const }
    this.#list.references.push({ ...reference, where: this.#where, ...templated })
  }
}

function dropOf(path: DocumentPath, removal: Removal): ReferenceDrop {
  if (removal === 'nothing') return { type: 'manual' }
  const removed = removal === 'name' ? path : path.slice(0, -1)
  const key = removed.at(-1)!
  const holder = removed.slice(0, -1)
  return typeof key === 'number'
    ? { type: 'splice', path: holder, index: key }
    : { type: 'deleteKey', path: holder, key }
}
