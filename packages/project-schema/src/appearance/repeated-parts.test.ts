/*
 * Checks which SVG markup repeatsTooMuch reports and which it lets pass. Small builders nest parts
 * so that each level draws the one before ten times, by whichever element or attribute a case is
 * about. The first table must exceed the limit; the second holds drawings that are large, odd or
 * merely refer to parts, and must stay below it.
 */
import { expect, test } from 'vitest'
import { repeatsTooMuch } from './repeated-parts.ts'

const times = (count: number, text: string) => text.repeat(count)
/** Levels of parts, each of which draws the one before ten times. */
const nested = (levels: number, part: (id: number) => string, start = '<path id="p0"/>') =>
  `<svg>${start}${Array.from({ length: levels }, (_, level) => part(level + 1)).join('')}</svg>`
/**
 * Each use counts itself and the part it draws, so the sizes from p0 on are 1, 21, 221, 2221. Four
 * levels repeat 10 × (1 + 21 + 221 + 2221) = 24,640 elements, below the limit of 200,000; a fifth
 * level would bring 246,850.
 */
const group = (id: number) => `<g id="p${id}">${times(10, `<use href="#p${id - 1}"/>`)}</g>`
const patterns = (content: (id: number) => string) =>
  nested(9, (id) => `<pattern id="p${id}">${content(id)}</pattern>`)

// The comment case holds a closing tag and a lone quote, which would upset the nesting if comments
// were read as markup. In the case of two parts of one name, the later group is empty, so letting
// it replace the first would hide the repetition.
test.each([
  ['groups', nested(9, group)],
  [
    'groups that are defined backwards',
    `<svg>${[9, 8, 7, 6, 5, 4, 3, 2, 1].map(group).join('')}<path id="p0"/></svg>`,
  ],
  [
    'elements with a prefix',
    nested(9, (id) => `<svg:g id='p${id}'>${times(10, `<svg:use xlink:href='#p${id - 1}'/>`)}</svg:g>`),
  ],
  [
    'masks',
    nested(
      9,
      (id) => `<mask id="p${id}">${times(10, `<path style="mask: url(&quot;#p${id - 1}&quot;)"/>`)}</mask>`,
    ),
  ],
  ['patterns', patterns((id) => times(10, `<path fill="url(#p${id - 1})"/>`))],
  [
    'filters',
    nested(
      9,
      (id) => `<filter id="f${id}"><feImage href="#p${id - 1}"/></filter>
    <g id="p${id}">${times(10, `<path filter="url(#f${id})"/>`)}</g>`,
    ),
  ],
  [
    'parts behind a comment',
    patterns((id) => `<!-- </pattern> ' -->${times(10, `<path fill="url(#p${id - 1})"/>`)}`),
  ],
  [
    'the first of two parts of one name',
    patterns((id) => `${times(10, `<path fill="url(#p${id - 1})"/>`)}<g id="p${id - 1}"/>`),
  ],
  ['a part that holds itself twice', '<svg><g id="a"><use href="#a"/><use href="#a"/></g></svg>'],
])('%s can repeat parts without end', (_, markup) => {
  expect(repeatsTooMuch(markup)).toBe(true)
})

// Only drawn references count, not the elements themselves, so 300,000 plain paths pass. The text
// of letters repeats a symbol of size 2 for 50,000 times, which makes 100,000. A part that holds
// itself once grows by just 2 a round and reaches 198 when the rounds run out, whereas one that
// holds itself twice more than doubles each time.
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
  ['a part that holds itself, which browsers pass over', '<svg><g id="a"><use href="#a"/></g></svg>'],
  [
    'an animation that names its own element',
    '<svg><path id="a"><animate href="#a" attributeName="x" to="9"/></path></svg>',
  ],
  [
    'a hatch of what it fills elsewhere',
    `<svg><style>.tank rect { fill: url(#a) } .pump > rect { fill: url(#b) }</style>
      <pattern id="a"><rect/></pattern><pattern id="b"><rect/></pattern><g class="tank"><rect/></g></svg>`,
  ],
  [
    'a hatch of what it fills everywhere',
    '<svg><style>rect { fill: url(#a) }</style><pattern id="a"><rect/><rect/></pattern><rect/></svg>',
  ],
  [
    'a cut drawing',
    `<svg><clipPath id="a"><rect/></clipPath><g clip-path="url(#a)">${times(250_000, '<path/>')}</g></svg>`,
  ],
  [
    'classes with escapes',
    '<svg><style>.w-1\\/2, .md\\:a { mask: url(#a) }</style><mask id="a"><path/></mask><path class="w-1/2"/></svg>',
  ],
  [
    'notes of a drawing program',
    '<svg content="fill=inherit;image-set" docname="C:\\inherit\\1.svg"><path/></svg>',
  ],
  [
    'a long trend with a dot at each value',
    `<svg><marker id="a"><path/></marker><polyline marker-mid="url(#a)" points="${times(10_000, '123.45,678.90 ')}"/></svg>`,
  ],
  [
    'a font in the picture',
    `<svg><style>@font-face { font-family: A; src: url(#a) }</style><font id="a">${times(200, '<glyph/>')}</font>${times(3000, '<text/>')}</svg>`,
  ],
  ['a font from elsewhere', '<?xml-stylesheet href="https://fonts.example/css?family=A,B&amp;c=1"?><svg/>'],
  [
    'a namespace that elements have by themselves',
    '<!DOCTYPE svg [<!ATTLIST svg xmlns:a CDATA #FIXED "http://www.w3.org/1999/xlink">]><svg/>',
  ],
  ['many elements', `<svg>${times(300_000, '<path/>')}</svg>`],
  ['named texts', '<!DOCTYPE svg [<!ENTITY ns "http://www.w3.org/2000/svg">]><svg xmlns="&ns;"/>'],
  ['markup that never ends', `<svg>${times(300_000, '<a "')}`],
])('%s can be drawn', (_, markup) => {
  expect(repeatsTooMuch(markup)).toBe(false)
})
