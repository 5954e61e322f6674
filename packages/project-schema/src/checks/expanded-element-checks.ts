/*
 * Expands the elements of a screen or component master as they would be drawn and turns faults of
 * the result into problems: placeholders for failed expansions become errors, unknown names in
 * bindings and actions become warnings. The constructor builds the lookup sets from the project
 * once, after which owners can be checked one after another in any order. Each check spends a text
 * budget of its own and gives up with a single error when that is overspent. Input names of popups
 * are kept between calls, so an instance fits only the project state it was built from.
 */
import { EXPANSION_MAX, expandElements, type ResolvedElement } from '../expansion/expand-elements.ts'
import type { ParamValues } from '../expansion/instance-inputs.ts'
import { hasTemplate, templateNames } from '../expansion/templates.ts'
import type { Action } from '../records/actions.ts'
import { type Element, EVENT_NAMES } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import { recordsByName, screenById } from '../records/project-index.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { Screen } from '../records/screens.ts'
import type { Binding } from '../records/tags.ts'
import { projectVarDefaults, type VarValues } from '../site/variables.ts'
import { error, warning } from './problems.ts'

/** A screen or a component master. */
interface ElementOwner {
  label: string
  /**
   * Problems point here or just below, as in ".bindings.value" or ".events", not at the element's
   * own place. The message names the element instead.
   */
  path: string
  elements: Element[]
  /** The default values of the owner's inputs. */
  params: ParamValues
}

/**
 * Checks elements as they are drawn: with their templates filled in, and with the elements that component instances
 * stand for.
 */
export class ExpandedElementChecks {
  readonly #project: Project
  readonly #vars: VarValues
  readonly #tags: ReadonlyMap<string, unknown>
  readonly #variables: ReadonlySet<string>
  readonly #scripts: ReadonlySet<string>
  /** The names of the inputs of each popup screen that was asked about. */
  readonly #inputs = new Map<Screen, ReadonlySet<string>>()
  /** The names of the slots of all layout screens. */
  readonly #slots: ReadonlySet<string>

  constructor(project: Project) {
    this.#project = project
    // Variables take their default values here, so the findings hold for the project as written.
    this.#vars = projectVarDefaults(project)
    this.#tags = recordsByName(project.tags)
    this.#variables = new Set(project.variables.map(({ name }) => name))
    this.#scripts = new Set(project.scripts.map(({ id }) => id))
    // "main" counts as a slot even when no layout screen declares it.
    this.#slots = new Set(['main', ...project.screens.flatMap(slotsOf)])
  }

  /** `skipUnfilled` passes over the elements with a tag that still holds a template. */
  problemsOf(
    { label, path, elements, params }: ElementOwner,
    { skipUnfilled = false } = {},
  ): ProjectProblem[] {
    // An object, so that expandElements can count it down and the rest can be read afterwards.
    const budget = { characters: EXPANSION_MAX }
    const expanded = expandElements(this.#project, elements, { vars: this.#vars, params, budget })
    // The budget was spent, so that templates were left in the texts. Further findings would mean nothing.
    if (budget.characters < 0) return [error(path, `${label}: templates fill in too much text`)]
    // A master's tags may depend on inputs that only its instances give.
    const checked = skipUnfilled ? expanded.filter((element) => !hasUnfilledTag(element)) : expanded
    return [...this.#problemsIn(checked, label, path)]
  }

  /**
   * The loop does not descend into children: it covers the elements that stand in the expanded
   * list itself.
   */
  *#problemsIn(elements: readonly ResolvedElement[], label: string, path: string): Generator<ProjectProblem> {
    for (const element of elements) {
      const where = `${label}/${element.name || element.id}`
      const { text: reason } = element.props
      // The placeholder carries its reason as `text`, which gives messages such as "Main/i99:
      // Components draw too much". Its bindings and events are then passed over.
      if (element.type === 'core.missing' && typeof reason === 'string') {
        yield error(path, `${where}: ${reason}`)
        continue
      }
      for (const [property, binding] of Object.entries(element.bindings)) {
        for (const text of this.#bindingWarnings(binding)) {
          yield warning(`${path}.bindings.${property}`, `${where}: ${text}`)
        }
      }
      for (const event of EVENT_NAMES) {
        for (const action of element.events[event] ?? []) {
          for (const text of this.#actionWarnings(action)) {
            yield warning(`${path}.events`, `${where}: ${text}`)
          }
        }
      }
    }
  }

  #bindingWarnings(binding: Binding): string[] {
    if ('expr' in binding) {
      // Of an expression, only the variables are checked here, with one warning for each unknown
      // name.
      const unknown = templateNames(binding.expr).vars.filter((name) => !this.#variables.has(name))
      return unknown.map((name) => `unknown variable \${${name}}`)
    }
    // The lookup comes first, so a template left in the name matters only once no tag has that
    // exact name. It then changes the reason given: a value was not filled in, rather than a tag
    // being absent.
    if (this.#tags.has(binding.tag)) return []
    return hasTemplate(binding.tag)
      ? [`unfilled input or unknown variable in "${binding.tag}"`]
      : [`unknown tag "${binding.tag}"`]
  }

  /**
   * The checks do not exclude each other: one action can give several warnings. A tag that still
   * holds a template gives none here.
   */
  #actionWarnings(action: Action): string[] {
    const warnings: string[] = []
    if ('tag' in action && !hasTemplate(action.tag) && !this.#tags.has(action.tag)) {
      warnings.push(`action uses unknown tag "${action.tag}"`)
    }
    // An action without a target names no slot, so there is nothing to look up.
    if ('target' in action && action.target !== undefined && !this.#slots.has(action.target)) {
      warnings.push(`no layout screen has a slot "${action.target}"`)
    }
    if (action.type === 'navigate' && !screenById(this.#project.screens, action.screenId)) {
      warnings.push(`navigates to unknown screen "${action.screenId}"`)
    }
    if (action.type === 'openPopup') {
      for (const text of this.#popupWarnings(action)) warnings.push(text)
    }
    if (action.type === 'script' && !this.#scripts.has(action.scriptId)) {
      warnings.push(`unknown script "${action.scriptId}"`)
    }
    return warnings
  }

  #popupWarnings({ screenId, params }: Extract<Action, { type: 'openPopup' }>): string[] {
    const popup = screenById(this.#project.screens, screenId)
    // The other checks need the screen, so a missing one gives this warning alone. A screen of the
    // wrong kind still has its inputs checked.
    if (!popup) return [`opens unknown popup "${screenId}"`]
    const warnings = popup.kind === 'popup' ? [] : [`"${popup.name}" is not a popup screen`]
    // The cache is keyed by the screen object, so the set is built once however many actions open
    // that popup.
    const inputs = this.#inputs.get(popup) ?? new Set(popup.params.map(({ name }) => name))
    this.#inputs.set(popup, inputs)
    // Only surplus names are reported. An input that the action leaves out gives no warning.
    for (const input of Object.keys(params)) {
      if (!inputs.has(input)) warnings.push(`popup "${popup.name}" has no input "${input}"`)
    }
    for (const [input, value] of Object.entries(params)) {
      // Values can be other than text, and only a text can hold a template.
      if (typeof value === 'string' && hasTemplate(value)) {
        warnings.push(`unfilled input in popup value ${input}="${value}"`)
      }
    }
    return warnings
  }
}

/**
 * Screens of other kinds give an empty list. Slots are found at any depth, and one whose `slot` is
 * not a text is passed over.
 */
function slotsOf({ kind, elements }: Screen): string[] {
  const slots: string[] = []
  const search = (list: readonly Element[]) => {
    for (const { type, props, children } of list) {
      if (type === 'core.screenSlot' && typeof props.slot === 'string') slots.push(props.slot)
      if (children) search(children)
    }
  }
  if (kind === 'layout') search(elements)
  return slots
}

/**
 * Only tag names count. An expression with an open template does not make its element unfilled.
 */
function hasUnfilledTag({ bindings }: ResolvedElement): boolean {
  return Object.values(bindings).some((binding) => 'tag' in binding && hasTemplate(binding.tag))
}
