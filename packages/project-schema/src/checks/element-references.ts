/*
 * Walks element trees and hands the places that name a tag, screen, script, asset, area, alarm
 * class or component to a Referrer, with their path inside the element and a field label. One walk
 * goes depth first and leaves bindings, click actions and widget properties to helpers; a second,
 * separate walk looks for image paints in style and text. The helpers return nothing: findings
 * gather in the one ReferenceList passed down, so their order follows the order of the calls.
 * Property values count as unknown here and are filtered by shape before a member is read from
 * them.
 */
import { isRecord } from '@zelmora/basics'
import { elementType } from '../elements/element-types.ts'
import type { Element } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import type { Binding } from '../records/tags.ts'
import { type DocumentPath, type Reference, ReferenceList, Referrer } from './referrer.ts'

/** Properties that name a screen, whatever the widget. */
const SCREEN_PROPERTY = /^(?:screenId|afterLogin|afterLogout|[A-Za-z]+ScreenId)$/

/** Collects what the elements of a list refer to, each element's own references before those of its children. */
export function elementReferences(
  elements: readonly Element[],
  path: DocumentPath,
  label: string,
  list: ReferenceList,
): void {
  for (const [index, element] of elements.entries()) {
    const elementPath = [...path, index]
    const referrer = new Referrer(list, elementLabel(element, label), elementPath)
    const { name, props, bindings, events, params, overrides = {}, children } = element
    bindingReferences(referrer, bindings, ['bindings'], 'binding')
    clickReferences(referrer, events.click)
    propertyReferences(referrer, element.type, props)
    // The type decides, not the presence of the member: `component` is read from component
    // instances alone.
    if (element.type === 'core.component') {
      referrer.names('component', element.component, ['component'], 'instance', 'nothing')
    }
    // The keys are ids of elements inside the master, but the path stays below the instance,
    // because that is where the override is stored. An override without bindings counts as an
    // empty record.
    for (const [childId, override] of Object.entries(overrides)) {
      const at = ['overrides', childId, 'bindings']
      bindingReferences(referrer, override.bindings ?? {}, at, `override ${childId} binding`)
    }
    // Searching the five fields one by one lets every path start with the key of its field.
    for (const [key, value] of Object.entries({ name, props, bindings, events, params })) {
      referrer.variables(value, [key], 'text')
    }
    if (children) {
      elementReferences(children, [...elementPath, 'children'], childrenLabel(element, label), list)
    }
  }
}

/**
 * In "screen Main", an element e1 named Pump of type core.text gives "screen Main › Pump [e1]
 * (core.text)", and without a name "screen Main › e1 (core.text)". An empty name counts as none.
 */
function elementLabel({ name, id, type }: Element, label: string): string {
  return name ? `${label} › ${name} [${id}] (${type})` : `${label} › ${id} (${type})`
}

/**
 * Parents appear in the short form, without type, so a deep label stays readable: "screen Main ›
 * Tank › e1 (core.text)".
 */
function childrenLabel({ name, id }: Element, label: string): string {
  return `${label} › ${name || id}`
}

/**
 * `at` is the path of the bindings record within the element, so that the same code serves an
 * element's own bindings and those of its overrides.
 */
function bindingReferences(
  referrer: Referrer,
  bindings: Readonly<Record<string, Binding>>,
  at: DocumentPath,
  field: string,
): void {
  for (const [key, binding] of Object.entries(bindings)) {
    if ('tag' in binding) {
      referrer.names('tag', binding.tag, [...at, key, 'tag'], `${field} ${key}`, 'holder')
    } else {
      // The names stand inside the expression's text, so the path can lead no further than `expr`.
      referrer.tagCalls(binding.expr, [...at, key, 'expr'], `${field} ${key} (expression)`)
    }
  }
}

function clickReferences(referrer: Referrer, actions: Element['events']['click']): void {
  for (const [index, action] of actions.entries()) {
    // The tests below ask for members instead of action types: an action that has two of them
    // gives two references.
    const at = ['events', 'click', index]
    const field = `click ${action.type}`
    if ('tag' in action) referrer.names('tag', action.tag, [...at, 'tag'], field, 'holder')
    if ('screenId' in action) referrer.names('screen', action.screenId, [...at, 'screenId'], field, 'holder')
    if ('scriptId' in action) referrer.names('script', action.scriptId, [...at, 'scriptId'], field, 'holder')
  }
}

function propertyReferences(referrer: Referrer, type: string, props: Element['props']): void {
  for (const [key, value] of Object.entries(props)) {
    // "homeScreenId" matches by its ending. Plain "screenId" needs its own alternative in the
    // pattern, as that ending has a capital S.
    if (SCREEN_PROPERTY.test(key)) referrer.names('screen', value, ['props', key], `prop ${key}`, 'name')
  }
  // These three are passed on unchecked, so `names` gets undefined from an element that lacks
  // them.
  referrer.names('asset', props.assetId, ['props', 'assetId'], 'prop assetId', 'name')
  referrer.names('area', props.filterArea, ['props', 'filterArea'], 'prop filterArea', 'name')
  referrer.names('alarmClass', props.filterClass, ['props', 'filterClass'], 'prop filterClass', 'name')

  const { menu, tagRows, tagTable: isTable } = elementType(type)
  for (const key of ['tags', 'y2', 'y2tags', ...(isTable ? ['setpoints'] : [])]) {
    const field = key !== 'tags' ? `prop ${key}` : `prop tags (${isTable ? 'table row' : 'trend pen'})`
    // Entries are handed over as they are. For a table, the loop further down looks inside those
    // that are records.
    for (const [index, entry] of entriesOf(props[key])) {
      referrer.names('tag', entry, ['props', key, index], field, 'name')
    }
  }
  if (isTable) {
    for (const [index, row] of recordsOf(props.tags)) {
      // A row is read by `name` first: { name: 'A', tag: 'B' } refers to A at props.tags.0.name.
      // `tag` counts only where `name` is undefined or null, so an empty name still wins.
      const key = row.name === undefined || row.name === null ? 'tag' : 'name'
      referrer.names('tag', row[key], ['props', 'tags', index, key], 'prop tags (table row)', 'holder')
    }
  }
  if (tagRows) {
    const { called, fields, list } = tagRows
    for (const [index, row] of recordsOf(props[list])) {
      for (const field of fields) {
        // The field is added to the label only where a row has several, since one alone needs no
        // telling apart.
        const label = fields.length > 1 ? `${called} ${field}` : called
        referrer.names('tag', row[field], ['props', list, index, field], label, 'name')
      }
    }
  }
  if (menu) menuReferences(referrer, props.items)
}

function menuReferences(referrer: Referrer, items: unknown): void {
  const field = 'navigation menu item'
  if (typeof items === 'string') {
    // All screens share one string, so they are handed over together under the path of the whole
    // property.
    referrer.mentions('screen', menuScreens(items), ['props', 'items'], field, 'navItems')
    return
  }
  for (const [index, item] of recordsOf(items)) {
    referrer.names('screen', item.screenId, ['props', 'items', index, 'screenId'], field, 'holder')
  }
}

/** The screens of a menu written as "Home=main, alarms": an entry without a label names its screen alone. */
function menuScreens(items: string): string[] {
  // Without "=", lastIndexOf gives -1 and the slice starts at 0, which keeps the whole entry.
  // "A=B=main" gives "main", as the last sign counts. An empty entry gives an empty name.
  return items.split(',').map((item) => item.slice(item.lastIndexOf('=') + 1).trim())
}

/**
 * Anything but an array counts as empty, so callers can pass a property without looking at it
 * first.
 */
function entriesOf(list: unknown): Iterable<[number, unknown]> {
  return Array.isArray(list) ? list.entries() : []
}

function recordsOf(list: unknown): [number, Record<string, unknown>][] {
  // Filtering comes after numbering, so the index stays the place in the document: [null, {…}]
  // gives the record index 1.
  return [...entriesOf(list)].filter((entry): entry is [number, Record<string, unknown>] =>
    isRecord(entry[1]),
  )
}

interface ImageFill {
  assetId: string
  /** The path of the field that names the asset, from the searched value on. */
  at: DocumentPath
}

/** The image paints inside a value, at any depth. */
export function imageFills(value: unknown): ImageFill[] {
  const fills: ImageFill[] = []
  const search = (inner: unknown, at: DocumentPath) => {
    if (typeof inner !== 'object' || inner === null) return
    if (Array.isArray(inner)) {
      for (const [index, entry] of inner.entries()) search(entry, [...at, index])
    } else if (
      'type' in inner &&
      inner.type === 'image' &&
      'assetId' in inner &&
      typeof inner.assetId === 'string'
    ) {
      // For { style: { fill: [{ type: 'image', assetId: 'logo' }] } } the path is style, fill, 0,
      // assetId. A found paint is not searched further; an image record without a text as
      // `assetId` is searched like any other object.
      fills.push({ assetId: inner.assetId, at: [...at, 'assetId'] })
    } else {
      for (const [key, entry] of Object.entries(inner)) search(entry, [...at, key])
    }
  }
  search(value, [])
  return fills
}

/** The images that the elements of all screens and components are painted with. */
export function elementImages(
  project: Pick<Project, 'screens' | 'components'>,
  list = new ReferenceList(),
): Reference[] {
  const collect = (elements: readonly Element[], path: DocumentPath, label: string) => {
    for (const [index, element] of elements.entries()) {
      const { style, text, children } = element
      const elementPath = [...path, index]
      // Wrapping both fields in one object makes `at` begin with "style" or "text", which is the
      // path within the element.
      for (const { assetId, at } of imageFills({ style, text })) {
        const referrer = new Referrer(list, elementLabel(element, label), elementPath)
        referrer.names('asset', assetId, at, 'image fill', 'holder')
      }
      if (children) collect(children, [...elementPath, 'children'], childrenLabel(element, label))
    }
  }
  for (const [index, { name, elements }] of project.screens.entries()) {
    collect(elements, ['screens', index, 'elements'], `screen ${name}`)
  }
  for (const [index, { name, elements }] of project.components.entries()) {
    collect(elements, ['components', index, 'elements'], `component ${name}`)
  }
  // A caller that passes its own list can gather these references together with others.
  return list.references
}
