import { expandElements, type ResolvedElement } from '../expansion/expand-elements.ts'
import { screenById } from '../project-index.ts'
import type { Action } from '../records/actions.ts'
import { type Element, EVENT_NAMES } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import type { Binding } from '../records/tags.ts'
import type { ProjectProblem } from '../shared/json.ts'
import { tagsByName } from '../tags/tags-by-name.ts'
import { type FillContext, hasTemplate, templateNames } from '../templates.ts'
import { error, warning } from './problems.ts'

/** The names that elements may refer to, gathered once for all screens and components. */
export interface KnownNames {
  project: Project
  tags: ReadonlyMap<string, unknown>
  variables: ReadonlySet<string>
  scripts: ReadonlySet<string>
  /** Of all layout screens. */
  slots: ReadonlySet<string>
}

export function knownNames(project: Project): KnownNames {
  const slots = new Set(['main'])
  const addSlots = (elements: readonly Element[]) => {
    for (const { type, props, children } of elements) {
      if (type === 'core.screenSlot' && typeof props.slot === 'string') slots.add(props.slot)
      if (children) addSlots(children)
    }
  }
  for (const { kind, elements } of project.screens) if (kind === 'layout') addSlots(elements)
  return {
    project,
    tags: tagsByName(project.tags),
    variables: new Set(project.variables.map(({ name }) => name)),
    scripts: new Set(project.scripts.map(({ id }) => id)),
    slots,
  }
}

/** The elements of a screen or component master, checked as they are drawn: filled, and with what instances hold. */
export interface CheckedOwner {
  label: string
  /** The path of the owner. */
  base: string
  elements: Element[]
  context: FillContext
  /** A master's tags may depend on inputs that only its instances give. */
  skipUnfilled?: boolean
}

export function expandedElementProblems(
  { label, base, elements, context, skipUnfilled = false }: CheckedOwner,
  names: KnownNames,
): ProjectProblem[] {
  const problems: ProjectProblem[] = []
  for (const element of expandElements(names.project, elements, context)) {
    if (skipUnfilled && hasUnfilledTag(element)) continue
    const where = `${label}/${element.name || element.id}`
    const { text: reason } = element.props
    if (element.type === 'core.missing' && typeof reason === 'string') {
      problems.push(error(base, `${where}: ${reason}`))
      continue
    }
    for (const [property, binding] of Object.entries(element.bindings)) {
      for (const text of bindingWarnings(binding, names)) {
        problems.push(warning(`${base}.bindings.${property}`, `${where}: ${text}`))
      }
    }
    for (const event of EVENT_NAMES) {
      for (const action of element.events[event] ?? []) {
        for (const text of actionWarnings(action, names)) {
          problems.push(warning(`${base}.events`, `${where}: ${text}`))
        }
      }
    }
  }
  return problems
}

function hasUnfilledTag({ bindings }: ResolvedElement): boolean {
  return Object.values(bindings).some((binding) => 'tag' in binding && hasTemplate(binding.tag))
}

function bindingWarnings(binding: Binding, { tags, variables }: KnownNames): string[] {
  if ('expr' in binding) {
    const unknown = templateNames(binding.expr).vars.filter((name) => !variables.has(name))
    return unknown.map((name) => `unknown variable \${${name}}`)
  }
  if (tags.has(binding.tag)) return []
  return hasTemplate(binding.tag)
    ? [`unfilled input or unknown variable in "${binding.tag}"`]
    : [`unknown tag "${binding.tag}"`]
}

function actionWarnings(action: Action, { project, tags, slots, scripts }: KnownNames): string[] {
  const warnings: string[] = []
  if ('tag' in action && !hasTemplate(action.tag) && !tags.has(action.tag)) {
    warnings.push(`action uses unknown tag "${action.tag}"`)
  }
  if ('target' in action && action.target !== undefined && !slots.has(action.target)) {
    warnings.push(`no layout screen has a slot "${action.target}"`)
  }
  if (action.type === 'navigate' && !screenById(project.screens, action.screenId)) {
    warnings.push(`navigates to unknown screen "${action.screenId}"`)
  }
  if (action.type === 'openPopup') warnings.push(...popupWarnings(action, project))
  if (action.type === 'script' && !scripts.has(action.scriptId)) {
    warnings.push(`unknown script "${action.scriptId}"`)
  }
  return warnings
}

function popupWarnings(
  { screenId, params }: Extract<Action, { type: 'openPopup' }>,
  project: Project,
): string[] {
  const popup = screenById(project.screens, screenId)
  if (!popup) return [`opens unknown popup "${screenId}"`]
  const warnings = popup.kind === 'popup' ? [] : [`"${popup.name}" is not a popup screen`]
  const inputs = new Set(popup.params.map(({ name }) => name))
  for (const input of Object.keys(params)) {
    if (!inputs.has(input)) warnings.push(`popup "${popup.name}" has no input "${input}"`)
  }
  for (const [input, value] of Object.entries(params)) {
    if (typeof value === 'string' && hasTemplate(value)) {
      warnings.push(`unfilled input in popup value ${input}="${value}"`)
    }
  }
  return warnings
}
