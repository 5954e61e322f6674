/** A few nested elements can stand for billions, on which a browser spends all memory before it shows anything. */

/**
 * So many repeated elements take a panel some seconds to draw. Drawings that spell each letter with "use" stay well
 * below.
 */
const MOST_REPEATED = 200_000
/** Parts that draw each other in turn nest without end: by then, they have exceeded the limit, or never will. */
const MOST_LEVELS = 100

/** A tag, or a block whose content is no markup. */
const TAG =
  /<!--.*?(?:-->|$)|<!\[CDATA\[.*?(?:\]\]>|$)|<(\/?)(?:[\w.-]+:)?([\w.-]+)((?:[^<>"']+|"[^"]*"|'[^']*')*)/gs
const ID = /\sid\s*=\s*["']([^"']*)/
/** In other elements, such as links and gradients, "href" only points to a part. */
const DRAWS_HREF = /^(use|pattern|feimage)$/i
const HREF = /href\s*=\s*["']#([^"']*)/g
const ADDRESS = /url\(\s*(?:["']|&quot;)?#([^"')&]*)/g
/** These cost little, however often they are referred to. */
const LIGHT = /^(stop|fe(?!image).*|.*gradient)$/i

interface SvgElement {
  /** The index of the element around it. */
  parent: number | undefined
  /** The ids of the parts that it draws. */
  uses: string[]
  /** 0 for an element that costs little. */
  weight: number
  /** How many elements are drawn with this one, as far as that is known yet. */
  size: number
}

/** Whether a browser would draw the parts of an SVG picture again and again, as far as its attributes say so. */
export function repeatsTooMuch(markup: string): boolean {
  const { elements, ids } = readElements(markup)
  // Each round learns the sizes of parts that are nested one level deeper.
  for (let level = 0, isComplete = false; level < MOST_LEVELS && !isComplete; level += 1) {
    isComplete = true
    let repeated = 0
    const held = new Float64Array(elements.length)
    for (let index = elements.length - 1; index >= 0; index -= 1) {
      const element = elements[index]!
      const used = element.uses.reduce((sum, id) => sum + (ids.get(id)?.size ?? 0), 0)
      const size = element.weight + used + held[index]!
      isComplete &&= size === element.size
      element.size = size
      repeated += used
      if (element.parent !== undefined) held[element.parent]! += size
    }
    if (repeated > MOST_REPEATED) return true
  }
  return false
}

function readElements(markup: string): { elements: SvgElement[]; ids: Map<string, SvgElement> } {
  const elements: SvgElement[] = []
  const ids = new Map<string, SvgElement>()
  const open: number[] = []
  for (const [, closes, name, attributes = ''] of markup.matchAll(TAG)) {
    if (name === undefined) continue
    if (closes) {
      open.pop()
      continue
    }
    const references = [
      ...attributes.matchAll(ADDRESS),
      ...(DRAWS_HREF.test(name) ? attributes.matchAll(HREF) : []),
    ]
    const uses = references.map(([, id]) => id!)
    const element = { parent: open.at(-1), uses, weight: LIGHT.test(name) ? 0 : 1, size: 0 }
    const id = ID.exec(attributes)?.[1]
    // Of several elements with one id, the first counts.
    if (id !== undefined && !ids.has(id)) ids.set(id, element)
    if (!attributes.endsWith('/')) open.push(elements.length)
    elements.push(element)
  }
  return { elements, ids }
}
