import { allElements } from '../elements/element-walk.ts'
import type { Project } from '../records/project.ts'

type TokenKind = 'color' | 'paint' | 'effect' | 'number' | 'text'

const COLOR_REFERENCE = /^token:([A-Za-z_][A-Za-z0-9_]*)$/

/** Calls `visit` with the token name of every colour reference inside the value, at any depth. */
export function colorRefs(value: unknown, visit: (name: string) => void): void {
  if (typeof value === 'string') {
    const name = COLOR_REFERENCE.exec(value)?.[1]
    if (name) visit(name)
  } else if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) colorRefs(member, visit)
  }
}

/** How often the project refers to each style token: "<kind>:<name>" to a count, in the order of first use. */
export function tokenUsage(project: Project): Map<string, number> {
  const uses = new Map<string, number>()
  const count = (kind: TokenKind, name: string | undefined) => {
    if (name) uses.set(`${kind}:${name}`, (uses.get(`${kind}:${name}`) ?? 0) + 1)
  }
  const countColors = (...values: unknown[]) => {
    for (const value of values) colorRefs(value, (name) => count('color', name))
  }

  for (const screen of project.screens) countColors(screen.background, screen.fills, screen.letterbox)
  allElements(project, ({ props, style, text }) => {
    countColors(props, style?.fills, style?.strokes, style?.effects, text?.fill)
    count('paint', style?.refs?.fill)
    count('paint', style?.refs?.stroke)
    count('effect', style?.refs?.effects)
    count('number', style?.refs?.radius)
    count('text', text?.ref)
  })
  const { paints, effects, text } = project.styles
  countColors(paints, effects, text)
  return uses
}

/** The entries of `tokenUsage` whose token the project does not have. */
export function unknownTokenRefs(project: Project): Map<string, number> {
  const { colors, paints, effects, numbers, text } = project.styles
  const known = new Set([
    ...keysOf('color', colors),
    ...keysOf('paint', paints),
    ...keysOf('effect', effects),
    ...keysOf('number', numbers),
    ...keysOf('text', text),
  ])
  return new Map([...tokenUsage(project)].filter(([key]) => !known.has(key)))
}

function keysOf(kind: TokenKind, tokens: readonly { name: string }[] = []): string[] {
  return tokens.map(({ name }) => `${kind}:${name}`)
}
