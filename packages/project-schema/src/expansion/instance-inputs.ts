import { numberFromText, ownValue } from '@zelmora/basics'
import { overrideTextScale } from '../layout/text-size.ts'
import type { Component, Element, ElementOverride } from '../records/elements.ts'
import { mapList, mapValues, withFields } from '../records/keep-identity.ts'
import type { ElementStyle } from '../records/paint-and-text-style.ts'
import type { ParamDef, ParamValue } from '../records/vocabulary.ts'
import { type FillContext, fillDeep } from './templates.ts'

/** What an instance gives to its component master: parameter values, a variant and changes to single children. */

export type ParamValues = Record<string, ParamValue>
export type Overrides = Record<string, ElementOverride>

/** The values of all parameters: the given ones, also those without a definition, and the defaults of the others. */
export function paramValues(definitions: ParamDef[], given: ParamValues = {}): ParamValues {
  const values = new Map<string, ParamValue>()
  const types = new Map<string, ParamDef['type']>()
  for (const { name, type, default: value } of definitions) {
    if (!types.has(name)) types.set(name, type)
    if (value !== undefined) values.set(name, value)
  }
  for (const [name, value] of Object.entries(given)) values.set(name, typedValue(types.get(name), value))
  return Object.fromEntries(values)
}

/** A value in the parameter's type. Templates and older documents give texts for every type. */
function typedValue(type: ParamDef['type'] | undefined, value: ParamValue): ParamValue {
  if (typeof value !== 'string') return value
  if (type === 'number') return numberFromText(value) ?? value
  return type === 'bool' ? value === 'true' : value
}

/** The parameters inside an instance, whose given values may use the scope in which the instance stands. */
export function instanceParams(
  definitions: ParamDef[],
  given: ParamValues | undefined,
  outer: FillContext,
): ParamValues {
  return paramValues(definitions, given && mapValues(given, (value) => fillDeep(value, outer)))
}

/** The parameters inside an instance that gives no values. */
export function componentDefaults(component: Component): ParamValues {
  return paramValues(component.params)
}

function defaultVariantSelection(component: Component): Record<string, string> {
  const axes = component.variantAxes ?? []
  return Object.fromEntries(axes.flatMap(({ name, values: [first] }) => (first ? [[name, first]] : [])))
}

/** The overrides of every variant that the selection matches; one that names more axes wins over one with fewer. */
export function variantOverrides(
  component: Component,
  selection: Record<string, string> | undefined,
): Overrides | undefined {
  if (!component.variants?.length) return undefined
  const selected = { ...defaultVariantSelection(component), ...selection }
  return component.variants
    .map(({ values, overrides }) => ({ axes: Object.entries(values), overrides }))
    .filter(({ axes }) => axes.every(([axis, value]) => ownValue(selected, axis) === value))
    .sort((a, b) => a.axes.length - b.axes.length)
    .reduce<Overrides | undefined>(
      (merged, { overrides }) =>
        Object.keys(overrides).length > 0 ? mergeOverrides(merged, overrides) : merged,
      undefined,
    )
}

/** Merges both maps child by child. Where both change the same, the second wins. */
export function mergeOverrides(
  first: Overrides | undefined,
  second: Overrides | undefined,
): Overrides | undefined {
  if (!first || !second) return first ?? second
  const merged = Object.entries(second).map(([childId, override]) => {
    const base = ownValue(first, childId)
    return [childId, base ? mergeOverride(base, override) : override] as const
  })
  return { ...first, ...Object.fromEntries(merged) }
}

function mergeOverride(first: ElementOverride, second: ElementOverride): ElementOverride {
  const merged: ElementOverride = {
    props: { ...first.props, ...second.props },
    bindings: { ...first.bindings, ...second.bindings },
  }
  const hidden = second.hidden ?? first.hidden
  const style = mergeStyle(first.style, second.style)
  const textScale = overrideTextScale(second) ?? overrideTextScale(first)
  if (hidden !== undefined) merged.hidden = hidden
  if (style) merged.style = style
  if (textScale !== undefined) merged.textScale = textScale
  return merged
}

function mergeStyle(
  first: ElementStyle | undefined,
  second: ElementStyle | undefined,
): ElementStyle | undefined {
  return first && second ? { ...first, ...second } : (first ?? second)
}

/**
 * The children with their overrides, which reach a child at any depth of the master, but not into the instances that
 * the master holds.
 */
export function applyOverrides(children: Element[], overrides: Overrides | undefined): Element[] {
  if (!overrides) return children
  return mapList(children, (child) => {
    const override = ownValue(overrides, child.id)
    const changed = override ? overridden(child, override) : child
    return changed.children
      ? withFields(changed, { children: applyOverrides(changed.children, overrides) })
      : changed
  })
}

function overridden(child: Element, override: ElementOverride): Element {
  const changes: Partial<Element> = {
    props: { ...child.props, ...override.props },
    bindings: { ...child.bindings, ...override.bindings },
    hidden: override.hidden ?? child.hidden,
  }
  const textScale = overrideTextScale(override)
  if (override.style) changes.style = mergeStyle(child.style, override.style)
  if (textScale !== undefined) changes.textScale = textScale
  return { ...child, ...changes }
}
