/*
 * Replaces text in certain widget properties by the rows that a reader parses from it. The
 * migration gathers the screen names, then hands elements and overrides to one shared conversion,
 * which picks its readers by widget type. Types without readers and properties that hold no text
 * pass through unchanged.
 */
import { isRecord } from '@zelmora/basics'
import {
  legacyColorRows,
  legacyFaceplateParams,
  legacyLevelRows,
  legacyNavItems,
  legacyOptionRows,
  legacyPipePoints,
  legacyStateRows,
  legacySymbolParts,
  legacyTagList,
} from './list-grammars.ts'
import { rewriteElements } from './rewrite-elements.ts'
import { type JsonRecord, recordsOf, textOf, withChanges } from './untyped-document.ts'

type ScreenNames = ReadonlyMap<string, string>

/** The properties that held a list as text, by widget type, each with the reader of its text. */
const LEGACY_LISTS: ReadonlyMap<
  unknown,
  Record<string, (text: string, screenNames: ScreenNames) => unknown[]>
> = new Map([
  ['core.radio', { options: legacyOptionRows }],
  ['core.combo', { options: legacyOptionRows }],
  ['core.multistate', { states: legacyStateRows }],
  ['core.svgSymbol', { parts: legacySymbolParts }],
  ['core.faceplate', { params: legacyFaceplateParams }],
  ['core.navMenu', { items: legacyNavItems, levels: legacyLevelRows }],
  ['core.trend', { colors: legacyColorRows, y2: legacyTagList, y2tags: legacyTagList }],
  ['core.pipeRun', { points: legacyPipePoints }],
])

/** To 1.9: lists in widget properties are lists, no longer separated text. */
export function migrate18to19(project: JsonRecord): JsonRecord {
  // Collected before any element is converted, because the readers receive it with their text.
  // With duplicate ids the last name wins.
  const screenNames = new Map(
    recordsOf(project.screens).map(({ id, name }) => [textOf(id) ?? '', textOf(name) ?? '']),
  )
  const convert = (holder: JsonRecord, type: unknown) =>
    withChanges(holder, { props: convertProps(type, holder.props, screenNames) })
  return rewriteElements(project, {
    element: (element) => convert(element, element.type),
    // An override is converted by the type of the child it overrides, not by a type of its own.
    override: (override, masterChild) => convert(override, masterChild.type),
  })
}

function convertProps(type: unknown, props: unknown, screenNames: ScreenNames): unknown {
  const lists = LEGACY_LISTS.get(type)
  if (!lists || !isRecord(props)) return props
  const changes: JsonRecord = {}
  for (const [key, readRows] of Object.entries(lists)) {
    const text = props[key]
    // A property that is absent or already a list is skipped, so converted rows are not parsed
    // again.
    if (typeof text === 'string') changes[key] = readRows(text, screenNames)
  }
  return withChanges(props, changes)
}
