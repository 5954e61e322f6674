import { messageOf, shortFraction } from '@zelmora/basics'
import type { Binding } from '@zelmora/project-schema'

/**
 * The language of the expressions in bindings, conditions and animations: literals, tag reads, arithmetic, comparisons,
 * logic, a choice and six functions. A text is compiled once into a chain of functions, because the window evaluates it
 * at every change and its content policy forbids generated code.
 */

/** `undefined` where the tag has no value. */
export type ExpressionValue = number | string | boolean | null | undefined
export type ReadTag = (tag: string) => ExpressionValue
type CompiledExpression = (read: ReadTag) => ExpressionValue
type ExpressionResult = { ok: true; value: ExpressionValue } | { ok: false; error: string }

export interface Token {
  kind: 'number' | 'string' | 'identifier' | 'operator'
  text: string
}

const MATH: ReadonlyMap<string, (...values: number[]) => number> = new Map([
  ['Math.min', Math.min],
  ['Math.max', Math.max],
  ['Math.abs', Math.abs],
  ['Math.round', Math.round],
  ['Math.floor', Math.floor],
  ['Math.ceil', Math.ceil],
])

const LITERALS: ReadonlyMap<string, ExpressionValue> = new Map([
  ['true', true],
  ['false', false],
  ['null', null],
])

/**
 * So many compiled expressions are remembered. Faceplates write tag values into their texts, so that new ones keep
 * coming.
 */
const CACHE_MAX = 10_000
const cache = new Map<string, CompiledExpression | string>()

/** Evaluates an expression. Never fails: any fault of the text or the reader is the result's error. */
export function evalExpr(source: string, read: ReadTag): ExpressionResult {
  try {
    const compiled = compiledOnce(source)
    return typeof compiled === 'string' ? { ok: false, error: compiled } : { ok: true, value: compiled(read) }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

/** The compiled expression, or the error message of a text that cannot be compiled. */
function compiledOnce(source: string): CompiledExpression | string {
  let compiled = cache.get(source)
  if (compiled === undefined) {
    try {
      compiled = compileExpr(source)
    } catch (error) {
      compiled = messageOf(error)
    }
    if (cache.size >= CACHE_MAX) cache.clear()
    cache.set(source, compiled)
  }
  return compiled
}

const TAG_READ = /tag\s*\(\s*["']([^"']+)["']\s*\)/g

/** The tags that an expression reads, repeats included. Finds them in a text that does not compile, too. */
export function exprTags(source: string): string[] {
  return Array.from(source.matchAll(TAG_READ), (match) => match[1]!)
}

/** The tags that a binding, a condition or an animation input reads, repeats included. */
export function inputTags(input: Binding): string[] {
  return 'tag' in input ? [input.tag] : exprTags(input.expr)
}

const TOKEN =
  /(?<number>[\d.](?:[eE][+-]?|[\d.])*)|"(?<double>(?:\\.|[^"\\])*)\\?"?|'(?<single>(?:\\.|[^'\\])*)\\?'?|(?<identifier>[A-Za-z_$][\w$.]*)|(?<operator>[=!]==|[=!<>]=|&&|\|\||[-+*/%<>!?:(),])/sy
const WHITE_SPACE = /\s*/y

function lexExpr(source: string): Token[] {
  const tokens: Token[] = []
  let position = 0
  const next = (pattern: RegExp) => {
    pattern.lastIndex = position
    const match = pattern.exec(source)
    if (match) position = pattern.lastIndex
    return match
  }
  while (next(WHITE_SPACE) && position < source.length) {
    const groups = next(TOKEN)?.groups
    if (!groups) throw unexpected(String.fromCodePoint(source.codePointAt(position)!))
    const { number, identifier, operator } = groups
    if (number !== undefined) tokens.push({ kind: 'number', text: number })
    else if (identifier !== undefined) tokens.push({ kind: 'identifier', text: identifier })
    else if (operator !== undefined) tokens.push({ kind: 'operator', text: operator })
    else tokens.push({ kind: 'string', text: (groups.double ?? groups.single)!.replace(/\\(.)/gs, '$1') })
  }
  return tokens
}

function compileExpr(source: string): CompiledExpression {
  const parser = new Parser(lexExpr(source))
  const compiled = parser.conditional()
  parser.end()
  return compiled
}

function unexpected(text: string): Error {
  return new Error(`Unexpected "${text}"`)
}

type Combine = (left: CompiledExpression, right: CompiledExpression) => CompiledExpression

/**
 * The operators with two operands, from the loosest binding to the tightest. JavaScript's own operators convert their
 * operands just as this language does. The casts only silence the type checker.
 */
const BINARY: readonly Readonly<Record<string, Combine>>[] = [
  { '||': (left, right) => (read) => left(read) || right(read) },
  { '&&': (left, right) => (read) => left(read) && right(read) },
  {
    // biome-ignore lint/suspicious/noDoubleEquals: the language has both kinds of equality
    '==': (left, right) => (read) => left(read) == right(read),
    // biome-ignore lint/suspicious/noDoubleEquals: as above
    '!=': (left, right) => (read) => left(read) != right(read),
    '===': (left, right) => (read) => left(read) === right(read),
    '!==': (left, right) => (read) => left(read) !== right(read),
  },
  {
    '<': (left, right) => (read) => (left(read) as number) < (right(read) as number),
    '>': (left, right) => (read) => (left(read) as number) > (right(read) as number),
    '<=': (left, right) => (read) => (left(read) as number) <= (right(read) as number),
    '>=': (left, right) => (read) => (left(read) as number) >= (right(read) as number),
  },
  {
    '+': (left, right) => (read) => sum(left(read), right(read)),
    '-': (left, right) => (read) => (left(read) as number) - (right(read) as number),
  },
  {
    '*': (left, right) => (read) => (left(read) as number) * (right(read) as number),
    '/': (left, right) => (read) => (left(read) as number) / (right(read) as number),
    '%': (left, right) => (read) => (left(read) as number) % (right(read) as number),
  },
]

/** The sum of two numbers. A text and a number become one text, without the last digits of a calculated fraction. */
function sum(left: ExpressionValue, right: ExpressionValue): number | string {
  if (typeof left === 'string' && typeof right === 'number') return left + shortFraction(right)
  if (typeof left === 'number' && typeof right === 'string') return shortFraction(left) + right
  return (left as number) + (right as number)
}

class Parser {
  readonly #tokens: readonly Token[]
  #position = 0

  constructor(tokens: readonly Token[]) {
    this.#tokens = tokens
  }

  conditional(): CompiledExpression {
    const condition = this.#binary(0)
    if (!this.#take('?')) return condition
    const whenTrue = this.conditional()
    this.#expect(':')
    const whenFalse = this.conditional()
    return (read) => (condition(read) ? whenTrue(read) : whenFalse(read))
  }

  end(): void {
    const left = this.#tokens[this.#position]
    if (left) throw unexpected(left.text)
  }

  #binary(level: number): CompiledExpression {
    const operators = BINARY[level]
    if (!operators) return this.#prefix()
    let result = this.#binary(level + 1)
    for (;;) {
      const operator = Object.keys(operators).find((text) => this.#take(text))
      if (operator === undefined) return result
      result = operators[operator]!(result, this.#binary(level + 1))
    }
  }

  #prefix(): CompiledExpression {
    if (this.#take('!')) {
      const operand = this.#prefix()
      return (read) => !operand(read)
    }
    if (this.#take('-')) {
      const operand = this.#prefix()
      return (read) => -(operand(read) as number)
    }
    return this.#primary()
  }

  #primary(): CompiledExpression {
    const token = this.#tokens[this.#position++]
    if (!token) throw new Error('Unexpected end')
    const { kind, text } = token
    if (kind === 'string') return () => text
    if (kind === 'number') {
      const value = Number(text)
      return () => value
    }
    if (kind === 'operator') {
      if (text !== '(') throw unexpected(text)
      const inner = this.conditional()
      this.#expect(')')
      return inner
    }
    if (LITERALS.has(text)) {
      const value = LITERALS.get(text)
      return () => value
    }
    if (text === 'tag') return this.#tagRead()
    const operation = MATH.get(text)
    if (!operation) throw unexpected(text)
    const values = this.#arguments()
    return (read) => operation(...values.map((value) => value(read) as number))
  }

  #tagRead(): CompiledExpression {
    this.#expect('(')
    const name = this.#tokens[this.#position++]
    if (name?.kind !== 'string') throw new Error('tag() needs a string')
    this.#expect(')')
    return (read) => read(name.text)
  }

  #arguments(): CompiledExpression[] {
    this.#expect('(')
    if (this.#take(')')) return []
    const values = [this.conditional()]
    while (this.#take(',')) values.push(this.conditional())
    this.#expect(')')
    return values
  }

  #take(operator: string): boolean {
    const token = this.#tokens[this.#position]
    if (token?.kind !== 'operator' || token.text !== operator) return false
    this.#position++
    return true
  }

  #expect(operator: string): void {
    if (!this.#take(operator)) throw new Error(`Expected "${operator}"`)
  }
}
