export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The value when it is a record, else an empty one. */
export function recordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

/** The value under a key that may come from outside: "constructor" finds nothing that the record does not hold. */
export function ownValue<Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined
}

/** Text that is ready, or a value still to be written. */
type Piece = { text: string } | { value: unknown }

/**
 * The one text that a JSON value has whatever the order of its members and the white space of its file: signatures
 * are made and checked over it. Numbers and strings are written as RFC 8785 writes them, which is JavaScript's own
 * way, but members are sorted by code points, not by UTF-16 units.
 */
export function canonicalJson(value: unknown): string {
  let text = ''
  // A stack in place of recursion: a hostile file may nest deeper than the call stack reaches.
  const pending: Piece[] = [{ value }]
  for (let next = pending.pop(); next; next = pending.pop()) {
    if ('text' in next) {
      text += next.text
    } else if (typeof next.value !== 'object' || next.value === null) {
      text += scalarJson(next.value)
    } else {
      for (const piece of containerPieces(next.value).reverse()) pending.push(piece)
    }
  }
  return text
}

function scalarJson(value: unknown): string {
  return typeof value === 'bigint' ? 'null' : (JSON.stringify(value) ?? 'null')
}

function containerPieces(container: object): Piece[] {
  if (Array.isArray(container)) {
    const items = Array.from(container, (value, index) => [{ text: index === 0 ? '' : ',' }, { value }])
    return [{ text: '[' }, ...items.flat(), { text: ']' }]
  }
  const members = Object.entries(container)
    .filter(([, value]) => value !== undefined)
    .sort(([a], [b]) => compareCodePoints(a, b))
    .map(([key, value], index) => [{ text: `${index === 0 ? '' : ','}${JSON.stringify(key)}:` }, { value }])
  return [{ text: '{' }, ...members.flat(), { text: '}' }]
}

function compareCodePoints(a: string, b: string): number {
  for (let index = 0; index < a.length && index < b.length; ) {
    const left = a.codePointAt(index)!
    const right = b.codePointAt(index)!
    if (left !== right) return left - right
    index += left > 0xffff ? 2 : 1
  }
  return a.length - b.length
}
