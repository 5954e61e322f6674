import { decimalNumber, isRecord, ownValue, shownDecimals } from '@zelmora/basics'
import type { Project, StringEntry } from '../records/project.ts'
import { recordsByName, stringById } from '../records/project-index.ts'
import type { Tag } from '../records/tags.ts'
import type { ParamValue } from '../records/vocabulary.ts'
import { FROM_THE_RIGHT, ungrouped } from './number-text.ts'

/** The parts of a project that its texts need. A window may have no project yet. */
type TextProject =
  | { settings?: Partial<Project['settings']>; strings?: Project['strings']; tags?: Project['tags'] }
  | undefined

/** A text, or a string id with the text to show when the project has no such string. */
type TextReference = string | { key?: string | undefined; fallback?: string | undefined }

const STRING_REF_PREFIX = 'string:'

const STRING_REFERENCE = /^string:([A-Za-z_][A-Za-z0-9_.-]*)$/

/** The string id of a text like "string:greeting"; any other text stands for itself. */
function stringRefId(value: unknown): string | undefined {
  if (typeof value !== 'string' || !value.startsWith(STRING_REF_PREFIX)) return undefined
  return STRING_REFERENCE.exec(value)?.[1]
}

// Remembered by settings, since every drawn text asks for them. Documents are never changed in place, so this cannot go
// stale.
const languagesOfSettings = new WeakMap<object, readonly string[]>()

/** The project's languages, never none; the first one stands in for a missing translation. */
export function projectLanguages(project: TextProject): readonly string[] {
  const settings = project?.settings
  if (!settings) return ['en']
  let languages = languagesOfSettings.get(settings)
  if (!languages) {
    languages = (settings.languages ?? []).filter((language) => language.trim() !== '')
    if (languages.length === 0) languages = [settings.locale?.trim() || 'en']
    languagesOfSettings.set(settings, languages)
  }
  return languages
}

function findString(project: TextProject, id: string): StringEntry | undefined {
  return stringById(project?.strings, id)
}

/**
 * The text to show. Without `language`, the project's `locale` applies. A value that is no text comes back as it is.
 */
export function resolveString(project: TextProject, text: string | undefined, language?: string): string
export function resolveString(project: TextProject, text: unknown, language?: string): unknown
export function resolveString(project: TextProject, text: unknown, language?: string): unknown {
  const id = stringRefId(text)
  return id === undefined ? (text ?? '') : (translation(project, id, language) ?? id)
}

/** The reference as text: "string:<key>" for a record, and nothing for one without a key. */
function textRefSource(reference: TextReference | undefined): string {
  if (!isRecord(reference)) return reference ?? ''
  const key = typeof reference.key === 'string' ? reference.key.trim() : ''
  return key && STRING_REF_PREFIX + key
}

/** Like `resolveString`, but shows a record's fallback when the project has no text for its key. */
export function resolveLocalizedText(
  project: TextProject,
  reference: TextReference | undefined,
  language?: string,
): string
export function resolveLocalizedText(project: TextProject, reference: unknown, language?: string): unknown
export function resolveLocalizedText(project: TextProject, reference: unknown, language?: string): unknown {
  if (!isRecord(reference)) return resolveString(project, reference, language)
  const source = textRefSource(reference)
  const id = stringRefId(source)
  if (id === undefined) return source
  const { fallback } = reference
  return translation(project, id, language) ?? (typeof fallback === 'string' && fallback ? fallback : id)
}

/** The message with the value filled in; a missing value leaves an empty place. */
export function formatAlarmMessage(
  template: string,
  value: ParamValue | null,
  tag?: Pick<Tag, 'dataType' | 'decimals'>,
  language?: string,
): string {
  // This character marks text from left to right: without it, a minus sign would stand behind its number, where it
  // looks like a dash.
  const mark = FROM_THE_RIGHT.test(template) ? '\u200e' : ''
  return template.replaceAll('{value}', () => mark + valueText(value, tag, language))
}

/** The value with at most as many decimals as the tag has, so that a fault code stays whole. */
function valueText(
  value: ParamValue | null,
  tag: Pick<Tag, 'dataType' | 'decimals'> | undefined,
  language: string | undefined,
): string {
  const text = String(value ?? '')
  if (!tag || tag.dataType === 'string') return text
  // In the journal, numbers are texts.
  const number = decimalNumber(text)
  return Number.isFinite(number) ? ungrouped(shownDecimals(number, tag.decimals), language) : text
}

/** An alarm, or an event of one, as the engine tells it. */
interface ToldAlarm {
  tag?: string
  alarmId?: string
  message: string
  value: ParamValue | null
}

/**
 * The message in the reader's language. Messages in several languages get their value only here, since the engine does
 * not know which text will be read. Without a language, the text is in the project's and its numbers have a point.
 */
export function alarmMessage(project: TextProject, alarm: ToldAlarm, language?: string): string {
  const text = resolveString(project, alarmTemplate(project, alarm), language)
  return formatAlarmMessage(text, alarm.value, tagOf(project, alarm), language)
}

/**
 * The message with "{value}" in place of its value. If the project now has another text for the alarm, the message
 * comes back as it is.
 */
export function alarmTemplate(project: TextProject, alarm: ToldAlarm): string {
  const { alarmId, message, value } = alarm
  const tag = tagOf(project, alarm)
  const template = tag?.alarms?.find(({ id }) => id === alarmId)?.message
  if (template === undefined) return message
  // Older rows of the journal have the value with every digit.
  const isSame = [tag, undefined].some((given) => formatAlarmMessage(template, value, given) === message)
  return isSame ? template : message
}

function tagOf(project: TextProject, { tag }: ToldAlarm): Tag | undefined {
  return tag === undefined ? undefined : recordsByName(project?.tags ?? []).get(tag)
}

/** The entry's text in the wanted language, else in the project's languages, else in any. */
function translation(project: TextProject, id: string, language: string | undefined): string | undefined {
  const values = findString(project, id)?.values
  if (!values) return undefined
  const languages = projectLanguages(project)
  const wanted = (language ?? project?.settings?.locale ?? '').trim() || languages[0]!
  const translated = ownValue(values, wanted)
  if (translated) return translated
  for (const other of languages) {
    const text = ownValue(values, other)
    if (text) return text
  }
  return Object.values(values).find((text) => text !== '')
}

/** The language that a switch goes to next. */
export function nextLanguage(languages: readonly string[], current: string | undefined): string {
  if (languages.length === 0) return current || 'en'
  return languages[(languages.indexOf(current ?? '') + 1) % languages.length]!
}
