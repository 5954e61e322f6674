import { plainStyle, type Reference, referencesOf, styleRules } from './style-rules.ts'
import { ADDRESS, ANIMATION, classNames, OUTLINE, type SvgDocument, type SvgElement } from './svg-elements.ts'

/**
 * In these elements, "href" draws the part that it names. In others it only points: in animations, links, gradients and
 * texts along a path.
 */
const DRAWS_HREF = /^(use|pattern|feimage)$/
/** The elements within an element take over its properties, but these only where they ask for them. */
const NOT_HANDED_ON = /^(clip-path|mask|filter)$/
const ASKS = /^(-webkit-)?(clip-path|mask|filter|all|$)/

/** One part of a picture that an element draws, and the property that names it. */
export interface PartUse {
  property: string
  part: Part
}

export type Part = Pick<SvgElement, 'size'>

/** Stands for the parts that the surrounding element uses. */
const INHERIT: PartUse = { property: 'href', part: { size: 0 } }

/**
 * The parts that each element draws. Answers `undefined` when a style disguises them, or when there are more than
 * `most`.
 */
export function partUses(
  { elements, elementAt, styleSheets }: SvgDocument,
  partAt: (address: string) => Part | undefined,
  most: number,
): PartUse[][] | undefined {
  const found = ({ property, target }: Reference): PartUse[] => {
    // A font draws no more than the letters.
    if (property === 'src') return []
    if (target === 'inherit') return ASKS.test(property) ? [INHERIT] : []
    const part = partAt(target)
    return part ? [{ property, part }] : []
  }
  const usesOf = (declarations: string) => referencesOf(declarations).flatMap(found)

  animate(elements, elementAt)
  const sheets = styleSheets.map(plainStyle)
  if (sheets.includes(undefined)) return undefined
  const usesByRules = styleRules(sheets as string[], usesOf)
  const all: PartUse[][] = []
  let count = 0
  for (const element of elements) {
    const own = usesByRules(element)
    for (const [name, value] of element.attributes) {
      if (ADDRESS.test(name)) {
        const onlyPoints = value.trim().startsWith('#') && !DRAWS_HREF.test(element.name)
        if (!onlyPoints) own.push(...found({ property: 'href', target: value }))
        continue
      }
      const style = plainStyle(name === 'style' ? value : `${name}:${value}`)
      if (style === undefined) return undefined
      own.push(...usesOf(style))
    }
    const asks = own.includes(INHERIT)
    const around = element.parent ? all[element.parent.index]! : []
    const taken = around.filter(
      ({ property }) => property !== 'href' && (asks || !NOT_HANDED_ON.test(property)),
    )
    // A style may fit both a shape and the elements within its pattern. It then paints the shape alone.
    const uses = [...own, ...taken].filter(
      ({ property, part }) => property === 'href' || !isWithin(element, part),
    )
    all.push(uses)
    count += uses.length
    if (count > most) return undefined
  }
  return all
}

function isWithin({ index }: SvgElement, part: Part | SvgElement): boolean {
  return 'end' in part && part.index <= index && index < part.end
}

/** Applies animations, which set attributes of the element that they point to, or else of the one around them. */
function animate(elements: readonly SvgElement[], elementAt: SvgDocument['elementAt']): void {
  for (const { name, attributes, parent } of elements) {
    if (!ANIMATION.test(name)) continue
    const { href, attributeName = '', ...values } = Object.fromEntries(attributes)
    const target = href === undefined ? parent : elementAt(href)
    if (!target) continue
    // A value of the list may itself hold a ";", so that the whole text counts as a value, too.
    for (const value of new Set(Object.values(values).flatMap((some) => [some, ...some.split(';')]))) {
      if (attributeName === 'class') target.names.push(...classNames(value))
      else if (OUTLINE.test(attributeName)) target.outline += value
      else target.attributes.push([attributeName.replace(/^.*:/, ''), value])
    }
  }
}
