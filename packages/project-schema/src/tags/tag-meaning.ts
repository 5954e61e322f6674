import type { Project } from '../records/project.ts'
import { recordsByName } from '../records/project-index.ts'
import { tagInLanguage } from '../texts/project-language.ts'

/** What a value that somebody enters for a tag means, and where it goes. */
export interface TagMeaning {
  /** In which it was read: a unit may be called otherwise in the next. */
  language: string
  definition: string
}

/**
 * Goes with every value that is entered for a tag: once the tag means anything else, the value is not written. A "9"
 * that was typed for bar would become 9 mbar.
 */
export function tagMeaning(
  project: Project,
  name: string,
  language = project.settings.locale,
): TagMeaning | undefined {
  const tag = recordsByName(project.tags).get(name)
  if (!tag) return undefined
  const { dataType, source, scaling, min, max, units, states } = tagInLanguage(project, tag, language)
  return { language, definition: JSON.stringify([dataType, source, scaling, min, max, units, states]) }
}

/** Why the value is not written; `undefined` while the tag means what it did. */
export function meaningProblem(project: Project, name: string, then: TagMeaning): string | undefined {
  if (tagMeaning(project, name, then.language)?.definition === then.definition) return undefined
  return `${name} has changed since the value was entered. Check the tag and enter the value again.`
}
