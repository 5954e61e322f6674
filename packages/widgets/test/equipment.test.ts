/*
 * Shows a control loop, valves and a fan on one live screen and checks how they follow their tags
 * and when they accept input. The tests set tags in the engine or operate the page, then poll,
 * because a change reaches the other side only after a while.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/**
 * The extra fields are spread last, so a caller can place the valve or replace its bindings.
 */
const valve = (id: string, tag: string, fields: object = {}) =>
  element(id, 'core.valve', { w: 72, h: 72, bindings: { position: { tag } }, ...fields })

/**
 * The valve "b" inside the component "a" becomes "a/b", next to a plain valve "ab". The two names
 * would collide if the parts were joined without a separator. Their tags hold 10 and 90, so the
 * valves must look different.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  tags: [
    memoryTag('Auto', { dataType: 'bool', source: { type: 'memory', initial: true } }),
    memoryTag('Setpoint', { source: { type: 'memory', initial: 4 } }),
    memoryTag('Output', { source: { type: 'memory', initial: 48 } }),
    memoryTag('Opened', { dataType: 'int16' }),
    memoryTag('Fan', { dataType: 'bool' }),
    memoryTag('Low', { source: { type: 'memory', initial: 10 } }),
    memoryTag('High', { source: { type: 'memory', initial: 90 } }),
  ],
  components: [
    { id: 'unit', name: 'Unit', width: 72, height: 72, elements: [valve('b', 'Low')] },
  ] as unknown as ProjectDocument['components'],
  screens: [
    screen(
      'main',
      [
        element('loop', 'core.pidFaceplate', {
          w: 200,
          h: 160,
          bindings: { sp: { tag: 'Setpoint' }, out: { tag: 'Output' }, auto: { tag: 'Auto' } },
          events: { click: [{ type: 'write', tag: 'Opened', value: 1 }] },
        }),
        element('a', 'core.component', { x: 300, w: 72, h: 72, component: 'unit' }),
        valve('ab', 'High', { x: 400 }),
        element('fan', 'core.fan', { x: 500, w: 100, h: 100, bindings: { running: { tag: 'Fan' } } }),
      ],
      { width: 800, height: 400 },
    ),
  ] as ProjectDocument['screens'],
}

const SCREENS = new URL('pages/screens.tsx', import.meta.url)

test('a control loop takes a new output only by hand, and nothing while its mode is unknown', async () => {
  const { page, tag, engine } = await openLivePage(SCREENS, panel)
  const loop = page.locator('[data-el="loop"]')
  const mode = loop.locator('.mode')
  const keypad = page.getByRole('dialog')
  await expect.poll(() => mode.innerText()).toBe('AUTO')

  // While the loop is in AUTO its output is locked. The forced click skips Playwright's own
  // checks, so it is the loop that has to refuse it.
  await loop.getByText('OUT').click({ force: true })
  expect(await keypad.count()).toBe(0)
  await loop.getByText('SP').click()
  await keypad.waitFor()
  await page.keyboard.type('7')
  await page.keyboard.press('Enter')
  await expect.poll(() => tag('Setpoint')).toBe(7)

  await mode.click()
  await expect.poll(() => mode.innerText()).toBe('MAN')
  expect(tag('Auto')).toBe(false)
  await loop.getByText('OUT').click()
  await keypad.waitFor()
  await page.keyboard.press('Escape')
  await keypad.waitFor({ state: 'detached' })

  // With Auto at null the mode is neither automatic nor manual, so the mode button and the output
  // must both refuse.
  engine.parts.tags.set('Auto', { v: null, q: 'uncertain', ts: Date.now() })
  await expect.poll(() => mode.getByRole('button').isDisabled()).toBe(true)
  await mode.click({ force: true })
  await loop.getByText('OUT').click({ force: true })
  expect(await keypad.count()).toBe(0)
  // Opened is written by a click on the loop as a whole. It is still 0, so none of the clicks on
  // the mode, SP or OUT, accepted or refused, has passed through to that action. The click on PV
  // below does, as PV has no input of its own.
  expect([tag('Auto'), tag('Opened')]).toEqual([null, 0])
  await loop.getByText('PV').click()
  await expect.poll(() => tag('Opened')).toBe(1)
})

test('a control loop shows which of its values is bad', async () => {
  const { page, engine } = await openLivePage(SCREENS, panel)
  const colors = () =>
    page
      .locator('[data-el="loop"] .row .value')
      .evaluateAll((values) => values.map((value) => getComputedStyle(value).color))
  await page.getByText('48.0 %').waitFor()
  // The rows come in the order PV, SP, OUT. The colour of OUT is kept to show that a bad setpoint
  // recolours its own row and not its neighbour.
  const [pv, , out] = await colors()
  engine.parts.tags.set('Setpoint', { v: 4, q: 'bad', ts: Date.now() })
  await expect.poll(colors).toEqual([expect.any(String), 'rgb(214, 64, 159)', out])
  expect(pv).not.toBe('rgb(214, 64, 159)')
  await page.locator('[data-el="loop"] > .q-bad').waitFor()
})

test('each valve shows its own position', async () => {
  const { page } = await openLivePage(SCREENS, panel)
  const low = page.locator('[data-el="a/b"]')
  const high = page.locator('[data-el="ab"]')
  // Both valves have to be drawn before the pictures are compared, or a half-drawn one would
  // differ for the wrong reason.
  await expect.poll(() => page.locator('.hmi-equipment [style*="clip-path"]').count()).toBe(2)
  expect((await low.screenshot()).equals(await high.screenshot())).toBe(false)
})

test('a fan turns while it runs', async () => {
  const { page, engine } = await openLivePage(SCREENS, panel)
  const rotor = page.locator('[data-el="fan"] g > g').first()
  await rotor.waitFor({ state: 'attached' })
  expect(await rotor.getAttribute('transform')).toBeNull()
  engine.parts.tags.set('Fan', { v: true, q: 'good', ts: Date.now() })
  // One rotate value would also fit a rotor that was turned once and stopped, so a second,
  // different value is awaited.
  await expect.poll(() => rotor.getAttribute('transform')).toMatch(/^rotate/)
  const first = await rotor.getAttribute('transform')
  await expect.poll(() => rotor.getAttribute('transform')).not.toBe(first)
})
