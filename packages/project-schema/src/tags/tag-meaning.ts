import type { Project } from '../records/project.ts'
import { recordsByName } from '../records/project-index.ts'
import { tagInLanguage } from '../texts/project-language.ts'

/** What a value that somebody enters for a tag means, and where it goes. */
export interface TagMeaning {
  /** The language in which the definition was read, since a unit may have another name in the next one. */
  language: string
  definition: string
}

/**
 * What the tag means to somebody who enters a value for it. It is sent with the value, which is not written once the
 * tag means anything else: a "9" that was typed for bar would become 9 mbar.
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

/** Why an entered value is not written; `undefined` while the tag still means the same. */
export function meaningProblem(project: Project, name: string, then: TagMeaning): string | undefined {
  if (tagMeaning(project, name, then.language)?.definition === then.definition) return undefined
  return `${name} has changed since the value was entered. Check the tag and enter the value again.`
}
