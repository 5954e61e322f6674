import { base64ToBytes } from '@zelmora/basics'
import { dataUrlText, repeatsTooMuch } from '@zelmora/project-schema'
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
  // The picture gets a document tree of its own, in which no id can take the place of a property of the page.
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
      // The browser reads only the text directly in the style. Elements within it could split a word, so that the check
      // would miss it.
      const hasElements = node instanceof Element && node.firstElementChild !== null
      if (hasElements || loadsFromElsewhere(node.textContent ?? '')) node.textContent = ''
    })
  }
  return purifier.sanitize(markup, ALLOWED)!
}

/**
 * Whether an attribute stays within the picture: links must lead to parts of it or hold an image, and no animation may
 * change them.
 */
function isLocal(name: string, value: string): boolean {
  if (/(^|:)href$/i.test(name) && !/^\s*(#|data:image\/)/i.test(value)) return false
  return !(name === 'attributename' && /href/i.test(value)) && !loadsFromElsewhere(value)
}

/** Whether a style could load more than a part of the picture or data in it. A backslash can hide any word. */
export function loadsFromElsewhere(css: string): boolean {
  return /@import|image-set|\\|url\((?!\s*["']?(#|data:))/i.test(css)
}

/** Cleaned pictures are remembered, since plants show one picture many times, and cleaning takes long. */
const cleaned = new Map<string, SVGSVGElement | undefined>()
const CLEANED_MAX = 100

/** The picture as nodes that fill their box; `undefined` when the markup holds no picture that can be drawn. */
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

/** The picture in a text, as markup or as an address; `undefined` for any other text. */
export function inlineSvg(source: unknown): { text: string } | { url: string } | undefined {
  const text = typeof source === 'string' ? source.trim() : ''
  if (text.startsWith('<')) return { text }
  if (/^(https?|blob):/i.test(text)) return { url: text }
  const markup = dataUrlText(text)
  return markup?.trim().startsWith('<') ? { text: markup } : undefined
}

/** The text in base64 data. */
export function decoded(data: string): string {
  return new TextDecoder().decode(base64ToBytes(data))
}
