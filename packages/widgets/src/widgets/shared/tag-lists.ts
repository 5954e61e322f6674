/** The tag names in the properties of trends, charts and tables, which projects hold in several forms. */

/** The text items of a list without blanks and repeats. */
export function tagNames(list: unknown): string[] {
  if (!Array.isArray(list)) return []
  const names = list.filter((item) => typeof item === 'string').map((item) => item.trim())
  return [...new Set(names.filter((name) => name !== ''))]
}

/** The pens of a trend's right axis. */
export function y2TagNames(props: Readonly<Record<string, unknown>>): string[] {
  const names = tagNames(props.y2)
  return names.length > 0 ? names : tagNames(props.y2tags)
}

export function trendPens({ tags, ...props }: Readonly<Record<string, unknown>>): string[] {
  const pens = Array.isArray(tags) ? tags.filter((item) => typeof item === 'string') : []
  return [...pens, ...y2TagNames(props).filter((name) => !pens.includes(name))]
}

/** The names in a list, or in one text with commas or line breaks between them. Repeats are kept. */
export function parseTagList(raw: unknown): string[] {
  const items = typeof raw === 'string' ? raw.split(/[,\r\n]/) : Array.isArray(raw) ? raw.map(String) : []
  return items.map((item) => item.trim()).filter((item) => item !== '')
}
