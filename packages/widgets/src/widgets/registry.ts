import type { WidgetDef } from './shared/definition.ts'

/** The types that a screen can be built of, in the order of the project editor's palette. */
export const WIDGETS: readonly WidgetDef[] = []

/** The types that group other elements or carry their clicks. */
export const STRUCTURAL_WIDGETS: readonly WidgetDef[] = []

export const WIDGET_MAP: ReadonlyMap<string, WidgetDef> = new Map(
  [...WIDGETS, ...STRUCTURAL_WIDGETS].map((definition) => [definition.type, definition]),
)
