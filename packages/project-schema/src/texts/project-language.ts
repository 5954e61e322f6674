import { isRecord } from '@zelmora/basics'
import { mapList, mapValues } from '../records/keep-identity.ts'
import type { Project } from '../records/project.ts'
import type { Tag } from '../records/tags.ts'
import { resolveString } from './localized-strings.ts'

type TextsOf<Value> = Value extends readonly (infer Item)[]
  ? TextsOf<Item>
  : Value extends object
    ? { readonly [Key in keyof Value]?: TextsOf<NonNullable<Value[Key]>> }
    : true

/**
 * The members of a project's records that people read. The properties of elements are not among them: they are
 * translated when a screen is made ready. Alarm messages are translated when they are shown, since the journal holds
 * their references.
 */
const TEXTS = {
  name: true,
  connections: { name: true },
  tags: {
    description: true,
    units: true,
    states: { label: true },
    alarms: { cause: true, consequence: true, action: true },
  },
  alarmClasses: { name: true },
  screens: { name: true, popup: { title: true } },
  roles: { name: true },
  scripts: { name: true },
  recipeTypes: { name: true, fields: { label: true } },
  reports: { name: true, blocks: { title: true } },
  databases: { name: true },
  dbQueries: { name: true },
  dbLoggers: { name: true },
} satisfies TextsOf<Project>

// The last translation of each project is remembered, since every screen asks for it. Documents are never changed in
// place, so this cannot go stale.
const latest = new WeakMap<Project, Project>()

/**
 * The project with its texts in a language, which becomes its active one. The result is only to be shown, never stored
 * or compared. Records without translated texts stay the very same.
 */
export function projectInLanguage(project: Project, language: string): Project {
  const known = latest.get(project)
  if (known?.settings.locale === language) return known
  let shown = withTexts(project, TEXTS, (text) => resolveString(project, text, language)) as Project
  if (shown.settings.locale !== language) {
    shown = { ...shown, settings: { ...shown.settings, locale: language } }
  }
  latest.set(project, shown)
  return shown
}

/** One tag of the project, as it reads in a language. */
export function tagInLanguage(project: Project, tag: Tag, language: string): Tag {
  return withTexts(tag, TEXTS.tags, (text) => resolveString(project, text, language)) as Tag
}

/** Properties of an element with each text replaced, at any depth. */
export function translatedProps<Value>(props: Value, textFor: (text: string) => string): Value {
  return translated(props, textFor) as Value
}

function translated(value: unknown, textFor: (text: string) => string): unknown {
  if (typeof value === 'string') return textFor(value)
  if (Array.isArray(value)) return mapList(value, (item) => translated(item, textFor))
  if (!isRecord(value)) return value
  // The value of a choice stays as it is, since it is written to a tag.
  return mapValues(value, (member, key) => (key === 'value' ? member : translated(member, textFor)))
}

type Texts = true | { readonly [key: string]: Texts }

function withTexts(value: unknown, texts: Texts, look: (text: unknown) => unknown): unknown {
  if (value === undefined) return undefined
  if (texts === true) return look(value)
  if (Array.isArray(value)) return mapList(value, (item) => withTexts(item, texts, look))
  if (!isRecord(value)) return value
  let changed: Record<string, unknown> | undefined
  for (const key in texts) {
    const text = withTexts(value[key], texts[key]!, look)
    if (text === value[key]) continue
    changed ??= { ...value }
    changed[key] = text
  }
  return changed ?? value
}
