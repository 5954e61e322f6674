import { ownValue } from '@zelmora/basics'
import { ELEMENT_TYPES, type ElementType } from '../elements/element-types.ts'
import {
  between,
  bool,
  color,
  number,
  oneOf,
  type ScriptKeyDef,
  type ScriptKeys,
  wholeBetween,
} from './script-keys.ts'

/**
 * What a project script may change about a drawn element, per widget type, and why it may not change the rest.
 * Nothing in here reaches a tag, a binding, an action, a permission or a write limit.
 */

/** The keys that every element takes. */
export const ELEMENT_KEYS: ScriptKeys = {
  visible: bool,
  enabled: bool,
  blink: bool,
  x: number,
  y: number,
  w: between(1, 100_000),
  h: between(1, 100_000),
  rotation: number,
  opacity: between(0, 1),
  'style.fill': color,
  'style.stroke': color,
  'style.strokeWidth': between(0, 1000),
  'style.radius': between(0, 10_000),
  'text.fontSize': between(4, 512),
  'text.color': color,
  'text.weight': wholeBetween(100, 900),
  'text.align': oneOf('left', 'center', 'right', 'justify'),
}

/** The widget properties that a script may set, by type. */
export const SCRIPTABLE: Readonly<Record<string, ScriptKeys>> = byType(({ scriptable = {} }) => scriptable)

/** Widget properties that no script sets, with the reason that the script's author is told. */
export const DENY: Readonly<Record<string, Readonly<Record<string, string>>>> = byType(
  ({ denied = {} }) => denied,
)

function byType<Fact>(fact: (type: ElementType) => Fact): Record<string, Fact> {
  return Object.fromEntries(Object.entries(ELEMENT_TYPES).map(([name, type]) => [name, fact(type)]))
}

/** Element fields that no script sets on any element, unless the widget type has a settable property of that name. */
export const NEVER_SCRIPTABLE: readonly string[] = [
  'id',
  'type',
  'bindings',
  'events',
  'permission',
  'confirmOverride',
  'drivers',
  'animations',
  'component',
  'params',
  'overrides',
  'variant',
  'children',
  'locked',
  'contentScale',
]

export function scriptableDef(type: string, key: string): ScriptKeyDef | undefined {
  return ownValue(ELEMENT_KEYS, key) ?? ownValue(ownValue(SCRIPTABLE, type) ?? {}, key)
}

/** The widget type's settable properties, without the keys that every element takes. */
export function scriptableProps(type: string): string[] {
  return Object.keys(ownValue(SCRIPTABLE, type) ?? {})
}
