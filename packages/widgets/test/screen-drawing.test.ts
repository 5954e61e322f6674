/*
 * Checks how live screens are drawn: which elements are drawn again when a tag changes, and
 * whether texts, faults and limits stay readable on fills and in both themes. Each test opens a
 * page with a small project, sets tags in the engine or clicks, and then reads computed styles or
 * pixels from the browser. Changes reach the page with a delay, so the first look after one is
 * usually a poll, and plain checks follow once it has passed.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

const counted = (id: string, fields: object) => element(id, 'test.counted', { w: 100, h: 20, ...fields })
const shows = (tag: string) => ({ bindings: { value: { tag } } })

/**
 * Element "a" reads A, "b" and "inside" read B, "sum" reads both and "still" reads none. The
 * frame's width follows A, although its child does not. Several other tests take this project and
 * replace its screens.
 */
const project: ProjectDocument = {
  id: 'drawing',
  name: 'Drawing',
  settings: { startScreen: 'main' },
  tags: ['A', 'B'].map((name) => memoryTag(name, { source: { type: 'memory', initial: 1 } })),
  screens: [
    screen('main', [
      counted('a', shows('A')),
      counted('b', { y: 20, ...shows('B') }),
      counted('sum', { y: 40, bindings: { value: { expr: 'tag("A") + tag("B")' } } }),
      counted('still', { y: 60 }),
      element('box', 'core.frame', {
        y: 80,
        w: 100,
        h: 20,
        animations: [{ id: 'w', kind: 'w', input: { tag: 'A' } }],
        children: [counted('inside', shows('B'))],
      }),
    ]),
  ] as ProjectDocument['screens'],
}

test('a changed tag draws exactly the elements that read it, and a fault stays in its element', async () => {
  const { page, engine } = await openLivePage(new URL('pages/counted.tsx', import.meta.url), project)
  const text = (id: string) => page.locator(`[data-el="${id}"]`).innerText()
  const set = (tag: string, v: number) => engine.parts.tags.set(tag, { v, q: 'good', ts: Date.now() })
  await expect.poll(() => text('sum')).toBe('2')

  // Empties the list, so that the first drawing does not count.
  await page.evaluate(() => window.drawn.splice(0))
  set('A', 40)
  await expect.poll(() => text('sum')).toBe('41')
  // A went from 1 to 40 and B stayed 1, so the sum is 41. Neither "b" nor "still" was drawn again,
  // and "inside" was not either, although the frame around it changed its width.
  expect(await page.evaluate(() => window.drawn.splice(0))).toEqual(['a', 'sum'])
  expect(await page.locator('[data-el="box"]').evaluate((box) => box.style.width)).toBe('40px')

  // With 13, the element "a" fails. Its neighbours go on, and the sum shows 13 + 1 = 14.
  set('A', 13)
  await expect.poll(() => text('a')).toBe('Display fault')
  expect([await text('b'), await text('sum')]).toEqual(['1', '14'])
  // The next good value brings the element back, so a fault does not last.
  set('A', 14)
  await expect.poll(() => text('a')).toBe('14')
})

test('what a viewer may not use fades, but not the readings of a control loop', async () => {
  // Both widgets read the tag A, but through different bindings: the slider through "value" and
  // the faceplate through "sp".
  const faces = ['core.pidFaceplate', 'core.slider'].map((type, index) =>
    element(type, type, {
      x: index * 200,
      w: 180,
      h: 160,
      bindings: { [type === 'core.slider' ? 'value' : 'sp']: { tag: 'A' } },
    }),
  )
  // The role may view every area but has no other permission, so the user can operate neither
  // widget.
  const shown = {
    ...project,
    roles: [
      { id: 'viewer', name: 'Viewer', permissions: ['view'], areas: ['*'] },
    ] as ProjectDocument['roles'],
    screens: [screen('main', faces)] as ProjectDocument['screens'],
  }
  const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), shown, {
    users: [{ username: 'vera', roles: ['viewer'] }],
  })
  const opacities = () =>
    page
      .locator('[data-el] > :first-child')
      .evaluateAll((faces) => faces.map((face) => getComputedStyle(face).opacity))
  // The order follows the elements on the screen: the faceplate stays at full strength and the
  // slider fades.
  await expect.poll(opacities).toEqual(['1', '0.45'])
})

test('an alarm shows on its element although no other value changes', async () => {
  // The alarm begins above 80, so the initial 50 is quiet and the 95 set below raises it. Its
  // message points to the project's string, where "{value}" becomes the value.
  const tank = memoryTag('Tank', {
    source: { type: 'memory', initial: 50 },
    alarms: [{ id: 'high', type: 'HI', classId: 'high', limit: 80, message: 'string:high' }],
  })
  const shown = {
    ...project,
    strings: [{ id: 'high', values: { en: 'Tank high: {value}' } }],
    alarmClasses: [{ id: 'high', name: 'High', kind: 'alarm', priority: 2, color: '#f76b15' }],
    tags: [tank],
    screens: [screen('main', [element('tank', 'core.level', { w: 200, h: 40, ...shows('Tank') })])],
  } as ProjectDocument
  const { page, engine } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), shown)
  const level = page.locator('[data-el="tank"]')
  await expect.poll(() => level.innerText()).toContain('50')
  // The value and its alarm come within one frame.
  await page.evaluate(() => {
    // The original function is kept, as the replacement would otherwise call itself. Each frame
    // now comes at least 200 ms late, which leaves time for both the value and its alarm to arrive
    // before the page draws.
    const { requestAnimationFrame } = window
    window.requestAnimationFrame = (run) => requestAnimationFrame(() => setTimeout(run, 200))
  })
  engine.parts.tags.set('Tank', { v: 95, q: 'good', ts: Date.now() })
  await expect.poll(() => level.getAttribute('title')).toBe('Tank high: 95')
})

test('a fill stands behind what its own element draws, in place of a face', async () => {
  const style = { fills: [{ type: 'solid', color: 'rgb(31 111 139)' }] }
  const place = { w: 160, h: 48 }
  // Each face is 48 high and gets a row of 60, so the seventh ends at 408, within the screen's
  // height of 480.
  const faces = Object.entries({
    'core.text': { props: { text: 'Stop' } },
    'core.button': { props: { label: 'Stop', variant: 'danger' } },
    'core.value': shows('A'),
    'core.multistate': { props: { mode: 'button', label: 'Running' } },
    'core.clock': {},
    'core.commStatus': {},
    'core.barChart': { props: { tags: ['A'] } },
  }).map(([type, fields], row) => element(type, type, { ...place, ...fields, style, y: 60 * row }))
  const frame = element('frame', 'core.frame', {
    ...place,
    x: 200,
    style,
    children: [element('inside', 'core.button', { ...place, props: { label: 'Stop' } })],
  })
  // Without blur or offset, a spread of 10 makes a plain band 10 pixels wide along the inner edge,
  // where `look` takes its sample.
  const innerShadow = { type: 'innerShadow', x: 0, y: 0, blur: 0, spread: 10, color: 'rgb(31 111 139)' }
  const shadowed = element('shadowed', 'core.button', {
    ...{ ...place, x: 200, y: 60 },
    props: { label: 'Stop' },
    style: { effects: [innerShadow] },
  })
  const screens = [
    screen('main', [...faces, frame, shadowed], { width: 400, height: 480 }),
  ] as ProjectDocument['screens']
  const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), { ...project, screens })
  // The pictures are taken only once a tag's value is on the screen, as the value widget would
  // otherwise still be without it.
  await page.locator('[data-el="core.value"]', { hasText: '1.0' }).waitFor()

  // Takes a picture of one element and has the page decode it, since the browser has the tools for
  // this. `showsFill` tells whether the sample near the top edge has the fill's colour, and
  // `isBlank` whether all pixels are the same, which would mean that the fill covers the content.
  const look = async (id: string) => {
    const picture = await page.locator(`[data-el="${id}"]`).screenshot({ animations: 'disabled' })
    return page.evaluate(
      async (bytes) => {
        const bitmap = await createImageBitmap(new Blob([new Uint8Array(bytes)]))
        const { width, height } = bitmap
        const canvas = new OffscreenCanvas(width, height).getContext('2d')!
        canvas.drawImage(bitmap, 0, 0)
        // One number for each pixel. The bytes are red, green, blue, alpha, and a little-endian
        // machine reads them backwards: rgb(31 111 139) is 1f 6f 8b in hex and so becomes
        // 0xff8b6f1f.
        const pixels = new Uint32Array(canvas.getImageData(0, 0, width, height).data.buffer)
        // The middle of the third row. With a width of 160, this is index 400, which is row 2,
        // column 80. The width has to be even, or the index would not be whole.
        const edge = pixels[2.5 * width]
        return { showsFill: edge === 0xff_8b_6f_1f, isBlank: pixels.every((pixel) => pixel === edge) }
      },
      [...picture],
    )
  }
  // The id is compared as well, so that a failure tells which widget it was.
  for (const { id } of faces) expect([id, await look(id)]).toEqual([id, { showsFill: true, isBlank: false }])
  // The fill belongs to the frame around this button, so the button keeps its own face.
  expect(await look('frame/inside')).toEqual({ showsFill: false, isBlank: false })
  // With only an inner shadow, the widget keeps its own surface.
  expect(await look('shadowed')).toEqual({ showsFill: true, isBlank: false })
})

test('texts stand out from the fill of their element in every theme', async () => {
  // The last colour has an alpha of 40 in hex, which is about a quarter. Little of the yellow
  // shows over the dark ground, so its text has to stay light.
  const fills = { yellow: '#ffd400', token: 'token:warning', red: '#b00020', thin: '#ffd40040' }
  const elements = Object.entries(fills).map(([id, color], row) =>
    element(id, 'core.text', {
      ...{ y: 40 * row, w: 100, h: 32, props: { text: 'Full' } },
      style: { fills: [{ type: 'solid', color }] },
    }),
  )
  const shown = {
    ...project,
    settings: { startScreen: 'main', theme: 'dark' },
    styles: { colors: [{ name: 'warning', value: '#ffd400' }] },
    screens: [screen('main', elements)],
  } as ProjectDocument
  const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), shown)
  const isDark = (id: string) =>
    page
      .getByText('Full')
      .nth(Object.keys(fills).indexOf(id))
      .evaluate((text) => {
        // The red part stands for the brightness, which is enough for texts that are nearly black
        // or nearly white.
        const [red = 0] = getComputedStyle(text).color.match(/\d+/g)!.map(Number)
        return red < 128
      })
  const dark = await Promise.all(Object.keys(fills).map(isDark))
  // Dark text on both yellows, whether given directly or by a token, and light text on the red and
  // the thin one.
  expect(dark).toEqual([true, true, false, false])
})

test('texts on a colour of the theme can still be read when the theme changes', async () => {
  const elements = [
    element('text', 'core.text', {
      ...{ w: 100, h: 32, props: { text: 'Full' } },
      style: { fills: [{ type: 'solid', color: 'var(--tok-card)' }] },
    }),
    element('theme', 'core.button', {
      ...{ y: 40, w: 100, h: 32, props: { label: 'Theme' } },
      events: { click: [{ type: 'setTheme', theme: 'toggle' }] },
    }),
  ]
  const shown = {
    ...project,
    styles: { colors: [{ name: 'card', value: '#242528', light: '#eeeff0' }] },
    screens: [screen('main', elements)],
  } as ProjectDocument
  const { page } = await openLivePage(new URL('pages/frame.tsx', import.meta.url), shown)
  const brightness = () =>
    page.getByText('Full').evaluate((text) => Number(/\d+/.exec(getComputedStyle(text).color)![0]))
  // A light text at first, as the page starts in the dark theme.
  expect(await brightness()).toBeGreaterThan(128)
  await page.getByText('Theme').click()
  await expect.poll(brightness).toBeLessThan(128)
})

test('a paused trend takes the colours of another theme', async () => {
  const elements = [
    element('trend', 'core.trend', { w: 400, h: 200, props: { tags: ['A'], min: 0, max: 100 } }),
    element('theme', 'core.button', {
      ...{ y: 210, w: 100, h: 32, props: { label: 'Theme' } },
      events: { click: [{ type: 'setTheme', theme: 'toggle' }] },
    }),
  ]
  const screens = [screen('main', elements, { width: 400, height: 250 })] as ProjectDocument['screens']
  const { page } = await openLivePage(new URL('pages/frame.tsx', import.meta.url), { ...project, screens })
  // The layer over the plot that takes the mouse.
  const plot = page.locator('.u-over')
  // The plot is drawn anew once the stage has its size.
  await expect
    .poll(() => plot.evaluate((over: HTMLElement) => over.getBoundingClientRect().width / over.offsetWidth))
    .toBeCloseTo(1, 2)
  // Measured only after the size has settled, since the drag below would otherwise miss the plot.
  const { x, y, width } = (await plot.boundingBox())!
  await page.mouse.move(x + width / 4, y + 20)
  await page.mouse.down()
  // A drag from a quarter to half of the width, which pauses the trend. A paused trend gets no new
  // points that would draw it again, so it has to notice the theme by itself.
  await page.mouse.move(x + width / 2, y + 20, { steps: 4 })
  await page.mouse.up()
  await page.getByText('Paused').waitFor()
  const picture = () =>
    page.locator('.hmi-trend canvas').evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL())
  let dark = ''
  // True when two pictures in a row are equal. The first try compares with an empty text and so
  // fails, which means that at least two pictures are taken, 1200 ms apart.
  const standsStill = async () => {
    const before = dark
    dark = await picture()
    return dark === before
  }
  await expect.poll(standsStill, { interval: 1200 }).toBe(true)
  // The plot stood still before this click, so a different picture can only come from the theme.
  await page.getByText('Theme').click()
  await expect.poll(picture).not.toBe(dark)
  // The new colours must not end the pause.
  await page.getByText('Paused').waitFor()
})

test('the limits of a level, which stand half on its fill and half beside it, have a ground of their own', async () => {
  // The tag A is 1, far below the limit of 90, so the limit's text is drawn away from the level's
  // own bar.
  const level = { w: 64, h: 180, props: { orientation: 'vertical', hhLimit: 90 }, ...shows('A') }
  const elements = [
    element('plain', 'core.level', level),
    element('filled', 'core.level', {
      ...level,
      x: 100,
      style: { fills: [{ type: 'solid', color: '#ffd400' }] },
    }),
  ]
  const screens = [screen('main', elements)] as ProjectDocument['screens']
  const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), { ...project, screens })
  const outline = (id: string) =>
    page.locator(`[data-el="${id}"] .limit`).evaluate((text) => getComputedStyle(text).stroke)
  // The ground is an outline around the letters. Without a fill, none is needed, and the plain
  // level has none.
  expect(await outline('filled')).not.toBe('none')
  expect(await outline('plain')).toBe('none')
})

test('on a fill, faults and values that cannot be trusted can still be read', async () => {
  // The tag A is 1 and feeds the "fault" binding as well, so the pump shows a fault, on a fill
  // whose red is close to that of a warning.
  const fields = {
    ...{ w: 300, h: 120 },
    style: { fills: [{ type: 'solid', color: 'rgb(229 72 77)' }] },
    bindings: { running: { tag: 'A' }, value: { tag: 'A' }, fault: { tag: 'A' } },
  }
  const elements = [
    element('pump', 'core.pump', fields),
    element('lamp', 'core.multistate', { ...fields, y: 120 }),
    element('table', 'core.table', { ...fields, y: 240, props: { tags: ['B'], search: false } }),
  ]
  const screens = [screen('main', elements, { width: 400, height: 480 })] as ProjectDocument['screens']
  const { page, engine } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), {
    ...project,
    screens,
  })
  // The value stays 1 and only the quality changes.
  engine.parts.tags.set('B', { v: 1, q: 'bad', ts: Date.now() })
  // Reads the first computed colours of the one element that the selector finds; the locator fails
  // if there are several.
  const styles = (selector: string) =>
    page.locator(selector).evaluate((text) => {
      const { fill, color, backgroundColor } = getComputedStyle(text)
      return { fill, color, backgroundColor }
    })
  // The usual text colour of the screen, which serves as the measure for the fault texts below.
  const text = (await styles('.hmi-screen')).color
  // This text shows that the fault has arrived, so the colours below are not read too early.
  await page.locator('[data-el="pump"]', { hasText: 'Tripped' }).waitFor()
  expect((await styles('[data-el="pump"] .status')).fill).toBe(text)
  expect((await styles('[data-el="lamp"] .hmi-main-text')).color).toBe(text)
  // A bad value in the table gets a ground of its own, which here means that its background is no
  // longer transparent.
  const ground = async () => (await styles('[data-el="table"] [data-quality="bad"] > .value')).backgroundColor
  await expect.poll(ground).not.toBe('rgba(0, 0, 0, 0)')
})
