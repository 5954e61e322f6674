import { isRecord, numberFromText, ownValue } from '@zelmora/basics'
import type { Action } from '../records/actions.ts'
import type { ChannelDriver } from '../records/animations.ts'
import { type Element, EXTRA_EVENTS } from '../records/elements.ts'
import { mapList, mapValues, withFields } from '../records/keep-identity.ts'
import type { AlarmDef, Binding } from '../records/tags.ts'
import type { ParamValue } from '../records/vocabulary.ts'
import { translatedProps } from '../texts/project-language.ts'

/**
 * Texts of a project may hold "${NAME}", the value of a site variable, and "{NAME}", an input of the component master
 * or popup screen that holds the text. A template whose name has no value stays in the text; the checks warn about it.
 */
export interface FillContext {
  /** Values of "${NAME}". */
  vars?: Readonly<Record<string, ParamValue>> | undefined
  /** Values of "{NAME}". */
  params?: Readonly<Record<string, ParamValue>> | undefined
  /**
   * Gives the text that people read in place of a stored one. Where it is absent, the texts stay as they are stored.
   */
  textFor?: ((text: string) => string) | undefined
  /** Limits what filling may cost in all. Where it is absent, only each text has its limit. */
  budget?: FillBudget | undefined
}

/** A limit that all texts share which are filled with it. When it is spent, templates stay in the text. */
interface FillBudget {
  characters: number
}

const ANY_TEMPLATE = /\{[A-Za-z_]\w*\}/
const WHOLE_TEMPLATE = /^(\$?)\{([A-Za-z_]\w*)\}$/
const VARIABLE_TEMPLATE = /\$\{([A-Za-z_]\w*)\}/g
const PARAMETER_TEMPLATE = /(?<!\$)\{([A-Za-z_]\w*)\}/g

export function hasTemplate(text: string): boolean {
  return ANY_TEMPLATE.test(text)
}

/** The names that a text's templates use, in order of occurrence, repeats included. */
export function templateNames(text: string): { params: string[]; vars: string[] } {
  if (!text.includes('{')) return { params: [], vars: [] }
  return {
    params: Array.from(text.matchAll(PARAMETER_TEMPLATE), (match) => match[1]!),
    vars: Array.from(text.matchAll(VARIABLE_TEMPLATE), (match) => match[1]!),
  }
}

export function fillTemplate(text: string, { vars, params, budget }: FillContext): string {
  if (!text.includes('{')) return text
  let filled = text
  if (vars) filled = replaceKnown(filled, VARIABLE_TEMPLATE, vars, budget)
  // Parameters come last, since the value of a variable may itself name one.
  if (params) filled = replaceKnown(filled, PARAMETER_TEMPLATE, params, budget)
  return filled
}

/**
 * So many characters templates may add to one text; further templates stay in it. Without a limit, a master that holds
 * itself and hands on "{name}{name}" would multiply the text at each level until memory ends.
 */
const FILLED_TEXT_MAX = 100_000

/** Finding a template takes as long as copying that many characters. */
const TEMPLATE_COST = 20

function replaceKnown(
  text: string,
  pattern: RegExp,
  values: Readonly<Record<string, ParamValue>>,
  budget: FillBudget = { characters: Number.POSITIVE_INFINITY },
): string {
  let added = 0
  return text.replace(pattern, (template, name: string) => {
    const value = ownValue(values, name)
    budget.characters -= TEMPLATE_COST
    if (value === undefined || added > FILLED_TEXT_MAX || budget.characters < 0) return template
    const shown = String(value)
    added += shown.length
    budget.characters -= shown.length
    return shown
  })
}

/**
 * The value with every text in it filled. A text that is exactly one template becomes the template's value, with its
 * type. So this is only for places that may hold any value.
 */
export function fillDeep(value: ParamValue, context: FillContext): ParamValue
export function fillDeep(value: unknown, context: FillContext): unknown
export function fillDeep(value: unknown, context: FillContext): unknown {
  if (typeof value === 'string') return fillText(value, context)
  if (Array.isArray(value)) return mapList(value, (item) => fillDeep(item, context))
  if (isRecord(value)) return mapValues(value, (item) => fillDeep(item, context))
  return value
}

function fillText(text: string, context: FillContext): ParamValue {
  if (!text.includes('{')) return text
  const whole = WHOLE_TEMPLATE.exec(text)
  const values = whole?.[1] ? context.vars : context.params
  const value = whole && values && ownValue(values, whole[2]!)
  return value ?? fillTemplate(text, context)
}

/** The characters to escape in each kind of string, so that a filled value cannot end the string that holds it. */
const ESCAPED_IN_STRING = { "'": /[\\'\n\r]/g, '"': /[\\"\n\r]/g, '`': /[\\`$]/g }
type Quote = keyof typeof ESCAPED_IN_STRING

/** A line break is written as "\n", since one after a backslash would vanish. */
function escapeCharacter(character: string): string {
  if (character === '\n') return '\\n'
  return character === '\r' ? '\\r' : `\\${character}`
}

const EXPRESSION_PIECE = /\\|['"`]|(\$?)\{([A-Za-z_]\w*)\}/g

/** Fills the templates of an expression so that it stays a valid expression: a text becomes a string literal. */
export function fillExpr(
  expression: string,
  { vars, params, budget = { characters: Number.POSITIVE_INFINITY } }: FillContext,
): string {
  if (!expression.includes('{')) return expression
  let filled = ''
  let copiedTo = 0
  let quote: Quote | undefined
  EXPRESSION_PIECE.lastIndex = 0
  for (let piece = EXPRESSION_PIECE.exec(expression); piece; piece = EXPRESSION_PIECE.exec(expression)) {
    const [text, dollar = '', name] = piece
    budget.characters -= TEMPLATE_COST
    if (budget.characters < 0) break
    if (name === undefined) {
      if (text === '\\') {
        if (quote) EXPRESSION_PIECE.lastIndex++
      } else if (!quote) quote = text as Quote
      else if (text === quote) quote = undefined
      continue
    }
    const variable = dollar && vars ? ownValue(vars, name) : undefined
    const value = variable ?? (params && ownValue(params, name))
    if (value === undefined || filled.length > expression.length + FILLED_TEXT_MAX) continue
    // Where a "$" is no part of a variable's template, it stays before the filled parameter.
    const start = variable === undefined ? piece.index + dollar.length : piece.index
    const end = EXPRESSION_PIECE.lastIndex
    const shown = quote
      ? String(value).replace(ESCAPED_IN_STRING[quote], escapeCharacter)
      : operandText(value, expression, start, end)
    filled += expression.slice(copiedTo, start) + shown
    budget.characters -= shown.length
    copiedTo = end
  }
  return filled + expression.slice(copiedTo)
}

/** A number that both the scripts' strict mode and the window's expressions read in the same way. */
const PLAIN_DECIMAL = /^-?(?:(?:0|[1-9]\d*)(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?$/
const POWER_AHEAD = /\s*\*\*/y
const MEMBER_AHEAD = /\s*\.[A-Za-z_$]/y

/** The value as an operand in place of the expression's characters from `start` to `end`. */
function operandText(value: ParamValue, expression: string, start: number, end: number): string {
  if (typeof value === 'boolean') return String(value)
  const number = typeof value === 'number' ? value : numberFromText(value)
  if (number === undefined) return JSON.stringify(value)
  const text = typeof value === 'string' && PLAIN_DECIMAL.test(value) ? value : String(number)
  const before = expression[start - 1]
  const signed = text.startsWith('-')
  const wouldBreak =
    (signed && (before === '-' || before === '+' || matchesAt(POWER_AHEAD, expression, end))) ||
    matchesAt(MEMBER_AHEAD, expression, end)
  return wouldBreak ? `(${text})` : text
}

function matchesAt(sticky: RegExp, text: string, index: number): boolean {
  sticky.lastIndex = index
  return sticky.test(text)
}

function fillBinding(binding: Binding, context: FillContext): Binding {
  return 'tag' in binding
    ? withFields(binding, { tag: fillTemplate(binding.tag, context) })
    : withFields(binding, { expr: fillExpr(binding.expr, context) })
}

/**
 * Fills an action. Only the value that it writes or hands on may change its type by that: the tag "101" stays a text.
 */
function fillAction(action: Action, context: FillContext): Action {
  return mapValues<unknown>(action, (value, key) =>
    typeof value === 'string' && (key === 'tag' || key === 'locale')
      ? fillTemplate(value, context)
      : fillDeep(value, context),
  ) as Action
}

export function fillEvents(events: Element['events'], context: FillContext): Element['events'] {
  const fillList = (actions: Action[]) => mapList(actions, (action) => fillAction(action, context))
  const filled: Partial<Element['events']> = { click: fillList(events.click) }
  for (const name of EXTRA_EVENTS) {
    const actions = events[name]
    if (actions) filled[name] = fillList(actions)
  }
  return withFields(events, filled)
}

function fillDriver(driver: ChannelDriver, context: FillContext): ChannelDriver {
  switch (driver.kind) {
    case 'tag':
      return withFields(driver, { tag: fillTemplate(driver.tag, context) })
    case 'expression':
      return withFields(driver, { expr: fillExpr(driver.expr, context) })
    case 'list':
      return withFields(driver, { input: fillBinding(driver.input, context) })
    case 'flash':
      return driver.input ? withFields(driver, { input: fillBinding(driver.input, context) }) : driver
    case 'always':
      return driver
  }
}

export function fillProps(props: Element['props'], context: FillContext): Element['props'] {
  const filled = mapValues(props, (value) => fillDeep(value, context))
  const { textFor } = context
  if (!textFor) return filled
  // Templates may stand in the name of a translated text, and in the text itself.
  return translatedProps(filled, (text) => {
    const shown = textFor(text)
    return shown === text ? text : fillTemplate(shown, context)
  })
}

export function fillElement(element: Element, context: FillContext): Element {
  const filled: Partial<Element> = {
    props: fillProps(element.props, context),
    bindings: mapValues(element.bindings, (binding) => fillBinding(binding, context)),
    events: fillEvents(element.events, context),
    animations: mapList(element.animations, (animation) =>
      withFields(animation, { input: fillBinding(animation.input, context) }),
    ),
  }
  if (element.name !== undefined) filled.name = fillTemplate(element.name, context)
  if (element.drivers)
    filled.drivers = mapValues(element.drivers, (driver) => driver && fillDriver(driver, context))
  return withFields(element, filled)
}

const ALARM_TEXTS = ['message', 'cause', 'consequence', 'action', 'area'] as const

export function fillAlarm(alarm: AlarmDef, context: FillContext): AlarmDef {
  const filled: Partial<AlarmDef> = {}
  for (const key of ALARM_TEXTS) {
    const text = alarm[key]
    if (text !== undefined) filled[key] = fillTemplate(text, context)
  }
  if (alarm.suppressWhen !== undefined) filled.suppressWhen = fillExpr(alarm.suppressWhen, context)
  if (alarm.loopIn) filled.loopIn = fillAction(alarm.loopIn, context)
  return withFields(alarm, filled)
}
