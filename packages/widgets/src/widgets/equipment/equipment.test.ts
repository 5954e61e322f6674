/*
 * Checks the pure functions behind the equipment symbols without rendering anything. The helpers
 * build only those context fields that the functions read, and the casts hide the rest from the
 * type checker.
 */
import { expect, test } from 'vitest'
import type { WidgetCtx } from '../../widget-context.ts'
import { equipColors, equipRunFault } from './common.tsx'
import { vfdLayout } from './drive-and-conveyor.tsx'
import { valveOpening } from './exchanger-and-valve.tsx'
import { pidColumns } from './pid-faceplate.tsx'

/**
 * The fields replace the defaults as a whole: a given el must bring its own props, since nothing
 * is merged below the first level.
 */
const context = (mode: WidgetCtx['mode'], fields: object) =>
  ({ mode, b: {}, bTag: {}, tag: () => undefined, el: { props: {} }, ...fields }) as unknown as WidgetCtx
const live = (b: object) => context('live', { b })
const designed = (designState: unknown) => context('design', { el: { props: { designState } } })

test.each([
  [live({ running: { v: true }, fault: { v: 1 } }), true, true],
  [live({}), false, false],
  [designed('running'), true, false],
  [designed('fault'), false, true],
  [designed('anything'), false, false],
  [designed({ value: true, fault: true }), true, true],
  [designed({ fault: 'fault' }), false, true],
])('a machine runs or has a fault (%#)', (ctx, active, fault) => {
  expect(equipRunFault(ctx)).toEqual({ active, fault })
})

// The empty string stands for a colour that is not set, so it must fall through to the alarm's
// colour and then to the variable.
test('a fault takes its own colour, then that of the alarm', () => {
  const faultColor = (faultColor: string, alarm?: object) =>
    equipColors({ el: { props: { faultColor } }, alarm } as never, { active: true, fault: true }).faultColor
  expect(faultColor('red', { color: 'blue' })).toBe('red')
  expect(faultColor('', { color: 'blue' })).toBe('blue')
  expect(faultColor('')).toBe('var(--alarm-2)')
})

// A numeric position is clamped to 100 and outranks the open input, as 40 with open true shows.
// Text such as 'half' is no position, so the open input decides.
test.each([
  [live({ position: { v: 150 }, fault: { v: true } }), 100, true],
  [live({ position: { v: 40 }, open: { v: true } }), 40, false],
  [live({ position: { v: 'half' }, open: { v: 1 } }), 100, false],
  [live({}), 0, false],
  [designed('open'), 100, false],
  [designed('fault'), 0, true],
  [designed({ value: 30 }), 30, false],
  [designed({ value: true }), 100, false],
])('a valve is open as far as its inputs tell (%#)', (ctx, position, fault) => {
  expect(valveOpening(ctx)).toEqual({ position, fault })
})

test('the readout of a drive shrinks where its bar has no room below', () => {
  expect(vfdLayout(140, 36, true, 1)).toEqual({ barY: 48, readoutScale: 1 })
  // The bar stops at 48, which leaves 28 pixels for a display that needs 28 * 1.5 = 42. The ratio
  // is compared with closeTo because it is a rounded fraction.
  const { barY, readoutScale } = vfdLayout(100, 54, true, 1.5)
  expect([barY, readoutScale]).toEqual([48, expect.closeTo(28 / 42)])
})

test('the bars of a narrow loop keep their length', () => {
  expect(pidColumns(120, 1, true)).toEqual({ name: 22, value: 44 })
  expect(pidColumns(200, 1, true)).toEqual({ name: 36, value: 72 })
  expect(pidColumns(30, 1, false)).toEqual({ name: 0, value: 0 })
})
