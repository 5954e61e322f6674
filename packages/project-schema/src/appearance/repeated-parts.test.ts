import { expect, test } from 'vitest'
import { bytesToBase64 } from '../basics/base64.ts'
import { repeatsTooMuch } from './repeated-parts.ts'

const times = (count: number, text: string) => text.repeat(count)
/** Levels of which each draws the one before ten times. */
const nested = (levels: number, part: (id: number) => string, start = '<path id="p0"/>') =>
  `<svg>${start}${Array.from({ length: levels }, (_, level) => part(level + 1)).join('')}</svg>`
const group = (id: number) => `<g id="p${id}">${times(10, `<use href="#p${id - 1}"/>`)}</g>`
const bomb = nested(9, group)
const base64 = (text: string) => bytesToBase64(new TextEncoder().encode(text))

test.each([
  ['groups', bomb],
  [
    'groups that are defined backwards',
    `<svg>${[9, 8, 7, 6, 5, 4, 3, 2, 1].map(group).join('')}<path id="p0"/></svg>`,
  ],
  [
    'other names',
    nested(9, (id) => `<svg:g id='p${id}'>${times(10, `<svg:use xlink:href='&#35;%70${id - 1}'/>`)}</svg:g>`),
  ],
  [
    'masks',
    nested(
      9,
      (id) => `<mask id="p${id}">${times(10, `<path style="mask: url(&quot;#p${id - 1}&quot;)"/>`)}</mask>`,
    ),
  ],
  [
    'patterns',
    nested(9, (id) => `<pattern id="p${id}">${times(10, `<path fill="url(#p${id - 1})"/>`)}</pattern>`),
  ],
  [
    'masks of a style sheet',
    nested(
      9,
      (id) =>
        `<style>g .c${id}, text{mask:url(#p${id - 1})}</style><mask id="p${id}">${times(10, `<path class="a c${id}"/>`)}</mask>`,
    ),
  ],
  [
    'an animation',
    nested(
      9,
      (id) => `<g id="p${id}">${times(10, `<use><set attributeName="href" to="#p${id - 1}"/></use>`)}</g>`,
    ),
  ],
  ['a text of the document', `<!DOCTYPE svg [<!ENTITY a "<path/>">]><svg>&a;</svg>`],
  ['a picture in the picture', `<svg><image href="data:image/svg+xml;base64,${base64(bomb)}"/></svg>`],
  ['an escaped one', `<svg><image href="data:image/svg+xml,${encodeURIComponent(bomb)}"/></svg>`],
  ['one with a wrong escape', `<svg><image href="data:image/svg+xml,${encodeURIComponent(bomb)}%FF"/></svg>`],
  ['one in UTF-16', `<svg><image href="data:image/svg+xml;base64,${base64([...bomb].join('\0'))}"/></svg>`],
  ['a part that holds itself', '<svg><g id="a"><use href="#a"/><use href="#a"/></g></svg>'],
])('%s can repeat parts without end', (_, markup) => {
  expect(repeatsTooMuch(markup)).toBe(true)
})

test.each([
  ['a text of letters', `<svg><symbol id="A"><path/></symbol>${times(50_000, '<use href="#A"/>')}</svg>`],
  ['a few levels', nested(4, group)],
  [
    'gradients',
    `<svg><linearGradient id="a">${times(20, '<stop/>')}</linearGradient>${times(50_000, '<path fill="url(#a)"/>')}</svg>`,
  ],
  [
    'a style sheet',
    `<svg><style>.a{clip-path:url(#a)} .b{fill:url(#b)}</style><clipPath id="a"><path/></clipPath>${times(50_000, '<path class="a b"/>')}</svg>`,
  ],
  ['many elements', `<svg>${times(300_000, '<path/>')}</svg>`],
  ['named texts', '<!DOCTYPE svg [<!ENTITY ns "http://www.w3.org/2000/svg">]><svg xmlns="&ns;"/>'],
  ['markup that never ends', `<svg>${times(300_000, '<a "')}`],
])('%s can be drawn', (_, markup) => {
  expect(repeatsTooMuch(markup)).toBe(false)
})
