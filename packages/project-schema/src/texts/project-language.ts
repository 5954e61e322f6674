import { isRecord } from '../basics/json.ts'
import { mapList, mapValues } from '../basics/keep-identity.ts'
import type { Project } from '../records/project.ts'
import type { Tag } from '../records/tags.ts'
import { resolveString } from './localized-strings.ts'

type TextsOf<Value> = Value extends readonly (infer Item)[]
  ? TextsOf<Item>
  : Value extends object
    ? { readonly [Key in keyof Value]?: TextsOf<NonNullable<Value[Key]>> }
    : true

/**
 * What people read in the records of a project. The properties of elements are looked up as a screen is made ready, and
 * alarm messages as they are shown: the journal holds their references.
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

// Every screen asks again for its project. Documents are never changed in place, so this cannot grow stale.
const latest = new WeakMap<Project, Project>()

/**
 * The project as it reads in a language, which becomes its active one: to be shown, never to be stored or compared.
 * Records without a text of the string table stay the very same.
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

/** Properties of an element with another text for each, at any depth. */
export function translatedProps<Value>(props: Value, textFor: (text: string) => string): Value {
  return translated(props, textFor) as Value
}

function translated(value: unknown, textFor: (text: string) => string): unknown {
  if (typeof value === 'string') return textFor(value)
  if (Array.isArray(value)) return mapList(value, (item) => translated(item, textFor))
  if (!isRecord(value)) return value
  // The value of a choice is written to its tag, whatever the language.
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
