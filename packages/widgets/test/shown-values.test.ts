/*
 * Opens the stage page with memory tags whose start values are hard to display, and checks what
 * the browser really draws: text, input values, colors, font sizes and measured boxes. The first
 * test uses the shared panel with its German locale, changes the value and then cuts the
 * connection. The others spread that panel, replace its settings and screens, and so lose the
 * locale, which is why their numbers have a decimal point. Each page must have drawn its elements
 * before anything is measured, so tests wait for a text or use calls that wait.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** Checks that everything a screen shows is true, and in the screen's own language. */

const shows = (id: string, type: string, y: number, props: object = {}) =>
  element(id, type, { y, w: 220, h: 76, props, bindings: { value: { tag: 'Flow' } } })

/**
 * The start value 1234.5 needs both a thousands separator and a decimal one, so a wrong locale
 * shows in either. The animated text multiplies it by 0.001 in two steps, giving 1.2345; a
 * leftover digit from floating-point arithmetic would break the exact match.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main', locale: 'de' },
  tags: [
    memoryTag('Flow', { source: { type: 'memory', initial: 1234.5 }, min: 0.5, max: 2000, decimals: 1 }),
  ],
  screens: [
    screen(
      'main',
      [
        shows('value', 'core.value', 0),
        shows('setpoint', 'core.setpoint', 80),
        element('input', 'core.numericInput', {
          x: 300,
          w: 220,
          h: 64,
          bindings: { value: { tag: 'Flow' } },
        }),
        shows('slider', 'core.slider', 160, { max: 2000 }),
        element('text', 'core.text', { y: 240, w: 220, h: 40, bindings: { text: { tag: 'Flow' } } }),
        element('animated', 'core.text', {
          y: 280,
          w: 220,
          h: 40,
          animations: [{ id: 'a', kind: 'text', input: { expr: "tag('Flow') * 0.1 * 0.01" } }],
        }),
      ],
      { width: 800, height: 400 },
    ),
  ] as ProjectDocument['screens'],
}

test('everything on a German screen writes its numbers the German way, and says when they are old', async () => {
  const { page, tag, disconnect } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), panel)
  for (const id of ['value', 'setpoint', 'slider', 'text']) {
    await page.locator(`[data-el="${id}"]`).getByText('1.234,5', { exact: true }).waitFor()
  }
  await page.locator('[data-el="animated"]').getByText('1,2345', { exact: true }).waitFor()

  const input = page.locator('[data-el="input"] input')
  // An input field shows the decimal comma but no thousands separator, unlike the displays above.
  await expect.poll(() => input.inputValue()).toBe('1234,5')
  await input.focus()
  // Comma and point both count as the decimal sign: "12,75" writes 12.75 and "1300.5" writes
  // 1300.5. The first also shows that typed decimals are kept, although the tag displays one.
  for (const typed of ['12,75', '1300.5']) {
    await input.selectText()
    await page.keyboard.type(typed)
    await page.keyboard.press('Enter')
    await expect.poll(() => tag('Flow')).toBe(Number(typed.replace(',', '.')))
  }
  await page.locator('[data-el="value"]').getByText('1.300,5', { exact: true }).waitFor()

  await page.locator('[data-el="setpoint"]').click()
  const keypad = page.getByRole('dialog')
  // The keypad starts from the last value written in the loop, 1300.5, so the order of the typed
  // values matters here.
  await expect.poll(() => keypad.innerText()).toContain('Current 1300,5')
  expect(await keypad.innerText()).toContain('Range 0,5 … 2000')
  await page.waitForTimeout(600)
  await page.keyboard.type('0')
  await keypad.getByRole('button', { name: ',', exact: true }).click()
  // The keypad now holds 0,2, which is below the tag's minimum of 0.5, and has to say so while
  // typing goes on, before any confirmation.
  await page.keyboard.type('2')
  await keypad.getByText('0,2', { exact: true }).waitFor()
  await keypad.getByText('Minimum is 0,5').waitFor()

  // The keypad stays open on purpose, because it too has to show the loss of connection.
  await disconnect()
  await keypad.getByText('COMM').waitFor()
  const mark = await page.locator('[data-el="value"] > .hmi-qtag').boundingBox()
  const screenBox = await page.locator('.hmi-screen').boundingBox()
  // The value box stands at the top of the screen, so a mark placed above its edge would lie
  // outside.
  expect(mark!.y).toBeGreaterThanOrEqual(screenBox!.y)
  for (const id of ['text', 'animated']) {
    const text = page.locator(`[data-el="${id}"] span`).first()
    // Texts without a mark of their own show old values by this color.
    await expect.poll(() => text.evaluate((text) => getComputedStyle(text).color)).toBe('rgb(214, 64, 159)')
  }
})

test('a control loop shows small numbers with the decimals of their tag', async () => {
  // With two decimals, 0.0004 would read 0.00. The four decimals have to come from the tag.
  const dose = memoryTag('Dose', { source: { type: 'memory', initial: 0.0004 }, decimals: 4 })
  const output = memoryTag('Output', { source: { type: 'memory', initial: 48 }, decimals: 0 })
  const loop = element('loop', 'core.pidFaceplate', {
    ...{ w: 200, h: 160, props: { pvUnits: 'mg/L' } },
    bindings: { pv: { tag: 'Dose' }, out: { tag: 'Output' } },
  })
  const { page } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), {
    ...panel,
    settings: { startScreen: 'main' },
    tags: [dose, output],
    screens: [screen('main', [loop])] as ProjectDocument['screens'],
  })
  await page.getByText('0.0004 mg/L').waitFor()
  // The output is shown with one decimal even though its tag asks for none.
  await page.getByText('48.0 %').waitFor()
})

test('a text shrinks to the width of its value box before it is cut', async () => {
  const product = memoryTag('Product', {
    dataType: 'string',
    source: { type: 'memory', initial: 'Pain de campagne' },
  })
  const value = element('value', 'core.value', { w: 180, h: 80, bindings: { value: { tag: 'Product' } } })
  const { page } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), {
    ...panel,
    settings: { startScreen: 'main' },
    tags: [product],
    screens: [screen('main', [value])] as ProjectDocument['screens'],
  })
  const text = page.locator('.reading', { hasText: 'Pain de campagne' })
  await text.waitFor()
  // The scroll width exceeds the client width as soon as text overflows, so zero means that the
  // whole name fits.
  expect(await text.evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0)
})

test('in a low control loop, large texts do not lie on each other', async () => {
  const loop = element('loop', 'core.pidFaceplate', { w: 200, h: 90, textScale: 1.5 })
  const { page } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), {
    ...panel,
    settings: { startScreen: 'main' },
    screens: [screen('main', [loop])] as ProjectDocument['screens'],
  })
  // The rows are measured once, so the loop must have been drawn by now.
  await page.getByText('OUT').waitFor()
  const heights = await page.locator('.hmi-pid .value').evaluateAll((values) =>
    values.map((value) => {
      // Compares the height of a row with that of its text. A row of 15 px under a text of 20 px
      // gives 0.75 and fails, so a text may be taller than its row by less than a third. The
      // smallest ratio decides for the whole loop.
      const row = value.closest('.row')!.getBoundingClientRect().height
      return row / value.getBoundingClientRect().height
    }),
  )
  expect(Math.min(...heights)).toBeGreaterThan(0.75)
})

test('no number is cut off or broken into lines', async () => {
  const total = memoryTag('Total', { source: { type: 'memory', initial: 123_456.7 }, decimals: 1 })
  const energy = memoryTag('Energy', { source: { type: 'memory', initial: 1e12 }, decimals: 0 })
  const loss = memoryTag('Loss', { source: { type: 'memory', initial: -1_234_567.8 } })
  const dose = memoryTag('Dose', { source: { type: 'memory', initial: 1234.5 } })
  const count = memoryTag('Count', { source: { type: 'memory', initial: 7 }, decimals: 0 })
  // The extra fields are spread last, so a caller can add a position or override the defaults.
  const text = (id: string, w: number, props: object, fields: object = {}) =>
    element(id, 'core.text', { w, h: 40, props, bindings: { text: { tag: 'Total' } }, ...fields })
  // Shared by three elements, which each add their own y. At 116 px it is too narrow for the input
  // to show 123456.7.
  const field = { w: 116, h: 64, bindings: { value: { tag: 'Total' } } }
  // The boxes are deliberately tight for their values. The narrow ones are moved together to x =
  // 410, where the widest ends at 498 of 500, and the two small ones get x = 210 and 310 from
  // their index.
  const elements = [
    text('smaller', 60, { size: 16, wrap: true }),
    text('wrapped', 36, { wrap: true }, { y: 40 }),
    text('clipped', 36, { overflow: 'clip' }, { y: 80 }),
    element('field', 'core.numericInput', { ...field, y: 120 }),
    element('table', 'core.table', {
      ...{ x: 150, w: 250, h: 200 },
      props: { tags: ['Energy'], edit: 'writable' },
    }),
    element('loop', 'core.pidFaceplate', {
      x: 150,
      y: 200,
      w: 200,
      h: 90,
      bindings: { pv: { tag: 'Loss' } },
    }),
    element('limits', 'core.level', { ...field, y: 200, props: { llLimit: 1, hiLimit: 80, hhLimit: 90 } }),
    element('large', 'core.level', {
      ...{ y: 270, w: 200, h: 44, textScale: 1.5 },
      props: { hiLimit: 80, hhLimit: 90 },
    }),
    ...[
      element('setpoint', 'core.setpoint', { w: 64, h: 72, bindings: { value: { tag: 'Dose' } } }),
      element('count', 'core.numericInput', { y: 80, w: 88, h: 64, bindings: { value: { tag: 'Count' } } }),
      element('speed', 'core.slider', {
        ...{ y: 150, w: 64, h: 60 },
        bindings: { value: { tag: 'Dose' } },
      }),
    ].map((narrow) => ({ ...narrow, x: 410 })),
    ...['core.value', 'core.setpoint'].map((type, index) =>
      element(`small${index}`, type, {
        ...{ x: 210 + 100 * index, y: 270, w: 90, h: 40 },
        props: { units: 'bar', compact: true },
        bindings: { value: { tag: 'Count' } },
      }),
    ),
  ]
  const { page } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), {
    ...panel,
    settings: { startScreen: 'main' },
    tags: [total, energy, loss, dose, count],
    screens: [screen('main', elements, { width: 500, height: 320 })] as ProjectDocument['screens'],
  })
  const drawn = (id: string) => page.locator(`[data-el="${id}"]`)
  const smaller = drawn('smaller').getByText('123,456.7', { exact: true })
  expect(await smaller.evaluate((text) => text.scrollWidth)).toBeLessThanOrEqual(60)
  // A height under 20 px means a single line, so the text was made smaller although wrapping is
  // on.
  expect(await smaller.evaluate((text) => text.clientHeight)).toBeLessThan(20)
  // At 36 px, shrinking is no longer enough. A number cut off or wrapped could be read as a
  // different one, so marks replace it, whether the text wraps or clips.
  expect([await drawn('wrapped').innerText(), await drawn('clipped').innerText()]).toEqual(['###', '###'])

  const process = drawn('loop').getByText('-1,234,567.8')
  expect(await process.evaluate((text) => text.scrollWidth - text.clientWidth)).toBe(0)

  const fields = [
    [drawn('field').locator('input'), '123456.7'],
    [drawn('table').getByLabel('Energy value'), '1000000000000'],
  ] as const
  // Without focus a field shows the marks; with focus it shows the whole number, without
  // separators, so that it can be edited. Focusing the second field takes the focus from the
  // first, which the check after the loop relies on.
  for (const [field, whole] of fields) {
    expect(await field.inputValue()).toBe('###')
    await field.focus()
    expect(await field.inputValue()).toBe(whole)
  }
  expect(await fields[0][0].inputValue()).toBe('###')
  // The limits 80 and 90 lie too close for two labels, so the outer one stays and the one for 80
  // is left out. The label for 1 has room at the other end.
  expect(await drawn('limits').locator('.limit').allTextContents()).toEqual(['HH', 'LL'])
  expect(await drawn('large').locator('.limit').allTextContents()).toEqual(['HH'])

  // Values that fit are neither hidden nor smaller than necessary.
  expect(await drawn('setpoint').innerText()).toContain('1,234.5')
  expect(await drawn('count').locator('input').inputValue()).toBe('7')
  const speed = drawn('speed').getByText('1,234.5')
  // A fixed size shows that the text was not shrunk without need: 1,234.5 fits its 64 px box at 15
  // px.
  expect(await speed.evaluate((text) => getComputedStyle(text).fontSize)).toBe('15px')
  const units = page.getByText('bar', { exact: true })
  const sizes = await units.evaluateAll((texts) => texts.map((text) => getComputedStyle(text).fontSize))
  // Two entries are expected, one for each compact box, so a missing unit fails as well as a
  // smaller one.
  expect(sizes).toEqual(['10px', '10px'])
})
