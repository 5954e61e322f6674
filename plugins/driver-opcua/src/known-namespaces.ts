import { createHash } from 'node:crypto'
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { replaceDurably } from '@zelmora/basics/node'
import type { DriverItem } from '@zelmora/plugin-api'
import { nodeIdOf } from './node-id.ts'
import { readIfThere } from './read-if-there.ts'

/** By the number that an address has for a namespace, the number that the server has for it now. */
export type Renumbering = ReadonlyMap<number, number>

const CHANGED =
  'BadNamespacesChanged: the server numbers its namespaces anew, so that addresses lead to other nodes; check them, then restart the connection to accept the new numbers'
/** The namespaces of the standard and of the server itself, which have the same numbers everywhere. */
const FIXED_NAMESPACES = 2
/** No server has so many namespaces: it answers that it has no such node. */
const NOWHERE = 0xffff

/**
 * A server may give its namespaces other numbers after a restart, and the address of one machine is then that of
 * another. So their names are noted, and addresses keep the meaning that they had. Only the project's author can tell
 * what addresses mean that were changed since, or whether a namespace with a new name replaces one that is gone: then
 * this fails. The engine removes the file when an engineer accepts the new numbers.
 */
export function checkNamespaces(
  file: string,
  names: readonly string[],
  items: readonly DriverItem[],
): Renumbering {
  const addressed = items.flatMap(({ address, id }) => {
    const namespace = nodeIdOf(address)?.namespace ?? 0
    return namespace < FIXED_NAMESPACES ? [] : [{ namespace, tag: JSON.stringify([id, address]) }]
  })
  if (addressed.length === 0) return new Map()
  const tags = createHash('sha256')
    .update(
      addressed
        .map(({ tag }) => tag)
        .sort()
        .join('\n'),
    )
    .digest('hex')
  const text = readIfThere(file)
  if (names.length === 0) {
    if (text === '') return new Map()
    throw new Error('NamespacesMissing: the server does not tell its namespaces as it did before')
  }
  // The first line stands for the tags and their addresses when the numbers were last right.
  const [knownTags, ...known] = text.split('\n')
  const numbers = [...new Set(addressed.map(({ namespace }) => namespace))]
  if (numbers.every((number) => [undefined, names[number]].includes(known[number]))) {
    const now = [tags, ...names].join('\n')
    if (now !== text) {
      mkdirSync(dirname(file), { recursive: true })
      replaceDurably(file, now)
    }
    return new Map()
  }
  if (knownTags !== tags) throw new Error(CHANGED)
  return new Map(numbers.map((number) => [number, newNumber(number, known, names)]))
}

function newNumber(number: number, known: readonly string[], names: readonly string[]): number {
  const name = known[number]
  const found = names.flatMap((other, index) => (other === name ? [index] : []))
  if (found.length === 1) return found[0]!
  const successor = names[number]
  if (found.length > 1 || (successor !== undefined && !known.includes(successor))) throw new Error(CHANGED)
  return NOWHERE
}
