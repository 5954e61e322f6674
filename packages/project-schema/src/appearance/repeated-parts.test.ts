import { bytesToBase64 } from '@zelmora/basics'
import { expect, test } from 'vitest'
import { repeatsTooMuch } from './repeated-parts.ts'

const times = (count: number, text: string) => text.repeat(count)
/** Levels of parts, each of which draws the one before ten times. */
const nested = (levels: number, part: (id: number) => string, start = '<path id="p0"/>') =>
  `<svg>${start}${Array.from({ length: levels }, (_, level) => part(level + 1)).join('')}</svg>`
const group = (id: number) => `<g id="p${id}">${times(10, `<use href="#p${id - 1}"/>`)}</g>`
const bomb = nested(9, group)
const patterns = (content: (id: number) => string) =>
  nested(9, (id) => `<pattern id="p${id}">${content(id)}</pattern>`)
/** Patterns that rules give to the elements within the next pattern. */
const styled = (rule: (id: number) => string) =>
  patterns((id) => `<style>${rule(id)}</style>${times(10, `<path class="a c${id}"/>`)}`)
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
        `<style>mask .c${id}, text{mask:url(#p${id - 1})}</style><mask id="p${id}">${times(10, `<path class="a c${id}"/>`)}</mask>`,
    ),
  ],
  [
    'an animation',
    nested(
      9,
      (id) => `<g id="p${id}">${times(10, `<use><set attributeName="href" to="#p${id - 1}"/></use>`)}</g>`,
    ),
  ],
  [
    'an animation of another element',
    nested(
      9,
      (id) => `<g id="p${id}"><use id="u${id}"/>${times(9, `<use href="#u${id}"/>`)}</g>
        <set href="#u${id}" attributeName="href" to="#p${id - 1}"/>`,
    ),
  ],
  ['a colour that is handed on', patterns((id) => `<g fill="url(#p${id - 1})">${times(10, '<path/>')}</g>`)],
  [
    'a colour of used parts',
    patterns(
      (id) => `<g id="g${id}">${times(10, '<path/>')}</g><use href="#g${id}" fill="url(#p${id - 1})"/>`,
    ),
  ],
  [
    'markers at each corner',
    `<svg><marker id="a">${times(99, '<path/>')}</marker>
    <path marker-mid="url(#a)" d="M0 0${times(9999, 'h1')}"/></svg>`,
  ],
  [
    'markers at corners that have a name',
    `<!DOCTYPE svg [<!ENTITY a "${times(9999, 'h1')}">]><svg><marker id="a">${times(99, '<path/>')}</marker>
    <path marker-mid="url(#a)" d="M0 0&a;"/></svg>`,
  ],
  [
    'markers at corners that come later',
    `<svg><marker id="a">${times(99, '<path/>')}</marker>
    <path marker-mid="url(#a)"><set attributeName="d" to="M0 0${times(9999, 'h1')}"/></path></svg>`,
  ],
  [
    'markers at the corners of a used path',
    `<svg><marker id="a">${times(99, '<path/>')}</marker><path id="b" d="M0 0${times(9999, 'h1')}"/>
    <use href="#b" marker-mid="url(#a)"/></svg>`,
  ],
  [
    'a long outline',
    `<svg><path id="a" d="M0 0${times(99_999, 'h1')}"/>${times(9999, '<use href="#a"/>')}</svg>`,
  ],
  ['a broken address', nested(9, (id) => `<g id="p${id}">${times(10, `<use href="#\np${id - 1}"/>`)}</g>`)],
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
  ['several classes', styled((id) => `.b, .a.c${id} { fill: url(#p${id - 1}) }`)],
  ['a list in a selector', styled((id) => `:is(.b, .c${id}) { fill: url(#p${id - 1}) }`)],
  ['an attribute in a selector', styled((id) => `[class~=c${id}] { fill: url(#p${id - 1}) }`)],
  ['all that a part holds', styled((id) => `#p${id} > * { fill: url(#p${id - 1}) }`)],
  ['neighbours', styled((id) => `.a + .c${id} { fill: url(#p${id - 1}) }`)],
  ['a condition', styled((id) => `@media all { .c${id} { fill: url(#p${id - 1}) } }`)],
  ['a condition within a rule', styled((id) => `.c${id} { @media all { fill: url(#p${id - 1}) } }`)],
  ['a rule within a rule', styled((id) => `.c${id} { b { color: red } fill: url(#p${id - 1}) }`)],
  [
    'keyframes',
    styled(
      (id) => `@keyframes k${id} { from, to { fill: url(#p${id - 1}) } } .c${id} { animation: k${id} 9s }`,
    ),
  ],
  ['a custom property', styled((id) => `svg { --a${id}: url(#p${id - 1}) } .c${id} { fill: var(--a${id}) }`)],
  ['escapes', styled((id) => `.\\63 ${id} { fill: u\\72l(#p${id - 1}) }`)],
  ['a comment in a style', styled((id) => `.c${id} { fill: /* } */ url(#p${id - 1}) }`)],
  [
    'a mask that is asked for',
    patterns((id) => `<g mask="url(#p${id - 1})">${times(10, '<path mask="inherit"/>')}</g>`),
  ],
  [
    'a name with an escape',
    nested(
      9,
      (id) => `<mask id="p.${id}">${times(10, `<path mask="url(#p\\.${id - 1})"/>`)}</mask>`,
      '<path id="p.0"/>',
    ),
  ],
  [
    'a picture behind a table',
    `<svg><foreignObject><table background="data:image/svg+xml;base64,${base64(bomb)}"/></foreignObject></svg>`,
  ],
  [
    'a long text with a name',
    `<!DOCTYPE svg [<!ENTITY a "${times(100_000, 'x')}">]><svg><style>${times(10_000, '&a;')}</style></svg>`,
  ],
  [
    'a colour that all elements of a name have',
    patterns((id) => `<!DOCTYPE svg [<!ATTLIST path fill CDATA "url(#p${id - 1})">]>${times(10, '<path/>')}`),
  ],
  [
    'what only looks like a comment',
    patterns((id) => times(10, `<path style="--a:'\n/*'; fill:url(#p${id - 1}); /**/"/>`)),
  ],
  [
    'what only looks like an address',
    styled((id) => `.c${id} { --a: xurl(a") } b { "); fill:\nurl(#p${id - 1}) }`),
  ],
  ['a style sheet in front', `<?xml-stylesheet href="data:text/css,path{}"?><svg><path/></svg>`],
  ['a style sheet in an address', `<svg><style>@import "data:text/css,path{}"</style><path/></svg>`],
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
