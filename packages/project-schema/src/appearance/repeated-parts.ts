import { base64ToBytes } from '@zelmora/basics'
import { type Part, type PartUse, partUses } from './part-uses.ts'
import { readSvg, type SvgElement, unescaped } from './svg-elements.ts'

/**
 * Counts what an SVG picture draws again and again. A few nested elements can stand for billions, on which a browser
 * spends all memory before it shows anything.
 */

/**
 * So many repeated elements take a panel some seconds to draw. Drawings that spell each letter with "use" stay well
 * below.
 */
const MOST_REPEATED = 200_000
/** Real drawings do not nest parts deeper than this. Parts that draw each other in turn nest without end. */
const MOST_LEVELS = 100
/** An outline of so many characters takes as long to draw as another element. */
const OUTLINE_LENGTH = 1000
/** The corners of an outline are estimated by its numbers, since there are never more corners. */
const NUMBER = /\d*\.?\d+/g
/** These elements cost little, and whatever refers to a gradient repeats nothing. */
const LIGHT = /^(stop|fe(?!image).*|.*gradient)$/
const DRAWN_ONCE = /^(-webkit-)?(href|fill|stroke|marker-start|marker-end|clip-path|mask|filter)$/

const ENDLESS = { drawn: Number.POSITIVE_INFINITY, plain: 0 }

export function repeatsTooMuch(markup: string): boolean {
  const { drawn, plain } = countElements(markup)
  return drawn - plain > MOST_REPEATED
}

/** How many elements are drawn, and how many there are. */
function countElements(text: string): { drawn: number; plain: number } {
  // Browsers read UTF-16, too. Taken for UTF-8, such a text has zero characters in between.
  const svg = readSvg(text.replaceAll('\0', ''))
  if (!svg) return ENDLESS
  const pictures = new Map<string, Part>()
  const partAt = (target: string) => {
    // Browsers pass over these characters in an address.
    const address = target.replace(/[\t\n\r]/g, '')
    // The address is a style sheet, in which anything could hide.
    if (/data:\s*text\//i.test(address)) return { size: Number.POSITIVE_INFINITY }
    const start = address.search(/data:\s*image\/svg/i)
    if (start < 0) {
      const element = svg.elementAt(address)
      return element && !LIGHT.test(element.name) ? element : undefined
    }
    const known = pictures.get(address)
    if (known) return known
    const picture = { size: countElements(dataUrlText(address.slice(start)) ?? '').drawn }
    pictures.set(address, picture)
    return picture
  }
  const uses = partUses(svg, partAt, MOST_REPEATED)
  return uses ? measure(svg.elements, uses) : ENDLESS
}

function measure(
  elements: readonly SvgElement[],
  uses: readonly PartUse[][],
): { drawn: number; plain: number } {
  const weights = elements.map(({ name, outline }) =>
    LIGHT.test(name) ? 0 : 1 + Math.floor(outline.length / OUTLINE_LENGTH),
  )
  const plain = weights.reduce((sum, weight) => sum + weight, 0)
  const hasMarkers = uses.some((some) => some.some(isAtCorners))
  const corners = elements.map(({ outline }) => (hasMarkers && outline.match(NUMBER)?.length) || 1)
  const mostCorners = corners.reduce((most, count) => Math.max(most, count), 1)
  // Each round learns the sizes of parts that are nested at least one level deeper.
  for (let level = 0; level < MOST_LEVELS; level += 1) {
    let drawn = 0
    let isComplete = true
    const holds = new Float64Array(elements.length)
    for (let index = elements.length - 1; index >= 0; index -= 1) {
      const element = elements[index]!
      const weight = weights[index]!
      /** The element itself and what it refers to. */
      let own = Math.min(1, weight)
      const held = holds[index]! + weight - own
      let painted = 1
      for (const use of uses[index]!) {
        const { size } = use.part
        if (use.property === 'href') own += size
        else if (!isAtCorners(use)) painted += size
        else painted += size * (element.name === 'use' ? mostCorners : corners[index]!)
      }
      const size = own * painted + held
      isComplete &&= element.size === size
      element.size = size
      if (element.parent) holds[element.parent.index]! += size
      else drawn += size
    }
    if (isComplete || drawn - plain > MOST_REPEATED) return { drawn, plain }
  }
  return ENDLESS
}

/** Whether the use is drawn at each corner of an outline. Only these properties are certainly not markers. */
function isAtCorners({ property }: PartUse): boolean {
  return !DRAWN_ONCE.test(property)
}

/** What a data URL holds, as text. */
export function dataUrlText(url: string): string | undefined {
  const comma = url.indexOf(',')
  if (!/^data:/i.test(url) || comma < 0) return undefined
  const payload = url.slice(comma + 1)
  if (!/;base64/i.test(url.slice(0, comma))) return unescaped(payload)
  return new TextDecoder().decode(base64ToBytes(payload))
}
