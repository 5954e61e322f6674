import './tag-name.css'

/** Names are compared by whole words and numbers: what tells "P1" from "P12" is the whole number. */
const WORDS = /[\p{L}\p{M}]+|\d+|./gsu

/**
 * Takes each name apart: how the names with the same first word begin, what tells this one from them, and how they end.
 */
export function tellingParts(names: readonly string[]): [string, string, string][] {
  const all = names.map((name) => name.match(WORDS) ?? [])
  return all.map((words) => {
    const alike = all.filter(([first]) => first === words[0])
    const start = sharedCount(alike)
    const until = words.length - sharedCount(alike.map((words) => words.slice(start).toReversed()))
    return [words.slice(0, start).join(''), words.slice(start, until).join(''), words.slice(until).join('')]
  })
}

function sharedCount([first = [], ...others]: readonly string[][]): number {
  const count = first.findIndex((word, index) => others.some((other) => other[index] !== word))
  return count < 0 ? first.length : count
}

/** The name of a tag beside others. Without enough room, the parts are cut that it has in common with them. */
export function TagName({ parts: [start, telling, end] }: { parts: [string, string, string] }) {
  return (
    <span className="hmi-tag-name">
      <span className="start">
        <span>{start}</span>
      </span>
      <span>{telling}</span>
      <span className="end">
        <span>{end}</span>
      </span>
    </span>
  )
}
