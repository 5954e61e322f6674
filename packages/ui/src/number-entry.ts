interface NumberLimits {
  min?: number | undefined
  max?: number | undefined
}

interface CommitOptions extends NumberLimits {
  /** Whether emptying the box clears the value. */
  clearable?: boolean | undefined
  /** The decimal sign of the language in which the number is typed. */
  decimalSign?: string | undefined
}

type NumberCommit =
  { kind: 'none' | 'revert' | 'clear' } | { kind: 'set'; value: number } | { kind: 'ask'; doubt: NumberDoubt }

/** A typed number that can be read in two ways, of which one is a thousand times the other. */
export interface NumberDoubt {
  typed: string
  /** "1,5 or 1500" */
  readings: string
}

/** Matches a number with its minus sign, but without one that subtracts it from another number. */
const DOUBTFUL = /(?<![\d.,)])-?[1-9]\d{0,2}[.,]\d{3}(?![\d.,e])/gi

/**
 * Finds a number that can be read in two ways, since keyboards and people mix up point and comma. The language's own
 * decimal sign is clear. Before three digits, the other sign may just as well separate thousands: only whoever typed it
 * knows, unless `isPossible` tells that only one of the two texts can be written. Then that text is the answer.
 */
export function settledNumber(
  text: string,
  decimalSign: string,
  isPossible: (text: string) => boolean = () => true,
): { text: string; doubt?: NumberDoubt } {
  const typed = text.match(DOUBTFUL)?.find((number) => !number.includes(decimalSign))
  if (typed === undefined) return { text }
  const decimal = String(Number(typed.replace(',', '.'))).replace('.', decimalSign)
  const thousands = typed.replace(/[.,]/, '')
  const [decimalText, thousandsText] = [decimal, thousands].map((reading) => text.replace(typed, reading))
  if (!isPossible(decimalText!)) return { text: thousandsText! }
  if (!isPossible(thousandsText!)) return { text: decimalText! }
  return { text, doubt: { typed, readings: `${decimal} or ${thousands}` } }
}

export function doubtText({ typed, readings }: NumberDoubt): string {
  return `"${typed}" could be ${readings}. Enter one of these.`
}

/** Leaves out the last digits, which binary numbers get wrong: 0.3 for 0.30000000000000004. */
export function withoutNoise(n: number): number {
  return Number(n.toPrecision(15))
}

export function withinLimits(n: number, { min, max }: NumberLimits): number {
  const raised = min === undefined ? n : Math.max(n, min)
  return max === undefined ? raised : Math.min(raised, max)
}

/** By how much a step is multiplied: Shift makes it larger, Alt finer. */
export function stepFactor({ shift, alt }: { shift?: boolean; alt?: boolean }): number {
  if (shift) return 10
  return alt ? 0.1 : 1
}

/** Works out typed arithmetic; `undefined` for anything else. A comma is a decimal point. */
export function evalMath(text: string): number | undefined {
  const rest = new Scanner(text.replace(/\s/g, '').replaceAll(',', '.'))
  const result = sum(rest)
  return rest.atEnd && Number.isFinite(result) ? result : undefined
}

class Scanner {
  readonly #text: string
  #at = 0

  constructor(text: string) {
    this.#text = text
  }

  get atEnd(): boolean {
    return this.#at === this.#text.length
  }

  /** The next characters, when they match the sticky pattern. */
  take(pattern: RegExp): string | undefined {
    pattern.lastIndex = this.#at
    const found = pattern.exec(this.#text)?.[0]
    this.#at += found?.length ?? 0
    return found
  }
}

function sum(text: Scanner): number {
  let result = product(text)
  for (let sign = text.take(/[+-]/y); sign; sign = text.take(/[+-]/y)) {
    const term = product(text)
    result = sign === '+' ? result + term : result - term
  }
  return result
}

function product(text: Scanner): number {
  let result = factor(text)
  for (let sign = text.take(/[*/%]/y); sign; sign = text.take(/[*/%]/y)) {
    const next = factor(text)
    if (sign === '*') result *= next
    else if (sign === '/') result /= next
    else result %= next
  }
  return result
}

/** Reads one factor. NaN for text that cannot be read, which makes the whole result NaN. */
function factor(text: Scanner): number {
  const signs = text.take(/[+-]+/y) ?? ''
  const value = text.take(/\(/y)
    ? closed(sum(text), text)
    : Number(text.take(/(\d+\.?\d*|\.\d+)(e[+-]?\d+)?/iy) ?? Number.NaN)
  return signs.replaceAll('+', '').length % 2 === 1 ? -value : value
}

function closed(value: number, text: Scanner): number {
  return text.take(/\)/y) ? value : Number.NaN
}

/** What happens to the value when the box is left. */
export function resolveNumberCommit(
  text: string,
  value: number | undefined,
  options: CommitOptions,
): NumberCommit {
  if (text.trim() === '') return { kind: options.clearable && value !== undefined ? 'clear' : 'revert' }
  const { decimalSign = '.' } = options
  const read = (text: string) => evalMath(text.replaceAll(decimalSign, '.'))
  const settled = settledNumber(text, decimalSign, (text) => {
    const value = read(text)
    return value !== undefined && value === withinLimits(value, options)
  })
  if (settled.doubt) return { kind: 'ask', doubt: settled.doubt }
  const typed = read(settled.text)
  if (typed === undefined) return { kind: 'revert' }
  const next = withinLimits(withoutNoise(typed), options)
  return Number.isFinite(next) && next !== value ? { kind: 'set', value: next } : { kind: 'revert' }
}

interface NumberEdit {
  /** The text as it stands in the box. */
  readonly text: string
  /** Whether the user has typed since the last load. */
  readonly isTyped: boolean
  load(text: string): void
  type(text: string): void
  cancel(text: string): void
  /** Answers "none" unless another text was typed than the one that was loaded. */
  commit(value: number | undefined, options: CommitOptions): NumberCommit
}

export function numberEdit(): NumberEdit {
  let text = ''
  let loaded = ''
  let typed = false
  const load = (next: string) => {
    text = next
    loaded = next
    typed = false
  }
  return {
    get text() {
      return text
    },
    get isTyped() {
      return typed
    },
    load,
    cancel: load,
    type(next) {
      text = next
      typed = true
    },
    commit(value, options) {
      const isOther = typed && text !== loaded
      typed = false
      if (!isOther) return { kind: 'none' }
      return resolveNumberCommit(text, value, options)
    },
  }
}

interface ScrubOptions extends NumberLimits {
  step?: number | undefined
  shift?: boolean
  alt?: boolean
}

/** The value after dragging `dx` pixels: each is one step. */
export function scrubValue(start: number, dx: number, { step = 1, ...options }: ScrubOptions): number {
  return withinLimits(withoutNoise(start + Math.round(dx) * step * stepFactor(options)), options)
}
