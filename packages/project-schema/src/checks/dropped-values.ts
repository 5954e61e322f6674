import type { AnyNode, ArrowFunctionExpression, CallExpression, FunctionExpression } from 'acorn'
import { children, lineOf, scriptProgram } from './script-syntax.ts'

/** The functions that are handed what a script drops, both with the line. */
export interface DropWatchers {
  /** Takes a value, and answers it. */
  value: string
  /** Takes a function whose results are dropped, and answers one in its place. */
  results: string
}

/**
 * The script with each value that it drops handed to a watcher, since it may be a promise that fails: that of a database
 * call, or of an async function. All lines stay where they are. A script that cannot be read stays as it is.
 */
export function watchDropped(code: string, watchers: DropWatchers): string {
  const insertions: { at: number; text: string }[] = []
  const hand = (watcher: string, node: AnyNode) => {
    insertions.push({ at: node.start, text: `${watcher}((` }, { at: node.end, text: `), ${lineOf(node)})` })
  }
  const { body, offset } = scriptProgram(code) ?? { offset: 0 }
  const pending = body ? children(body) : []
  for (let node = pending.pop(); node; node = pending.pop()) {
    const dropped = node.type === 'ExpressionStatement' && promiseIn(node.expression)
    if (dropped) hand(watchers.value, dropped)
    const callback = node.type === 'CallExpression' && forEachCallback(node)
    if (callback) hand(watchers.results, callback)
    for (const child of children(node)) pending.push(child)
  }
  // Where one text ends and another begins at the same place, the inner ones were added last.
  const ends = insertions.filter(({ text }) => text.startsWith(')')).reverse()
  const begins = insertions.filter(({ text }) => !text.startsWith(')'))
  const ordered = [...ends, ...begins].sort((one, other) => one.at - other.at)
  let result = ''
  let done = 0
  for (const { at, text } of ordered) {
    result += code.slice(done, at - offset) + text
    done = at - offset
  }
  return result + code.slice(done)
}

/** The part of a dropped expression that may be a promise. */
function promiseIn(expression: AnyNode): AnyNode | undefined {
  switch (expression.type) {
    case 'CallExpression':
    case 'ChainExpression':
    case 'ConditionalExpression':
    case 'LogicalExpression':
    case 'SequenceExpression':
      return expression
    case 'UnaryExpression':
      return expression.operator === 'void' ? promiseIn(expression.argument) : undefined
    default:
      return undefined
  }
}

function forEachCallback({
  arguments: [callback],
  callee,
}: CallExpression): ArrowFunctionExpression | FunctionExpression | undefined {
  const isForEach =
    callee.type === 'MemberExpression' &&
    callee.property.type === 'Identifier' &&
    callee.property.name === 'forEach'
  if (!isForEach) return undefined
  if (callback?.type !== 'ArrowFunctionExpression' && callback?.type !== 'FunctionExpression')
    return undefined
  return callback.async || promiseIn(callback.body) ? callback : undefined
}
