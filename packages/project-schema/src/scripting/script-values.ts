/*
 * Decides what a script may set on an element, and turns such values into the element that is
 * drawn. A value to be set is first matched to a definition from the scriptable table; without
 * one, the refusal explains whether the key is denied or unknown. Reading and drawing are separate
 * paths that map the same built-in keys to fields of the element, and treat every other key as one
 * of its props. Drawing does not repeat the range checks, and no function here changes the element
 * it is given.
 */
import { ownValue } from '@zelmora/basics'
import type { Element } from '../records/elements.ts'
import { type ElementStyle, type Paint, solidPaint, type TextStyle } from '../records/paint-and-text-style.ts'
import type { ScriptKeyDef } from './script-keys.ts'
import { DENY, ELEMENT_KEYS, NEVER_SCRIPTABLE, scriptableDef, scriptableProps } from './scriptable-table.ts'

type ScriptValue = string | number | boolean

interface ScriptKeyRefusal {
  ok: false
  /**
   * "invalid" is about the value; the other two are about the key, whatever the value.
   */
  code: 'invalid' | 'denied' | 'unknown_key'
  error: string
}
/** `value` is the value to store: a number that was given for a text becomes a text. */
type ScriptValueCheck = { ok: true; value: ScriptValue } | ScriptKeyRefusal

/** In UTF-16 code units. */
const SCRIPT_TEXT_MAX = 1024
const SCRIPT_COLOR_MAX = 64

const SHOWN_TEXT_MAX = 40

/**
 * Only the form is checked, not the meaning: 'hsl()' passes, since the brackets may be empty. The
 * last three forms are case-sensitive, so 'Transparent' is refused.
 */
const COLOR_FORMS = [
  /^#(?:[\da-f]{3}|[\da-f]{4}|[\da-f]{6}|[\da-f]{8})$/i,
  /^(?:rgb|hsl)a?\([a-z\d.%\s,/+-]*\)$/i,
  /^token:[A-Za-z_]\w*$/,
  /^var\(--[\w-]+\)$/,
  /^transparent$/,
]

export function isScriptColor(text: string): boolean {
  return text.length <= SCRIPT_COLOR_MAX && COLOR_FORMS.some((form) => form.test(text))
}

/** Whether a script may set the key of an element of that type to the value, which may be anything at all. */
export function checkScriptValue(type: string, key: string, value: unknown): ScriptValueCheck {
  const def = scriptableDef(type, key)
  if (!def) return refuseKey(type, key)
  // A number is good enough for a text.
  const given = def.kind === 'text' && Number.isFinite(value) ? String(value) : value
  // Returns the converted value, not the original: 42 for a label comes back as '42'.
  if (isAccepted(def, given)) return { ok: true, value: given }
  const error = `${type} ${key} must be ${wantedValue(def, given)} (got ${shownValue(given)})`
  return { ok: false, code: 'invalid', error }
}

function isAccepted(def: ScriptKeyDef, value: unknown): value is ScriptValue {
  switch (def.kind) {
    case 'bool':
      return typeof value === 'boolean'
    case 'number': {
      // A missing bound becomes infinite, so one comparison serves open and closed ranges.
      // Infinite values themselves are refused by the next line.
      const { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY, int } = def
      if (typeof value !== 'number' || !Number.isFinite(value)) return false
      return value >= min && value <= max && (!int || Number.isInteger(value))
    }
    case 'select':
      // Numbers are compared by their text, so 24 matches the option '24'. Booleans are left out:
      // true does not match an option 'true'.
      return (typeof value === 'string' || Number.isFinite(value)) && def.options.includes(String(value))
    case 'color':
      return typeof value === 'string' && isScriptColor(value)
    case 'text':
      return typeof value === 'string' && value.length <= SCRIPT_TEXT_MAX
  }
}

/**
 * The value matters only for a text: a string can have failed only by its length, anything else by
 * its type.
 */
function wantedValue(def: ScriptKeyDef, value: unknown): string {
  switch (def.kind) {
    case 'bool':
      return 'true or false'
    case 'number':
      return `${def.int ? 'a whole number' : 'a number'}${range(def.min, def.max)}`
    case 'select':
      return `one of ${def.options.join(', ')}`
    case 'color':
      return 'a colour: #hex, rgb(), hsl(), token:<name> or var(--name)'
    case 'text':
      return typeof value === 'string' ? `text of at most ${SCRIPT_TEXT_MAX} characters` : 'text'
  }
}

/**
 * Begins with a space, or is empty without bounds, so that it can be appended directly: "a number"
 * + " of at least 1".
 */
function range(min: number | undefined, max: number | undefined): string {
  if (min !== undefined && max !== undefined) return ` from ${min} to ${max}`
  if (min !== undefined) return ` of at least ${min}`
  return max === undefined ? '' : ` of at most ${max}`
}

function shownValue(value: unknown): string {
  if (typeof value === 'string') {
    // Quoting also escapes line breaks, which keeps the message on one line. The cut comes before
    // the quoting, so the closing quote is always there.
    return JSON.stringify(value.length > SHOWN_TEXT_MAX ? `${value.slice(0, SHOWN_TEXT_MAX)}…` : value)
  }
  // null needs its own test because its `typeof` is 'object'. Objects and arrays are shown by type
  // alone.
  const isPlain = value === null || ['number', 'boolean', 'undefined'].includes(typeof value)
  return isPlain ? String(value) : typeof value
}

/** Why a key without a definition is refused. */
export function refuseKey(type: string, key: string): ScriptKeyRefusal {
  const settable = `Scriptable: ${scriptableProps(type).join(', ') || 'none'}`
  const neverReason = NEVER_SCRIPTABLE.includes(key) ? 'never scriptable' : undefined
  // A reason given for this type wins over the general one. Both lookups see own keys only, so
  // 'constructor' finds no reason and ends as an unknown key.
  const reason = ownValue(ownValue(DENY, type) ?? {}, key) ?? neverReason
  if (reason) {
    const error = `${type} has no scriptable property '${key}' (${reason}). ${settable}`
    return { ok: false, code: 'denied', error }
  }
  const everywhere = Object.keys(ELEMENT_KEYS).join(', ')
  const error = `${type} has no property '${key}'. ${settable}; every element also takes ${everywhere}`
  return { ok: false, code: 'unknown_key', error }
}

/** What a script reads while nothing was set: the element's own value, or null. */
export function storedScriptValue(element: Element, key: string): ScriptValue | null {
  const value = ownScriptValue(element, key)
  // Lists, objects, NaN and absent values all end as null, so a script never receives a part of
  // the element that it could change.
  return typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)
    ? (value as ScriptValue)
    : null
}

/**
 * Its cases must stay in step with those of `applyScriptValues`: a built-in key missing here would
 * be looked up in the props instead.
 */
function ownScriptValue(element: Element, key: string): unknown {
  const { style, text } = element
  switch (key) {
    case 'visible':
      return !element.hidden
    case 'enabled':
    case 'blink':
      return null
    case 'x':
    case 'y':
    case 'w':
    case 'h':
    case 'rotation':
      return element[key]
    case 'opacity':
      return style?.opacity
    case 'style.fill':
      return solidColor(style?.fills)
    case 'style.stroke':
      return solidColor(style?.strokes)
    case 'style.strokeWidth':
      return style?.strokeWidth
    case 'style.radius':
      return style?.radius
    case 'text.fontSize':
      return text?.fontSize
    case 'text.color':
      return solidColor(text?.fill)
    case 'text.weight':
      return text?.fontWeight
    case 'text.align':
      return text?.align
    default:
      return ownValue(element.props, key)
  }
}

/** The colour of the topmost visible solid paint; the last of a list lies on top. */
function solidColor(paints: Paint | readonly Paint[] | undefined): string | null {
  // Brings a single paint, a list and an absent value into one list. A paint without a `visible`
  // key counts as visible.
  const top = [paints ?? []].flat().findLast((paint) => paint.type === 'solid' && paint.visible !== false)
  return top?.type === 'solid' ? top.color : null
}

const TEXT_ALIGNMENTS = ['left', 'center', 'right', 'justify'] as const

/**
 * The element as it is drawn with the values that scripts have set. Values for visibility, enabling and blinking are
 * not applied here, but by the drawing itself. A value of the wrong kind for a built-in key is passed over.
 */
export function applyScriptValues(element: Element, values: Readonly<Record<string, unknown>>): Element {
  const fields: Partial<Pick<Element, 'x' | 'y' | 'w' | 'h' | 'rotation'>> = {}
  const props: [string, unknown][] = []
  const style: ElementStyle = {}
  const text: TextStyle = {}
  // A copy, because links are deleted from it below and the element's own must remain.
  const links = { ...element.style?.refs }

  for (const [key, value] of Object.entries(values)) {
    switch (key) {
      case 'visible':
      case 'enabled':
      case 'blink':
        break
      case 'x':
      case 'y':
      case 'w':
      case 'h':
      case 'rotation':
        if (typeof value === 'number') fields[key] = value
        break
      case 'opacity':
        if (typeof value === 'number') style.opacity = value
        break
      case 'style.fill':
        if (typeof value !== 'string') break
        style.fills = [solidPaint(value)]
        // The set colour replaces the link; if it stayed, the result would name a token beside a
        // paint that no longer comes from it.
        delete links.fill
        break
      case 'style.stroke':
        if (typeof value !== 'string') break
        style.strokes = [solidPaint(value)]
        delete links.stroke
        break
      case 'style.strokeWidth':
        if (typeof value === 'number') style.strokeWidth = value
        break
      case 'style.radius':
        if (typeof value !== 'number') break
        style.radius = value
        delete links.radius
        break
      case 'text.fontSize':
        if (typeof value === 'number') text.fontSize = value
        break
      case 'text.color':
        if (typeof value === 'string') text.fill = solidPaint(value)
        break
      case 'text.weight':
        if (typeof value === 'number') text.fontWeight = value
        break
      case 'text.align': {
        // Gives the value back as one of the known alignments; 'middle' finds nothing and is
        // passed over.
        const align = TEXT_ALIGNMENTS.find((known) => known === value)
        if (align) text.align = align
        break
      }
      default:
        // Any other key goes to the widget's props as it stands, whatever its kind.
        props.push([key, value])
    }
  }

  // A shallow copy: nested objects are still shared with the element, so the lines below replace
  // them and never write into them.
  const drawn = { ...element, ...fields }
  if (props.length > 0) drawn.props = { ...element.props, ...Object.fromEntries(props) }
  if (isSet(style)) drawn.style = styleWith(element.style, style, links)
  if (isSet(text)) drawn.text = { ...element.text, ...text }
  // Without an applied change the same object is returned, so a caller can tell by identity that
  // nothing differs.
  return isSet(fields) || props.length > 0 || isSet(style) || isSet(text) ? drawn : element
}

function styleWith(
  own: ElementStyle | undefined,
  set: ElementStyle,
  links: NonNullable<ElementStyle['refs']>,
): ElementStyle {
  // The old links are taken out here, since the spread would bring back those that were just
  // deleted.
  const { refs: _, ...style } = { ...own, ...set }
  // A width of the element or of the script stands, even 0; only a missing one becomes 1.
  if (set.strokes) style.strokeWidth ??= 1
  // Empty links are dropped, and `refs` is left out altogether when none remains.
  const kept = Object.entries(links).filter(([, token]) => token)
  return kept.length > 0 ? { ...style, refs: Object.fromEntries(kept) } : style
}

function isSet(fields: object): boolean {
  return Object.keys(fields).length > 0
}
