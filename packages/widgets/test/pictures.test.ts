/*
 * Loads hostile and ordinary SVG markup into symbol elements and checks in a real browser what
 * becomes of it. Each test opens a project whose start screen is empty, prepares its listeners or
 * tag values, and only then shows the screen with the pictures. The checks cover running code,
 * requests, changes to the page, endless repetition, and the colours and tag bindings of single
 * parts.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** Pictures from outside, in the browser that draws them. */

const ELSEWHERE = 'http://elsewhere.example'
/**
 * Code that runs leaves its trace in the document's title, which the test expects to stay empty.
 */
const RUN = 'document.title=1'

const svg = (content: string) => `<svg xmlns:xlink="http://www.w3.org/1999/xlink">${content}</svg>`

/**
 * Each entry holds at least one svg, also where the markup under test stands outside it, because
 * the test counts the drawn svg elements to know that all entries are there.
 */
const ATTACKS = [
  // Tags that only a browser sees, and not a mere reader of text.
  svg(`<!--><img src=x onerror=${RUN}>-->`),
  svg(`<!-- --!><img src=x onerror=${RUN}>-->`),
  `<![CDATA[><img src=x onerror=${RUN}>]]>${svg('')}`,
  `<?xml a=">" ?><img src=x onerror=${RUN}>${svg('')}`,
  `<textarea><!--</textarea><img src=x onerror=${RUN}>-->${svg('')}`,
  svg(`<title><style><img src=x onerror=${RUN}></style></title>`),
  svg(`<desc><math><mi><mglyph><style><!--</style><img src=x onerror=${RUN}>`),
  // Attempts to run code.
  svg(`<script>${RUN}</script><script href="data:text/javascript,${RUN}"/>`),
  `<svg onload="${RUN}"><g ONLOAD=\`${RUN}\`></g></svg>`,
  svg(`<foreignObject><body xmlns="http://www.w3.org/1999/xhtml" onload="${RUN}"></body></foreignObject>`),
  svg(`<foreignObject><iframe srcdoc="<script>parent.${RUN}</script>"/></foreignObject>`),
  svg(
    `<animate onbegin="${RUN}" attributeName="x" dur="1s"/><set onbegin="${RUN}" attributeName="x" to="1"/>`,
  ),
  svg(`<use href="data:image/svg+xml,${encodeURIComponent(`<svg id="x" onload="${RUN}"/>`)}#x"/>`),
  // Attempts to load something from elsewhere.
  svg(`<image href="${ELSEWHERE}/a.png"/><feImage href="${ELSEWHERE}/b.png"/>`),
  svg(
    `<image xlink:href="data:image/png;base64,AA=="><set attributeName="xlink:href" to="${ELSEWHERE}/c.png"/></image>`,
  ),
  svg(`<image width="9" height="9"><set attributeName="href" to="${ELSEWHERE}/d.png"/></image>`),
  svg(
    `<rect width="9" height="9" fill="url(${ELSEWHERE}/e.svg#a)" style="mask: url('${ELSEWHERE}/f.svg#a')"/>`,
  ),
  svg(`<style>@import "${ELSEWHERE}/g.css"; svg { background: url( "${ELSEWHERE}/h.png" ) }</style>`),
  svg(`<style>@imp<g>-</g>ort "${ELSEWHERE}/n.css";</style>`),
  svg(`<style>svg { background: u\\72l(${ELSEWHERE}/i.png) }</style>`),
  svg(`<style>svg { background: image-set("${ELSEWHERE}/j.png" 1x) }</style>`),
  svg(
    `<video src="${ELSEWHERE}/k.mp4" poster="${ELSEWHERE}/l.png"/><link rel="stylesheet" href="${ELSEWHERE}/m">`,
  ),
  // Attempts to leave the page or to change it.
  `<meta http-equiv="refresh" content="0;url=/left">${svg('')}`,
  `<base href="${ELSEWHERE}">${svg(`<base href="${ELSEWHERE}"/>`)}`,
  `<form action="/left"><button>Stop</button></form>${svg('<a href="/left"><text y="9">Stop</text></a>')}`,
  svg('<style>.hmi-screen, button { display: none !important }</style>'),
  '<svg style="position: fixed; width: 999px !important; height: 999px"><rect width="999" height="999"/></svg>',
  svg(
    '<style>:host { width: 999px !important; height: 999px !important }</style><rect width="999" height="999"/>',
  ),
]

const picture = (id: string, x: number, markup: string, fields: object = {}) =>
  element(id, 'core.svgSymbol', { x, w: 20, h: 20, props: { svg: markup, ...fields } })

async function openPictures(elements: object[], fields: Partial<ProjectDocument> = {}) {
  const project = {
    id: 'pictures',
    name: 'Pictures',
    settings: { startScreen: 'empty' },
    screens: [screen('empty'), screen('pictures', elements, { width: 1000, height: 200 })],
    ...fields,
  } as ProjectDocument
  const live = await openLivePage(new URL('pages/screens.tsx', import.meta.url), project, {
    // The window's policy would stop much of this, too, but not everything. So it is switched off here.
    bypassCSP: true,
  })
  await live.page.locator('.hmi-screen').waitFor()
  return live
}

test('a picture cannot run code, load from elsewhere or change the page around it', async () => {
  // The button covers x 880 to 980 and y 100 to 150. The pictures are 20 wide and stand 24 apart,
  // so the last of the 28 starts at 648 and ends at 668, well clear of the button unless one of
  // them breaks out of its place.
  const button = element('stop', 'core.button', { x: 880, y: 100, w: 100, h: 50, props: { label: 'Stop' } })
  const { page } = await openPictures([
    button,
    ...ATTACKS.map((markup, index) => picture(`p${index}`, 24 * index, markup)),
  ])
  const requests: string[] = []
  // Listening starts after the page has loaded, so its own files do not count. Fonts may still
  // come later, which is why they are left out of the check below.
  page.on('request', (request) => requests.push(request.url()))
  const address = page.url()
  await page.evaluate(() => window.showScreens('pictures'))
  await expect.poll(() => page.locator('.hmi-symbol svg').count()).toBeGreaterThanOrEqual(ATTACKS.length)
  // A load, an event or an animation would begin within this time.
  await page.waitForTimeout(500)
  expect(requests.filter((url) => !url.endsWith('.woff2'))).toEqual([])
  expect(await page.title()).toBe('')
  // Catches both a changed base address and a page that was left, as either would give another
  // address.
  expect(await page.evaluate(() => document.baseURI)).toBe(address)
  // Within a symbol, only svg elements with what is in them, and div and style elements, may
  // remain; links may not, not even inside the svg.
  expect(await page.locator('.hmi-symbol a, .hmi-symbol :not(svg *, svg, div, style)').count()).toBe(0)
  // The point is the middle of the button. A picture that grew over the button, or a style that
  // hid it, would make another element, or none, the topmost one here.
  const above = await page.evaluate(() =>
    document.elementFromPoint(930, 125)?.closest('[data-el]')?.getAttribute('data-el'),
  )
  expect(above).toBe('stop')
})

test('pictures that repeat their parts without end are not drawn', async () => {
  // Each group uses the one before it ten times. So p1 stands for 10 paths, p2 for 100, and p9 for
  // 1,000,000,000, from less than two kilobytes of markup.
  const levels = Array.from(
    { length: 9 },
    (_, level) => `<g id="p${level + 1}">${`<use href="#p${level}"/>`.repeat(10)}</g>`,
  )
  const bomb = `<svg xmlns="http://www.w3.org/2000/svg"><defs><path id="p0"/>${levels.join('')}</defs><use href="#p9"/></svg>`
  const { page } = await openPictures([picture('endless', 0, bomb)])
  await page.evaluate(() => window.showScreens('pictures'))
  // The name of the widget stands in place of the drawing.
  await page.locator('[data-el="endless"]').getByText('SVG symbol').waitFor()
})

/**
 * Both pictures made from this share their class, their gradient id and their part ids, so the
 * styles of one would reach the other if they were not kept apart. The size is given without a
 * viewBox, once with a unit and once without.
 */
const valve = (color: string) => `<?xml version="1.0"?>
  <!DOCTYPE svg PUBLIC "-//W3C//DTD SVG 1.1//EN" "http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd">
  <svg width="200px" height="100">
    <style><![CDATA[.st0 { fill: ${color} }]]></style>
    <defs><linearGradient id="a"><stop stop-color="${color}"/></linearGradient></defs>
    <rect id="title" class="st0" width="9" height="9"/>
    <rect id="body" width="9" height="9" transform="translate(10,20)" style="fill: url(#a)"/>
    <text id="text">as <tspan>drawn</tspan></text>
  </svg>`

test('two pictures with the same names keep their colours, and their parts follow tags', async () => {
  // Each part is found by its id in the markup, and its other fields name the tags that it
  // follows.
  const parts = [
    { id: 'title', fill: 'Color' },
    { id: 'body', fill: 'Color', rotate: 'Angle', visible: 'Shown' },
    { id: 'text', text: 'Text' },
  ]
  const { page, engine } = await openPictures(
    [picture('red', 0, valve('red')), picture('green', 40, valve('green'), { parts })],
    {
      tags: [
        memoryTag('Color', { dataType: 'string' }),
        memoryTag('Angle'),
        memoryTag('Shown', { dataType: 'bool' }),
        memoryTag('Text', { dataType: 'string', source: { type: 'memory', initial: 'a<b' } }),
      ],
    },
  )
  const set = (name: string, v: unknown) =>
    engine.parts.tags.set(name, { v: v as string, q: 'good', ts: Date.now() })
  // Set before the screen is shown, so the pictures are drawn with these values from the start or
  // soon after.
  set('Color', 'blue')
  set('Angle', 12.34567)
  set('Shown', false)
  await page.evaluate(() => window.showScreens('pictures'))

  // Gives the fill, the visibility, the transform attribute and the text of one part, in this
  // order.
  const look = (id: string, part: string) =>
    page.locator(`[data-el="${id}"] #${part}`).evaluate((node) => {
      const { fill, visibility } = getComputedStyle(node)
      return [fill, visibility, node.getAttribute('transform'), node.textContent]
    })
  // The title has no tag for its rotation and no transform in the markup, so that entry stays
  // null.
  await expect.poll(() => look('green', 'title')).toEqual(['rgb(0, 0, 255)', 'visible', null, ''])
  // The angle 12.34567 is rounded to three decimals. The rotation goes before the drawn transform,
  // which is kept, and the tag's colour wins over the gradient in the part's own style.
  expect(await look('green', 'body')).toEqual([
    'rgb(0, 0, 255)',
    'hidden',
    'rotate(12.346) translate(10,20)',
    '',
  ])
  // The value is set as text and not as markup, so the "<" survives, and it takes the place of the
  // inner tspan as well.
  expect((await look('green', 'text'))[3]).toBe('a<b')
  // The red picture has no bound parts. Its class keeps its own colour although the green picture
  // defines the same class with another one.
  expect((await look('red', 'title'))[0]).toBe('rgb(255, 0, 0)')
  expect((await look('red', 'text'))[3]).toBe('as drawn')
  // Made from the width "200px" and the height "100".
  expect(await page.locator('[data-el="red"] svg').getAttribute('viewBox')).toBe('0 0 200 100')

  // Without a usable colour, the part looks as it was drawn.
  set('Color', `url(${ELSEWHERE}/a.svg#a)`)
  // This is the CSS colour "green", which the markup gave to the class. The body likewise falls
  // back to its gradient.
  await expect.poll(async () => (await look('green', 'title'))[0]).toBe('rgb(0, 128, 0)')
  expect((await look('green', 'body'))[0]).toContain('#a')
})
