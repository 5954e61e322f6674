import { ownValue } from '@zelmora/basics'
import type { RecipeType, ReportDef } from '../records/automation.ts'
import type { Database } from '../records/databases.ts'
import { recordsByName } from '../records/project-index.ts'
import type { Tag } from '../records/tags.ts'
import { parseScriptBody, type SyntaxProblem, type TagCall } from './script-syntax.ts'

export interface Finding {
  level: 'error' | 'warning'
  text: string
  /** The line in the author's text, from 1. */
  line?: number
}

type CheckedTag = Pick<Tag, 'name' | 'access'>

const error = (text: string, line?: number): Finding => ({
  level: 'error',
  text,
  ...(line !== undefined && { line }),
})
const warning = (text: string, line?: number): Finding => ({ ...error(text, line), level: 'warning' })

/** Without a list of databases, the ids that the script names are not checked. */
export function scriptProblems(
  code: string,
  tags: readonly CheckedTag[],
  databases?: readonly Pick<Database, 'id' | 'access'>[],
): Finding[] {
  const script = parseScriptBody(code)
  let findings: Finding[] = []
  let { tagCalls } = script
  let isEmpty = script.statements === 0
  if (script.error) {
    const scanned = scanScript(code)
    findings = syntaxFindings(script.error, scanned.problems)
    tagCalls = tagCallsInText(scanned.masked)
    isEmpty = scanned.masked.trim() === ''
  }
  for (const { fn, tag: name, line } of tagCalls) {
    const tag = recordsByName(tags).get(name)
    if (!tag) findings.push(error(`Unknown tag “${name}”`, line))
    else if (fn === 'write' && tag.access !== 'RW') findings.push(error(`“${name}” is read-only`, line))
  }
  for (const { fn, databaseId, sql, params, line } of script.dbCalls) {
    if (sql === 'dynamic') findings.push(warning('Build SQL with ? parameters, not by joining strings', line))
    if (params === 'notArray') {
      findings.push(error(`db.${fn}: parameters must be an array, e.g. [value1, value2]`, line))
    }
    if (!databases || databaseId === undefined) continue
    const database = databases.find(({ id }) => id === databaseId)
    if (!database) findings.push(warning(`Unknown database “${databaseId}”`, line))
    else if ((fn === 'execute' || fn === 'batch') && database.access !== 'readwrite') {
      findings.push(
        error(`Database “${databaseId}” is read-only: db.${fn} needs access read and write`, line),
      )
    }
  }
  if (isEmpty) findings.push(warning('Script is empty'))
  return findings.sort((a, b) => (a.line ?? 0) - (b.line ?? 0))
}

/**
 * The scanner's findings where it agrees with the parser, since it words them better. Otherwise the parser's message.
 */
function syntaxFindings({ message, line }: SyntaxProblem, scanned: readonly Finding[]): Finding[] {
  const atEnd = message.startsWith('Unexpected end of')
  const agreeing = scanned.filter(
    (problem) => problem.line === line || (atEnd && /^(?:Unclosed|Unterminated)/.test(problem.text)),
  )
  return agreeing.length > 0 ? agreeing : [error(`Syntax error: ${message}`, line)]
}

const TAG_CALL = /(?<!\w)(?:tags\.(read|write|quality)|tag)\(\s*(['"])([^'"]+)\2/g

/** The calls in a text that cannot be parsed. Its comments are already blanked. */
function tagCallsInText(masked: string): TagCall[] {
  let line = 1
  let counted = 0
  return Array.from(masked.matchAll(TAG_CALL), (match) => {
    line += masked.slice(counted, match.index).split('\n').length - 1
    counted = match.index
    return { fn: (match[1] ?? 'tag') as TagCall['fn'], tag: match[3]!, line }
  })
}

const OPENER_OF: ReadonlyMap<string, string> = new Map([
  [')', '('],
  [']', '['],
  ['}', '{'],
])

/**
 * Looks only at brackets and strings, where most slips are, and tells the place of the one that lacks its partner.
 * `masked` is the text with blanks in place of comments.
 */
function scanScript(code: string): { problems: Finding[]; masked: string } {
  const problems: Finding[] = []
  const open: { char: string; line: number }[] = []
  let masked = ''
  let line = 1
  let quote = ''
  let comment: '' | 'line' | 'block' = ''
  for (let at = 0; at < code.length; at += 1) {
    const char = code[at]!
    const pair = char + (code[at + 1] ?? '')
    if (char === '\n') {
      if (quote === "'" || quote === '"') {
        problems.push(error('Unterminated string', line))
        quote = ''
      }
      if (comment === 'line') comment = ''
      line += 1
      masked += char
    } else if (comment) {
      const ends = comment === 'block' && pair === '*/'
      masked += ends ? '  ' : ' '
      if (ends) {
        comment = ''
        at += 1
      }
    } else if (quote) {
      masked += char === '\\' ? pair : char
      if (char === '\\') {
        if (pair === '\\\n') line += 1
        at += 1
      } else if (char === quote) {
        quote = ''
      }
    } else if (pair === '//' || pair === '/*') {
      comment = pair === '//' ? 'line' : 'block'
      masked += '  '
      at += 1
    } else {
      masked += char
      const opener = OPENER_OF.get(char)
      if (char === "'" || char === '"' || char === '`') quote = char
      else if (char === '(' || char === '[' || char === '{') open.push({ char, line })
      else if (opener && open.at(-1)?.char === opener) open.pop()
      else if (opener) problems.push(error(`Unexpected “${char}”`, line))
    }
  }
  if (quote) problems.push(error('Unterminated string', line))
  for (const opener of open) problems.push(error(`Unclosed “${opener.char}”`, opener.line))
  return { problems, masked }
}

export function recipeProblems(recipeType: RecipeType, project: { tags: readonly CheckedTag[] }): Finding[] {
  const { name, fields, records } = recipeType
  const findings: Finding[] = []
  if (name.trim() === '') findings.push(error('Recipe type needs a name'))
  if (fields.length === 0) findings.push(warning('No fields yet'))
  const used = new Set<string>()
  for (const { id, label, tag: tagName, min, max } of fields) {
    const tag = recordsByName(project.tags).get(tagName)
    if (!tag) findings.push(error(`Field “${label}”: unknown tag ${tagName}`))
    else if (tag.access !== 'RW') findings.push(error(`Field “${label}”: ${tagName} is read-only`))
    if (used.has(tagName)) findings.push(error(`Tag ${tagName} is used by two fields`))
    used.add(tagName)
    if (min !== undefined && max !== undefined && min > max) {
      findings.push(error(`Field “${label}”: min is above max`))
    }
    for (const record of records) {
      const value = ownValue(record.values, id)
      if (value === undefined || !Number.isFinite(value)) {
        findings.push(error(`Record “${record.name}”: ${label} is empty`))
      } else if ((min !== undefined && value < min) || (max !== undefined && value > max)) {
        findings.push(error(`Record “${record.name}”: ${label} = ${value} is outside the limits`))
      }
    }
  }
  if (new Set(records.map((record) => record.name.trim())).size < records.length) {
    findings.push(error('Two records share a name'))
  }
  return findings
}

export function reportProblems(report: ReportDef, project: { tags: readonly CheckedTag[] }): Finding[] {
  const findings: Finding[] = []
  if (report.name.trim() === '') findings.push(error('Report needs a name'))
  if (report.blocks.length === 0) findings.push(warning('Add at least one block'))
  for (const [index, block] of report.blocks.entries()) {
    if (block.type !== 'tagStats') continue
    if (block.tags.length === 0) findings.push(warning(`Block ${index + 1} “${block.title}”: no tags`))
    for (const tag of block.tags) {
      if (!recordsByName(project.tags).has(tag))
        findings.push(error(`Block ${index + 1}: unknown tag ${tag}`))
    }
  }
  return findings
}
