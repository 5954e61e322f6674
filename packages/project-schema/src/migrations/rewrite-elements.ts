import { isRecord } from '@zelmora/basics'
import { type JsonRecord, mapRecords, recordsOf, textOf, withChanges } from './untyped-document.ts'

/** Converts one element without its children; returns the very element when there is nothing to convert. */
type ConvertElement = (element: JsonRecord) => JsonRecord

/** Converts every element of the screens and component masters, but not what instances and variants override. */
export function convertElements(project: JsonRecord, convert: ConvertElement): JsonRecord {
  return withChanges(project, {
    screens: mapHosts(project.screens, convert),
    components: mapHosts(project.components, convert),
  })
}

function mapHosts(hosts: unknown, convert: ConvertElement): unknown {
  return mapRecords(hosts, (host) => withChanges(host, { elements: mapEls(host.elements, convert) }))
}

export function mapEls(elements: unknown, convert: ConvertElement): unknown {
  return mapRecords(elements, (element) =>
    withChanges(convert(element), { children: mapEls(element.children, convert) }),
  )
}

/** The elements of one screen or component master by id, as they were before the step; indexed on first use. */
class StoredElements {
  readonly #elements: unknown
  #byId: Map<string, JsonRecord> | undefined
  readonly #freshIds = new Map<string, string>()
  /** The elements that the step has added, by the id of the one that each came from. */
  readonly added = new Map<string, string>()

  constructor(elements: unknown) {
    this.#elements = elements
  }

  /** The element with this id, or the last one where several share it. */
  get(id: string): JsonRecord | undefined {
    return this.#index().get(id)
  }

  /**
   * The wanted id, or with a number after it where an element has it already. The same wanted id always gives the same
   * answer.
   */
  freshId(wanted: string): string {
    const known = this.#freshIds.get(wanted)
    if (known !== undefined) return known
    const taken = this.#index()
    let id = wanted
    for (let suffix = 2; taken.has(id); suffix++) id = `${wanted}${suffix}`
    this.#freshIds.set(wanted, id)
    return id
  }

  #index(): Map<string, JsonRecord> {
    if (!this.#byId) {
      this.#byId = new Map()
      this.#add(this.#elements, this.#byId)
    }
    return this.#byId
  }

  #add(elements: unknown, byId: Map<string, JsonRecord>): void {
    for (const element of recordsOf(elements)) {
      const id = textOf(element.id)
      if (id !== undefined) byId.set(id, element)
      this.#add(element.children, byId)
    }
  }
}

/**
 * How a step converts an element, and how it converts the changes that an instance or a variant makes to a child of its
 * master. The child is given as it was before the step, since the changes are converted by the type that it had.
 * `stored` holds its neighbours.
 */
export interface ElementStep {
  /** May return a second element, which follows the first one in its list. */
  element(element: JsonRecord, stored: StoredElements): JsonRecord | [JsonRecord, JsonRecord]
  /** May return the id and the override of a further child. */
  override(
    override: JsonRecord,
    masterChild: JsonRecord,
    stored: StoredElements,
  ): JsonRecord | [JsonRecord, [id: string, override: JsonRecord]]
}

/** Converts every element of the screens and component masters, and the overrides of all instances and variants. */
export function rewriteElements(project: JsonRecord, step: ElementStep): JsonRecord {
  const masters = new Map<string, StoredElements>()
  for (const { id, elements } of recordsOf(project.components)) {
    masters.set(textOf(id) ?? '', new StoredElements(elements))
  }

  function rewriteHost(host: JsonRecord): JsonRecord {
    const stored = new StoredElements(host.elements)
    return withChanges(host, {
      elements: rewriteList(host.elements, stored),
      layouts: mapRecords(host.layouts, (layout) =>
        withChanges(layout, { frames: withAddedFrames(layout.frames, stored.added) }),
      ),
      variants: mapRecords(host.variants, (variant) =>
        withChanges(variant, { overrides: rewriteOverrides(variant.overrides, stored) }),
      ),
    })
  }

  function rewriteList(elements: unknown, stored: StoredElements): unknown {
    if (!Array.isArray(elements)) return elements
    const rewritten: unknown[] = []
    for (const element of elements) {
      if (isRecord(element)) rewritten.push(...rewriteElement(element, stored))
      else rewritten.push(element)
    }
    const unchanged =
      rewritten.length === elements.length && rewritten.every((entry, i) => entry === elements[i])
    return unchanged ? elements : rewritten
  }

  function rewriteElement(element: JsonRecord, stored: StoredElements): JsonRecord[] {
    const result = step.element(element, stored)
    const [converted, ...added] = Array.isArray(result) ? result : [result]
    for (const { id } of added) stored.added.set(textOf(element.id) ?? '', textOf(id) ?? '')
    const children = rewriteList(element.children, stored)
    if (element.type !== 'core.component') return [withChanges(converted, { children }), ...added]
    const master = masters.get(textOf(element.component) ?? '')
    return [
      withChanges(converted, { children, overrides: rewriteOverrides(element.overrides, master) }),
      ...added,
    ]
  }

  function rewriteOverrides(overrides: unknown, stored: StoredElements | undefined): unknown {
    if (!isRecord(overrides) || !stored) return overrides
    const rewritten = new Map(Object.entries(overrides))
    const added: [string, JsonRecord][] = []
    for (const [id, override] of Object.entries(overrides)) {
      const masterChild = stored.get(id)
      if (!masterChild || !isRecord(override)) continue
      const result = step.override(override, masterChild, stored)
      const [converted, further] = Array.isArray(result) ? result : [result]
      rewritten.set(id, converted)
      if (further) added.push(further)
    }
    for (const [id, override] of added) if (!rewritten.has(id)) rewritten.set(id, override)
    const unchanged = Array.from(rewritten).every(([id, override]) => override === overrides[id])
    return unchanged ? overrides : Object.fromEntries(rewritten)
  }

  return withChanges(project, {
    screens: mapRecords(project.screens, rewriteHost),
    components: mapRecords(project.components, rewriteHost),
  })
}

/** Gives each added element the same place in the layouts for other displays as the element that it came from. */
function withAddedFrames(frames: unknown, added: ReadonlyMap<string, string>): unknown {
  if (!isRecord(frames)) return frames
  const missing = Object.entries(frames).flatMap(([id, frame]) => {
    const addedId = added.get(id)
    return addedId === undefined || Object.hasOwn(frames, addedId) ? [] : [[addedId, frame] as const]
  })
  return missing.length > 0 ? Object.fromEntries([...Object.entries(frames), ...missing]) : frames
}
