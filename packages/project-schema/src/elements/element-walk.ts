import type { Action } from '../records/actions.ts'
import { type Component, type Element, EVENT_NAMES } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import { componentById } from '../records/project-index.ts'
import type { Screen } from '../records/screens.ts'
import type { Binding } from '../records/tags.ts'

/** Visits every element of every screen, then of every component master, each one before its children. */
export function allElements(
  project: { screens: readonly Screen[]; components?: readonly Component[] | undefined },
  visit: (element: Element, owner: Screen | Component) => void,
): void {
  const visitList = (elements: readonly Element[], owner: Screen | Component) => {
    for (const element of elements) {
      visit(element, owner)
      if (element.children) visitList(element.children, owner)
    }
  }
  for (const owner of [...project.screens, ...(project.components ?? [])]) visitList(owner.elements, owner)
}

/** Adds the ids of the components that the elements use, directly and through masters, hidden elements included. */
export function componentsUsed(
  project: Pick<Project, 'components'>,
  elements: readonly Element[],
  used: Set<string> = new Set(),
): Set<string> {
  // A stack in place of recursion: masters may form a chain as long as the document.
  const pending = [directlyUsed(elements).values()]
  for (let list = pending.at(-1); list; list = pending.at(-1)) {
    const { value: component, done } = list.next()
    if (done) {
      pending.pop()
    } else if (!used.has(component)) {
      used.add(component)
      const master = componentById(project.components, component)
      if (master) pending.push(directlyUsed(master.elements).values())
    }
  }
  return used
}

const componentsByList = new WeakMap<readonly Element[], string[]>()

/**
 * The components of the instances among the elements and their children. Remembered by list, since many masters may
 * share one.
 */
function directlyUsed(elements: readonly Element[]): string[] {
  const known = componentsByList.get(elements)
  if (known) return known
  const components = new Set<string>()
  const visit = ({ type, component, children }: Element) => {
    if (type === 'core.component' && component !== undefined) components.add(component)
    children?.forEach(visit)
  }
  elements.forEach(visit)
  const found = [...components]
  componentsByList.set(elements, found)
  return found
}

type TagUser = Pick<Element, 'bindings' | 'events' | 'children'>

/** The tags that the bindings and actions of the elements name, in order, repeats included. */
export function tagRefsOf(elements: readonly TagUser[]): string[] {
  const tags: string[] = []
  const collect = ({ bindings, events, children }: TagUser) => {
    for (const binding of Object.values(bindings)) addBindingTags(binding, tags)
    for (const name of EVENT_NAMES) for (const action of events[name] ?? []) addActionTag(action, tags)
    children?.forEach(collect)
  }
  elements.forEach(collect)
  return tags
}

const TAG_CALL = /tag\(\s*['"]([^'"]+)['"]\s*\)/g

function addBindingTags(binding: Binding, tags: string[]): void {
  if ('tag' in binding) tags.push(binding.tag)
  else for (const [, tag] of binding.expr.matchAll(TAG_CALL)) tags.push(tag!)
}

function addActionTag(action: Action, tags: string[]): void {
  if ('tag' in action) tags.push(action.tag)
}
