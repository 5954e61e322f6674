import type { DbKind } from '../records/databases.ts'

/** A part of a statement outside comments and quoted text. Positions count UTF-16 units, like all positions here. */
export type SqlToken =
  | { type: 'semicolon'; at: number }
  | { type: 'positional'; at: number }
  | { type: 'named'; at: number; end: number; name: string }

interface LexedSql {
  tokens: SqlToken[]
  /** The text with blanks in place of comments and quoted text; positions and line breaks stay the same. */
  code: string
}

interface Quote {
  close: string
  /** Whether the closing character stands for itself where it is written twice. */
  doubled: boolean
  /** Whether a backslash takes the special meaning from the next character. */
  escapes: boolean
}

interface Dialect {
  quotes: ReadonlyMap<string, Quote>
  lineEnd: RegExp
  nestedComments: boolean
}

const doubled = (close: string): Quote => ({ close, doubled: true, escapes: false })
const escaped = (close: string): Quote => ({ close, doubled: true, escapes: true })

/**
 * How each database reads quotes and comments; the tables follow the servers' own lexers. If text were hidden here that
 * a server runs, a script would get a second statement past every guard. So when in doubt, a text must show more
 * statements here, never fewer.
 */
const DIALECTS: Record<DbKind, Dialect> = {
  postgres: {
    quotes: new Map([
      ["'", doubled("'")],
      ['"', doubled('"')],
    ]),
    lineEnd: /[\n\r]/g,
    nestedComments: true,
  },
  mysql: {
    quotes: new Map([
      ["'", escaped("'")],
      ['"', escaped('"')],
      ['`', doubled('`')],
    ]),
    lineEnd: /\n/g,
    nestedComments: false,
  },
  mssql: {
    quotes: new Map([
      ["'", doubled("'")],
      ['"', doubled('"')],
      ['[', doubled(']')],
    ]),
    lineEnd: /[\n\r]/g,
    nestedComments: true,
  },
  sqlite: {
    quotes: new Map([
      ["'", doubled("'")],
      ['"', doubled('"')],
      ['`', doubled('`')],
      ['[', { close: ']', doubled: false, escapes: false }],
    ]),
    lineEnd: /\n/g,
    nestedComments: false,
  },
}

/** A name, keyword or number. It is passed over as a whole, since a "$" inside it opens no quoted text. */
const WORD = /[\w\u0080-\uffff][\w$\u0080-\uffff]*/y
const PARAMETER_NAME = /[A-Za-z_]\w*/y
const DOLLAR_QUOTE = /\$(?:[A-Za-z_\u0080-\uffff][\w\u0080-\uffff]*)?\$/y
/** PostgreSQL joins two quoted texts when only comments and white space with a line end stand between them. */
const TEXT_CONTINUES = /(?:[ \t\f\v]|--[^\n\r]*(?=[\n\r]))*[\n\r](?:[ \t\n\r\f\v]|--[^\n\r]*[\n\r])*(?=')/y

/** Takes an SQL text apart. With `keepNames`, names in double quotes stay in `code`. */
export function lex(sql: string, kind: DbKind, { keepNames = false } = {}): LexedSql {
  const tokens: SqlToken[] = []
  let code = ''
  let copied = 0
  let at = 0

  while (at < sql.length) {
    const hiddenEnd = commentEnd(sql, at, kind) ?? quotedEnd(sql, at, kind)
    if (hiddenEnd !== undefined) {
      if (keepNames && sql[at] === '"') {
        at = hiddenEnd
        continue
      }
      code += sql.slice(copied, at) + sql.slice(at, hiddenEnd).replace(/[^\n\r]/g, ' ')
      at = hiddenEnd
      copied = hiddenEnd
      continue
    }
    const char = sql[at]!
    if (char === ';') tokens.push({ type: 'semicolon', at })
    if (char === '?') tokens.push({ type: 'positional', at })
    if (char === ':' && sql[at - 1] !== ':') {
      const name = matchAt(PARAMETER_NAME, sql, at + 1)
      if (name) tokens.push({ type: 'named', at, end: at + 1 + name.length, name })
    }
    if (sql.startsWith('::', at) || sql.startsWith(':=', at)) at += 2
    else at += matchAt(WORD, sql, at).length || 1
  }
  return { tokens, code: code + sql.slice(copied) }
}

/** The end of the comment that begins here, or `undefined`. An unclosed one runs to the end of the text. */
function commentEnd(sql: string, at: number, kind: DbKind): number | undefined {
  const { lineEnd, nestedComments } = DIALECTS[kind]
  if (sql.startsWith('/*', at)) return blockCommentEnd(sql, at, nestedComments)
  const opens = kind === 'mysql' ? sql[at] === '#' || mysqlDashes(sql, at) : sql.startsWith('--', at)
  if (!opens) return undefined
  lineEnd.lastIndex = at
  return lineEnd.exec(sql)?.index ?? sql.length
}

/** MySQL reads "--" as two signs unless a blank or a control character follows, or nothing. */
function mysqlDashes(sql: string, at: number): boolean {
  const next = sql.charCodeAt(at + 2)
  return sql.startsWith('--', at) && (Number.isNaN(next) || next <= 0x20 || next === 0x7f)
}

function blockCommentEnd(sql: string, start: number, nested: boolean): number {
  const marks = nested ? /\/\*|\*\//g : /\*\//g
  marks.lastIndex = start + 2
  let depth = 1
  for (let mark = marks.exec(sql); mark; mark = marks.exec(sql)) {
    depth += mark[0] === '/*' ? 1 : -1
    if (depth === 0) return marks.lastIndex
  }
  return sql.length
}

/** The end of the quoted text or name that begins here, or `undefined`. An unclosed one runs to the end. */
function quotedEnd(sql: string, at: number, kind: DbKind): number | undefined {
  const quote = DIALECTS[kind].quotes.get(sql[at]!)
  if (quote) return afterQuote(sql, at, quote)
  if (kind !== 'postgres') return undefined
  // Words are passed over as a whole, so that this "E" is not the end of a longer one.
  if ((sql[at] === 'E' || sql[at] === 'e') && sql[at + 1] === "'") return escapeTextEnd(sql, at + 1)
  const opening = matchAt(DOLLAR_QUOTE, sql, at)
  if (!opening) return undefined
  const close = sql.indexOf(opening, at + opening.length)
  return close < 0 ? sql.length : close + opening.length
}

function escapeTextEnd(sql: string, start: number): number {
  let end = afterQuote(sql, start, escaped("'"))
  for (let gap = matchAt(TEXT_CONTINUES, sql, end); gap; gap = matchAt(TEXT_CONTINUES, sql, end)) {
    end = afterQuote(sql, end + gap.length, escaped("'"))
  }
  return end
}

function afterQuote(sql: string, start: number, quote: Quote): number {
  for (let at = start + 1; at < sql.length; at += 1) {
    if (quote.escapes && sql[at] === '\\') {
      at += 1
    } else if (sql[at] === quote.close) {
      if (!quote.doubled || sql[at + 1] !== quote.close) return at + 1
      at += 1
    }
  }
  return sql.length
}

/** What a sticky pattern matches at a position; the empty text when it does not. */
function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0] ?? ''
}

/** The number of statements: of pieces between semicolons that hold more than comments and white space. */
export function sqlStatementCount(sql: string, kind: DbKind): number {
  return lex(sql, kind)
    .code.split(';')
    .filter((piece) => piece.trim() !== '').length
}

export function sqlPositionalCount(sql: string, kind: DbKind): number {
  return lex(sql, kind).tokens.filter((token) => token.type === 'positional').length
}

/** The names of the ":name" marks in text order, repeats included. */
export function sqlNamedParams(sql: string, kind: DbKind): string[] {
  return lex(sql, kind).tokens.flatMap((token) => (token.type === 'named' ? [token.name] : []))
}
