import { isRecord, ownValue } from '../basics/json.ts'
import type { Project, StringEntry } from '../records/project.ts'
import { stringById } from '../records/project-index.ts'
import type { ParamValue } from '../records/vocabulary.ts'

/** What the texts of a project are resolved against; a window may have none yet. */
type TextProject = { settings?: Partial<Project['settings']>; strings?: Project['strings'] } | undefined

/** A text, or a string id with the text to show when the project has no such string. */
type TextReference = string | { key?: string | undefined; fallback?: string | undefined }

const STRING_REF_PREFIX = 'string:'

const STRING_REFERENCE = /^string:([A-Za-z_][A-Za-z0-9_.-]*)$/

/** The string id of a text like "string:greeting"; any other text stands for itself. */
function stringRefId(value: unknown): string | undefined {
  if (typeof value !== 'string' || !value.startsWith(STRING_REF_PREFIX)) return undefined
  return STRING_REFERENCE.exec(value)?.[1]
}

// Documents are never changed in place, so this cannot grow stale. It is asked for every text drawn.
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

/** The text to show. Without a language, the project's `locale` applies. What is no text comes back as it is. */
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

/** As `resolveString`, and a record's fallback is shown when the project has no text for its key. */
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

/** Letters of Hebrew, Arabic and what else is written from right to left. */
export const FROM_THE_RIGHT = /[\u0590-\u08ff]/

/** Nothing stands for a missing value. */
export function formatAlarmMessage(template: string, value: ParamValue | null): string {
  // The mark for left to right: else a minus sign would stand behind its number, where it passes for a dash.
  const mark = FROM_THE_RIGHT.test(template) ? '\u200e' : ''
  return template.replaceAll('{value}', () => mark + String(value ?? ''))
}

/** The message as shown. Of one in several languages, only who reads it knows the text that the value belongs in. */
export function alarmMessage(
  project: TextProject,
  { message, value }: { message: string; value: ParamValue | null },
  language?: string,
): string {
  return formatAlarmMessage(resolveString(project, message, language), value)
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
