import './tag-name.css'

/** What tells one name from another is in whole words and numbers: of "P1" and "P12", both. */
const WORDS = /[\p{L}\p{M}]+|\d+|./gsu

/** Each name in three parts: how those with the same first word begin, what tells it from them, and how they end. */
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

/** The name of a tag beside others: without enough room, what it has in common with them is cut. */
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
