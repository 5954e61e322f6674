/*
 * Runs the level control script from DEMO_SCRIPTS against a small model of the wet well. The model
 * feeds the script a level, applies what it writes and collects its log lines, which the first two
 * tests compare. The last test calls the script once with tags of its own.
 */
import { expect, test, vi } from 'vitest'
import { DEMO_SCRIPTS } from './demo-scripts.ts'

/**
 * The script has returns at its top level, so it runs only as the body of a function with these
 * parameters.
 */
const levelControl = new Function(
  'tags',
  'vars',
  'state',
  'log',
  DEMO_SCRIPTS.find(({ id }) => id === 'level-control')!.code,
)

/** Runs the level control every half second. The well fills by itself, and each running pump empties it. */
function simulate({ minutes, inflow, tripped }: { minutes: number; inflow: number; tripped?: number }) {
  const values = new Map<string, unknown>([
    ['Control.Auto', true],
    ['Control.StartLevel', 60],
    ['Control.StopLevel', 25],
    ['Control.LeadPump', 'P-101'],
    [`Pump${tripped}.Fault`, true],
  ])
  // One object for all runs, because the script remembers in it that the lead pump has changed.
  const state = {}
  const actions: string[] = []
  let level = 50
  for (let run = 0; run < minutes * 120; run += 1) {
    const written = new Map<string, unknown>()
    values.set('WetWell.Level', level)
    const tags = {
      read: (name: string) => values.get(name) ?? null,
      quality: () => 'good',
      write: (name: string, value: unknown) => written.set(name, value),
    }
    levelControl(tags, { PUMP_COUNT: 2 }, state, (line: string) =>
      actions.push(line.replace(/^Level.*?: /, '')),
    )
    for (const [name, value] of written) values.set(name, value)
    const pumping = [1, 2].filter((pump) => values.get(`Pump${pump}.Run`) && pump !== tripped).length
    level += inflow - 0.2 * pumping
    expect(level).toBeGreaterThan(24)
    expect(level).toBeLessThan(70)
  }
  return actions
}

test('the pumps take turns as the lead pump', () => {
  // From 50 the level needs about 100 runs to reach 60, then 350 to fall to 25, 350 to rise and
  // 350 to fall again: 1150 of the 1200 runs.
  expect(simulate({ minutes: 10, inflow: 0.1 }).slice(0, 6)).toEqual([
    'P-101 started, start level reached',
    'P-101 stopped, stop level reached',
    'P-102 is the lead pump now',
    'P-102 started, start level reached',
    'P-102 stopped, stop level reached',
    'P-101 is the lead pump now',
  ])
})

test('the lag pump helps with a strong inflow, and stands in for a tripped lead pump', () => {
  // One pump still lets the level rise by 0.1 a run, until the lag pump starts at 60 + 6 = 66.
  expect(simulate({ minutes: 10, inflow: 0.3 })).toContain('P-102 started, the lead pump is not enough')
  expect(simulate({ minutes: 10, inflow: 0.1, tripped: 1 })[0]).toBe(
    'P-102 started, the lead pump has tripped',
  )
})

test('while the mode is not known, the last one switches nothing', () => {
  const write = vi.fn()
  const tags = {
    // The level is far above the start level, so only the bad quality of the mode holds the pumps
    // back.
    read: (name: string) => ({ 'Control.Auto': true, 'Control.StartLevel': 60, 'WetWell.Level': 90 })[name],
    quality: (name: string) => (name === 'Control.Auto' ? 'bad' : 'good'),
    write,
  }
  levelControl(tags, { PUMP_COUNT: 2 }, {}, () => {})
  expect(write).not.toHaveBeenCalled()
})
