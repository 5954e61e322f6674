import { base64ToBytes, dataUrlText, repeatsTooMuch } from '@zelmora/project-schema'
import createPurifier, { type Config, type DOMPurify } from 'dompurify'

/**
 * Pictures from outside, which the window draws among its own elements. They cannot run code, load anything from
 * elsewhere or lead away from the page. The browser's own parser reads them: any other would see other tags in a
 * picture that was made to deceive it.
 */

const ALLOWED: Config & { RETURN_DOM_FRAGMENT: true } = {
  USE_PROFILES: { svg: true, svgFilters: true },
  ADD_TAGS: ['use', 'animate', 'set'],
  ADD_ATTR: ['from', 'to', 'calcmode'],
  FORBID_TAGS: ['a'],
  // The picture gets a tree of its own, where no id can stand for a property of the document.
  SANITIZE_DOM: false,
  RETURN_DOM_FRAGMENT: true,
}

let purifier: DOMPurify | undefined

function sanitize(markup: string): DocumentFragment {
  if (!purifier) {
    purifier = createPurifier(window)
    purifier.addHook('uponSanitizeAttribute', (_, attribute) => {
      if (!isLocal(attribute.attrName, attribute.attrValue)) attribute.keepAttr = false
    })
    purifier.addHook('uponSanitizeElement', (node, { tagName }) => {
      if (tagName !== 'style') return
      // The browser reads only the text that is the style's own: what elements hold could split a word in two.
      const hasElements = node instanceof Element && node.firstElementChild !== null
      if (hasElements || loadsFromElsewhere(node.textContent ?? '')) node.textContent = ''
    })
  }
  return purifier.sanitize(markup, ALLOWED)!
}

/** Links lead to parts of the picture or hold an image, and no animation makes others of them. */
function isLocal(name: string, value: string): boolean {
  if (/(^|:)href$/i.test(name) && !/^\s*(#|data:image\/)/i.test(value)) return false
  return !(name === 'attributename' && /href/i.test(value)) && !loadsFromElsewhere(value)
}

/** Whether a style could load more than a part of the picture or data in it. A backslash can hide any word. */
export function loadsFromElsewhere(css: string): boolean {
  return /@import|image-set|\\|url\((?!\s*["']?(#|data:))/i.test(css)
}

/** Plants show one picture many times, and cleaning takes long. */
const cleaned = new Map<string, SVGSVGElement | undefined>()
const CLEANED_MAX = 100

/** The picture as nodes that fill their box; `undefined` when there is none in the markup, or none that can be drawn. */
export function safePicture(markup: string): SVGSVGElement | undefined {
  if (!cleaned.has(markup)) {
    if (cleaned.size >= CLEANED_MAX) cleaned.clear()
    const found = sanitize(markup).querySelector('svg')
    const picture = found && !repeatsTooMuch(found.outerHTML) ? found : undefined
    if (picture) fillBox(picture)
    cleaned.set(markup, picture)
  }
  return cleaned.get(markup)?.cloneNode(true) as SVGSVGElement | undefined
}

function fillBox(picture: SVGSVGElement): void {
  const [width, height] = ['width', 'height'].map((side) => cssPx(picture.getAttribute(side)))
  const defaults = {
    fill: 'var(--zm-dyn-fill, currentColor)',
    stroke: 'var(--zm-dyn-stroke, currentColor)',
    preserveAspectRatio: 'xMidYMid meet',
    ...(width && height && { viewBox: `0 0 ${width} ${height}` }),
  }
  for (const [name, value] of Object.entries(defaults)) {
    if (!picture.hasAttribute(name)) picture.setAttribute(name, value)
  }
  picture.setAttribute('width', '100%')
  picture.setAttribute('height', '100%')
}

function cssPx(length: string | null): number | undefined {
  const [, number] = /^\s*(\d+|\d*\.\d+)(?:px)?\s*$/.exec(length ?? '') ?? []
  return Number(number) || undefined
}

/** What a text holds: markup, or the address of some. `undefined`: neither. */
export function inlineSvg(source: unknown): { text: string } | { url: string } | undefined {
  const text = typeof source === 'string' ? source.trim() : ''
  if (text.startsWith('<')) return { text }
  if (/^(https?|blob):/i.test(text)) return { url: text }
  const markup = dataUrlText(text)
  return markup?.trim().startsWith('<') ? { text: markup } : undefined
}

/** From base64. */
export function decoded(data: string): string {
  return new TextDecoder().decode(base64ToBytes(data))
}
