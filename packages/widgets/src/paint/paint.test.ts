/*
 * Pins down the CSS and the resolved styles that project styles turn into, from fills and strokes
 * to text. Many results are compared as exact strings, so a change in rounding, spacing or layer
 * order shows up here. `RED` and `FADE` are shared by several groups, and `FADE_CSS` is the one
 * expected text for that gradient. The functions are called directly without a browser, so the
 * tests cover the declarations and not how they are drawn.
 */
import {
  type ElementStyle,
  type GradientPaint,
  type Paint,
  ElementStyle as Style,
  solidPaint,
} from '@zelmora/project-schema'
import { describe, expect, it } from 'vitest'
import { boxStyle, contentScaleOf, effectiveStyle } from './element-paint.ts'
import { effectsCss, fillsCss, radiusCss, withAlpha } from './fills-and-effects.ts'
import { roundedRectPath, strokeLayers } from './strokes.ts'
import { effectiveText, fontStack, SANS_STACK, scaleTextStyle, textCss } from './text-style.ts'

/**
 * Runs a literal through the schema's parser, so the functions under test receive styles in the
 * form the schema yields.
 */
const styleOf = (style: unknown): ElementStyle => Style.parse(style)
const RED = { type: 'solid', color: 'red' }
/**
 * The stops stand in descending order and the angle is missing; `FADE_CSS` expects them sorted,
 * with the default of 90 degrees.
 */
const FADE = {
  type: 'linear',
  stops: [
    { pos: 1, color: 'token:accent' },
    { pos: 1 / 3, color: 'white' },
  ],
  opacity: 0.5,
}
/**
 * The paint's opacity of 0.5 is mixed into each stop, and 1 / 3 is rounded to 33.33%.
 */
const FADE_CSS =
  'linear-gradient(90deg, color-mix(in srgb, white 50%, transparent) 33.33%, ' +
  'color-mix(in srgb, var(--tok-accent) 50%, transparent) 100%)'

describe('fills', () => {
  // Only `logo` has an address, and its quote must come out as `%22`.
  const css = (...fills: unknown[]) =>
    fillsCss(styleOf({ fills }).fills, { assetUrl: (id) => (id === 'logo' ? 'data:a"b' : undefined) })

  it('mixes colours with transparency and names tokens', () => {
    expect([1, 0.333333, 0].map((opacity) => withAlpha('token:accent', opacity))).toEqual([
      'var(--tok-accent)',
      'color-mix(in srgb, var(--tok-accent) 33.33%, transparent)',
      'transparent',
    ])
  })

  it('paints a solid bottom as the colour and lists the layers above from the top', () => {
    // A hidden fill yields no keys at all, which is how `boxStyle` knows that fills need no
    // background layer.
    expect(css({ ...RED, visible: false })).toEqual({})
    expect(css(RED, FADE)).toEqual({ backgroundColor: 'red', backgroundImage: FADE_CSS })
    // Here the gradient is at the bottom, so no background colour is set, and the solid above it
    // is written as an image and listed first.
    expect(css(FADE, RED)).toEqual({ backgroundImage: `linear-gradient(red, red), ${FADE_CSS}` })
  })

  it('sizes images, and leaves out those without an address', () => {
    // Once the image is dropped only a gradient is left, so the size, repeat and position lists
    // are absent too.
    expect(css(FADE, { type: 'image', assetId: 'gone' })).toEqual({ backgroundImage: FADE_CSS })
    expect(css(FADE, { type: 'image', assetId: 'logo', fit: 'tile', scale: 0.5 })).toEqual({
      backgroundImage: `url("data:a%22b"), ${FADE_CSS}`,
      backgroundSize: '50% auto, auto',
      backgroundRepeat: 'repeat, no-repeat',
      backgroundPosition: 'center, center',
    })
  })
})

it('draws the last shadow on top and blurs by half the radius', () => {
  const effects = [
    { type: 'dropShadow' },
    { type: 'innerShadow', x: 1, color: 'token:dark' },
    { type: 'layerBlur', radius: 10 },
    { type: 'backgroundBlur', visible: false },
  ]
  // The bare drop shadow shows the defaults: no offset across, 2px down, 8px blur, no spread. It
  // comes first in the project and therefore last in the CSS.
  expect(effectsCss(styleOf({ effects }).effects)).toEqual({
    boxShadow: 'inset 1px 2px 8px 0px var(--tok-dark), 0px 2px 8px 0px #0000001f',
    filter: 'blur(5px)',
  })
})

it('rounds corners, those of a larger frame more', () => {
  expect(radiusCss([8, 0, 8, 0])).toBe('8px 0px 8px 0px')
  expect(radiusCss([8, 0, 8, 0], 2)).toBe('10px 0px 10px 0px')
  // With all corners square there is nothing to widen, so `grow` has no effect.
  expect(radiusCss(0, 2)).toBeUndefined()
  // Two radii of 8 need 16 along an edge of 10, so all corners shrink by 10 / 16 to 5. The
  // straight parts then have no length.
  expect(roundedRectPath(0, 0, 10, 10, [8, 8, 8, 8])).toBe(
    'M5,0 H5 A5,5 0 0 1 10,5 V5 A5,5 0 0 1 5,10 H5 A5,5 0 0 1 0,5 V5 A5,5 0 0 1 5,0 Z',
  )
})

describe('strokes', () => {
  // One red stroke on a box of 100 by 50, unless the given style brings strokes of its own.
  const layers = (style: object) => strokeLayers(styleOf({ strokes: [RED], ...style }), { w: 100, h: 50 })

  it('places a solid ring inside or around the box', () => {
    // An outside ring is moved out by its full width, 4, and its radius grows by the same amount:
    // 8 + 4 = 12.
    expect(layers({ strokeWidth: 4, radius: 8, strokePosition: 'outside' })[0]).toMatchObject({
      kind: 'border',
      css: { top: '-4px', left: '-4px', borderRadius: '12px 12px 12px 12px', borderWidth: '4px 4px 4px 4px' },
    })
    // Without a position the ring lies inside, so its offsets are zero. The widths run top, right,
    // bottom, left.
    expect(layers({ strokeWidth: [1, 2, 3, 4] })[0]!.css).toMatchObject({
      top: '0px',
      borderWidth: '1px 2px 3px 4px',
    })
    expect(layers({ strokeWidth: 0 })).toEqual([])
  })

  it('draws dashes as an outline, gradients as a cut-out ring', () => {
    const [dashed] = layers({
      strokeDash: [4, 2],
      strokeWidth: 2,
      strokePosition: 'center',
      radius: [8, 0, 0, 0],
    })
    // A centred line of width 2 reaches 1 beyond the box, so the drawing is 102 by 52 and starts
    // at -1. The path runs along the middle of the line, 1 in from the drawing's edge, which
    // brings it back to the box's own 100 by 50. The radius is 8 + 1 - 1 = 8.
    expect(dashed).toMatchObject({
      kind: 'svg',
      css: { left: -1, top: -1, width: 102, height: 52 },
      svg: {
        x: 1,
        y: 1,
        w: 100,
        h: 50,
        rx: 8,
        width: 2,
        dash: [4, 2],
        color: 'red',
        cap: 'butt',
        join: 'miter',
      },
    })
    // The corners differ, so a path is given beside the rectangle. Square corners get no arc; the
    // single arc closes the outline at the top left.
    expect(dashed!.svg!.d).toMatch(/^M9,1 H101 V51 H1 V9 A8,8 0 0 1 9,1 Z$/)
    // Dashes need at least one length above zero; otherwise the stroke is drawn solid.
    expect(layers({ strokeDash: [0, 0] })[0]!.kind).toBe('border')
    // The padding carries the ring's width, here the default of 1, because the mask cuts away the
    // content box inside it.
    expect(layers({ strokes: [FADE] })[0]).toMatchObject({
      kind: 'mask',
      css: { padding: '1px 1px 1px 1px', backgroundImage: FADE_CSS, maskComposite: 'exclude' },
    })
  })
})

describe('boxes', () => {
  const box = { w: 10, h: 10, rotation: 30, flip: { h: true } }

  it('turn and mirror, and have only the layers that they need', () => {
    // The transform comes from the element and not from its style, so it is present even without a
    // style. The missing `v` flag counts as not mirrored.
    expect(boxStyle(undefined, box)).toEqual({
      outer: { transform: 'rotate(30deg) scale(-1, 1)' },
      strokes: [],
    })
    const plain = boxStyle(styleOf({ opacity: 0.5, blend: 'multiply' }), { w: 1, h: 1, rotation: 0 })
    // `toEqual` passes over keys that are `undefined`, such as `radius` here; `toStrictEqual`
    // would fail.
    expect(plain).toEqual({ outer: { opacity: 0.5, mixBlendMode: 'multiply' }, strokes: [] })
    // The background and the clipping layer are separate boxes, so each must carry the radius
    // itself.
    const cut = boxStyle(styleOf({ fills: [RED], radius: 4, clip: true }), box)
    expect(cut.bg).toMatchObject({ backgroundColor: 'red', borderRadius: '4px 4px 4px 4px' })
    expect(cut.clip).toMatchObject({ overflow: 'hidden', borderRadius: '4px 4px 4px 4px' })
  })

  it('scale their content within limits, containers and hugging elements never', () => {
    const element = { type: 'core.value', contentScale: { w: 200, h: 100 } }
    // The boxes are 400 by 200, 2000 by 1000 and 10 by 5 against a reference of 200 by 100. The
    // raw factors are 2, 10 and 0.05, of which the last two are held to 8 and 0.25.
    const scales = [400, 2000, 10].map((size) => contentScaleOf(element, size, size / 2))
    expect(scales).toEqual([2, 8, 0.25])
    // Width would allow 2 but height only 1; the smaller factor wins, so the content fits both
    // ways.
    expect(contentScaleOf(element, 400, 100)).toBe(1)
    expect(contentScaleOf({ ...element, type: 'core.frame' }, 400, 400)).toBeUndefined()
    expect(contentScaleOf({ ...element, sizing: { v: 'hug' } }, 400, 400)).toBeUndefined()
  })
})

describe('paint properties of older projects', () => {
  const surface = solidPaint('var(--hmi-surface)')
  const own = styleOf({ fills: [RED] })
  // The columns are name, type, older properties, own style and expected result. The defaults for
  // a box's fill and radius apply only when it has no style, whereas an explicit property
  // overrides the style. A radius that is not a number becomes 0. An ellipse differs: its missing
  // stroke is filled in even beside an own style.
  it.each<[string, string, object, ElementStyle | undefined, ElementStyle | undefined]>([
    ['a bare box', 'core.rect', {}, undefined, { fills: [surface], radius: 16 }],
    ['a styled box', 'core.rect', {}, own, own],
    ['no fill', 'core.rect', { fill: 'none', radius: 'x' }, own, { fills: [], radius: 0 }],
    [
      'a stroke',
      'core.frame',
      { stroke: 'blue' },
      undefined,
      { strokes: [solidPaint('blue')], strokeWidth: 1 },
    ],
    ['a bare shape', 'core.shape', {}, undefined, { fills: [surface], radius: 16 }],
    ['a shape ignores them', 'core.shape', { fill: 'blue' }, own, own],
    [
      'an ellipse',
      'core.ellipse',
      { fill: 'blue', strokeWidth: 3 },
      own,
      { fills: [solidPaint('blue')], strokes: [solidPaint('var(--hmi-line-strong)')], strokeWidth: 3 },
    ],
    ['any other widget', 'core.value', { fill: 'blue' }, undefined, undefined],
  ])('%s', (_, type, props, style, painted) => {
    expect(effectiveStyle({ type, props: { ...props }, style })).toEqual(painted)
  })

  it('set text sizes as they are measured', () => {
    const text = (props: Record<string, unknown>) => effectiveText({ props, text: { fontSize: 20 } })
    // A missing size keeps the 20 of the text style, while an unreadable or zero size gives 14
    // instead. Numeric text is accepted, and `bold` comes out as weight 500.
    expect([
      text({}),
      text({ size: 'abc' }),
      text({ size: 0 }),
      text({ size: '18', weight: 'bold' }),
    ]).toEqual([{ fontSize: 20 }, { fontSize: 14 }, { fontSize: 14 }, { fontSize: 18, fontWeight: 500 }])
    expect(text({ tone: 'muted' }).fill).toEqual(solidPaint('var(--hmi-text-dim)'))
    // An explicit colour takes precedence over the tone.
    expect(text({ tone: 'muted', color: 'red' }).fill).toEqual(solidPaint('red'))
  })
})

describe('text', () => {
  // Names with spaces are quoted and inner quotes escaped. A family list is kept as written, and a
  // blank name gives no stack at all.
  it.each([
    [' Roboto ', `Roboto, ${SANS_STACK}`],
    ['Open Sans', `"Open Sans", ${SANS_STACK}`],
    ['\'A "b"\'', `"A \\"b\\"", ${SANS_STACK}`],
    ['monospace', 'monospace'],
    ['system-ui', 'system-ui, sans-serif'],
    ['Inter', SANS_STACK],
    ['Roboto, serif', 'Roboto, serif'],
    [' ', undefined],
  ])('finds fonts for %s', (family, stack) => {
    expect(fontStack(family)).toBe(stack)
  })

  it('tracks large text tighter and scales only sizes in pixels', () => {
    const spacings = [24, 16, 12].map((fontSize) => textCss({ fontSize }).letterSpacing)
    // The first value is a floating-point result, so it is compared with a tolerance.
    expect(spacings).toEqual([expect.closeTo(-0.528, 10), -0.15, 0])
    const text = { letterSpacing: { unit: '%', value: 5 }, lineHeight: { unit: 'px', value: 20 } } as const
    // The spacing in percent follows the font size by itself and stays as it is. No font size is
    // given, so 21 comes from 14 times 1.5.
    expect(scaleTextStyle(text, 1.5)).toEqual({
      ...text,
      fontSize: 21,
      lineHeight: { unit: 'px', value: 30 },
    })
  })

  it('fills glyphs with gradients, and falls back only without a fill', () => {
    const color = (fill: Paint | undefined) => textCss(fill && { fill }, { color: 'black' })
    expect(color(undefined).color).toBe('black')
    // A hidden fill counts as no fill, so the fallback colour applies.
    expect(color({ ...solidPaint('red'), visible: false }).color).toBe('black')
    // The gradient is painted as a background cut to the glyphs; the text colour must be
    // transparent or it would cover it.
    expect(color(styleOf({ fills: [FADE] }).fills![0] as GradientPaint)).toMatchObject({
      backgroundImage: FADE_CSS,
      backgroundClip: 'text',
      color: 'transparent',
    })
  })
})
