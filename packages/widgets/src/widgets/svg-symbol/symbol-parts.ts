import { finiteNumber, isRecord, roundDecimals } from '@zelmora/basics'
import type { TagValue } from '@zelmora/plugin-api'
import { ungrouped } from '@zelmora/project-schema'
import { cssColor } from '../../paint/fills-and-effects.ts'
import { trimmedText } from '../shared/texts.ts'
import { loadsFromElsewhere } from './safe-picture.ts'

/** The parts of a picture that follow tags. */

/** `id` names an element in the picture. Each other field names a tag, or is empty. */
interface PartLine {
  id: string
  fill: string
  visible: string
  text: string
  rotate: string
}

interface ValueColor {
  value: number
  color: string
}

/** The present look of a part. Where a field is absent, the part stays as it was drawn. */
interface ResolvedPart {
  id: string
  fill?: string | undefined
  visible?: boolean | undefined
  text?: string | undefined
  /** Degrees. */
  rotate?: number | undefined
}

function records(rows: unknown): Record<string, unknown>[] {
  return Array.isArray(rows) ? rows.filter(isRecord) : []
}

export function parsePartLines(rows: unknown): PartLine[] {
  return records(rows)
    .map(({ id, fill, visible, text, rotate }) => ({
      id: trimmedText(id),
      fill: trimmedText(fill),
      visible: trimmedText(visible),
      text: trimmedText(text),
      rotate: trimmedText(rotate),
    }))
    .filter(({ id }) => id !== '')
}

export function partTagNames(lines: readonly PartLine[]): string[] {
  const names = lines.flatMap(({ fill, visible, text, rotate }) => [fill, visible, text, rotate])
  return [...new Set(names)].filter((name) => name !== '')
}

export function parseValueColors(rows: unknown): ValueColor[] {
  return records(rows).flatMap((row) => {
    const value = numericFill(row.value)
    const color = trimmedText(row.color)
    return value === undefined || color === '' ? [] : [{ value, color }]
  })
}

/** The number that decides on a fill. A text counts only when it is a plain decimal number. */
function numericFill(value: unknown): number | undefined {
  if (typeof value === 'string') return /^\s*-?(\d+|\d*\.\d+)\s*$/.test(value) ? Number(value) : undefined
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

/** The colour for a value. A switch has the colours of 0 and 1. */
export function fillColor(value: unknown, colors: readonly ValueColor[]): string | undefined {
  const number = typeof value === 'boolean' ? Number(value) : numericFill(value)
  const color =
    number === undefined
      ? typeof value === 'string' && value.trim()
      : colors.find((row) => row.value === number)?.color
  return color ? cssColor(color) : undefined
}

/** Whether a part shows; `undefined` leaves it as it was drawn. */
function partVisible(value: unknown): boolean | undefined {
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return Number.isFinite(value) ? value !== 0 : undefined
  const word = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return word === '' ? undefined : !['false', '0', 'off', 'no'].includes(word)
}

export type ReadTag = (name: string) => TagValue | undefined

/** The present look of the parts. On the editor's canvas, only their colours change. */
export function resolveSymbolParts(
  lines: readonly PartLine[],
  read: ReadTag,
  isLive: boolean,
  colors: readonly ValueColor[],
  locale?: string,
): ResolvedPart[] {
  return lines.map(({ id, ...tags }) => {
    const valueOfTag = (name: string) => (name === '' ? undefined : (read(name) ?? undefined))
    const part = { id, fill: fillColor(valueOfTag(tags.fill), colors) }
    if (!isLive) return part
    const text = valueOfTag(tags.text)
    return {
      ...part,
      visible: partVisible(valueOfTag(tags.visible)),
      text: typeof text === 'number' ? ungrouped(text, locale) : text?.toString(),
      rotate: finiteNumber(valueOfTag(tags.rotate)),
    }
  })
}

/**
 * Changes the look of parts in a picture; answers a function that undoes this. Of several entries for one id, the last
 * holds.
 */
export function applySymbolParts(picture: ParentNode, parts: readonly ResolvedPart[]): () => void {
  const undo: (() => void)[] = []
  for (const part of new Map(parts.map((part) => [part.id, part])).values()) {
    for (const element of picture.querySelectorAll<SVGElement>(`#${CSS.escape(part.id)}`)) {
      undo.unshift(drawPart(element, part))
    }
  }
  return () => {
    for (const step of undo) step()
  }
}

function drawPart(element: SVGElement, { fill, visible, text, rotate }: ResolvedPart): () => void {
  const { style } = element
  const { cssText } = style
  const transform = element.getAttribute('transform')
  const content = [...element.childNodes]
  // Set as styles, since most drawing programs write colours as styles, which count more than attributes.
  if (fill && !loadsFromElsewhere(fill)) style.fill = fill
  if (visible !== undefined) style.visibility = visible ? 'visible' : 'hidden'
  if (rotate !== undefined) {
    // The part is turned about the origin of the coordinates around it, after its own transform.
    element.setAttribute('transform', `rotate(${roundDecimals(rotate, 3)}) ${transform ?? ''}`.trim())
  }
  const isText = text !== undefined && ['text', 'tspan'].includes(element.localName)
  if (isText) element.replaceChildren(text)
  return () => {
    style.cssText = cssText
    if (transform === null) element.removeAttribute('transform')
    else element.setAttribute('transform', transform)
    if (isText) element.replaceChildren(...content)
  }
}
