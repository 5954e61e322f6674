/*
 * Opens the demo project with played devices, fills its tags with constant values and ten minutes
 * of history, and checks that the overview draws them with no widget missing. If SCREENSHOTS is
 * set, it goes on to take pictures in two themes and two sizes. Values go straight into the
 * engine's tags, so the devices only have to report that they are connected.
 */
import { mkdirSync } from 'node:fs'
import { PlayedDevice } from '@zelmora/engine/test-support'
import { demoProject } from '@zelmora/project-schema/demo'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../../test-support/live-page.ts'

/** The demo's overview in the classic frame, while both pumps fight a strong inflow. */

const PICTURES = 'node_modules/.cache/screenshots'

/**
 * These are written once and stay constant. Tags that change over time belong in `courses`, which
 * is replayed with timestamps.
 */
const values: Readonly<Record<string, number | boolean>> = {
  'Discharge.Pressure': 3.84,
  'Pump1.Speed': 96,
  'Pump2.Speed': 94.5,
  'Pump1.Current': 16.9,
  'Pump2.Current': 16.5,
  'Pump1.Running': true,
  'Pump2.Running': true,
  'Pump1.Fault': false,
  'Pump2.Fault': false,
  'WetWell.HighLevelSwitch': false,
  'InletValve.Position': 60,
  'Water.Chlorine': 0.56,
  'Dosing.Run': true,
  'Energy.Power': 20.4,
  'Energy.Total': 1284,
  'Ambient.Temperature': 14.2,
}

/** The values of the last ten minutes, of which `part` has passed. */
const courses: Readonly<Record<string, (part: number) => number>> = {
  'WetWell.Level': (part) => 62 + 22 * part,
  'Flow.Inlet': (part) => 150 + 170 * part ** 0.6 + 6 * Math.sin(90 * part),
  'Flow.Discharge': (part) => (part < 0.55 ? 118 : 286) + 4 * Math.sin(70 * part),
}
/**
 * One step per second over ten minutes. The loop includes both ends, so each course gets 601
 * points.
 */
const SAMPLES = 600

test('the demo’s overview is drawn in the classic frame and on a small panel', async () => {
  const project = JSON.parse(JSON.stringify(demoProject())) as ProjectDocument
  const devices: PlayedDevice[] = []
  const { page, engine } = await openLivePage(new URL('../pages/frame.tsx', import.meta.url), project, {
    viewport: { width: 1920, height: 1080 },
    engineOptions: {
      // The devices begin with these values: a pump station that starts at zero would begin with alarms.
      driverFactory(...given) {
        // The engine creates the devices while the page opens. Collecting them here is what lets
        // the test reach them afterwards.
        const device = new PlayedDevice(...given)
        device.silent = true
        devices.push(device)
        return device
      },
    },
  })
  for (const device of devices) device.report('connected')
  const { tags } = engine.parts
  const set = (name: string, v: number | boolean, ts = Date.now()) => tags.set(name, { v, q: 'good', ts })
  for (const [name, value] of Object.entries(values)) set(name, value)
  // Sample 0 is dated ten minutes back and sample 600 now. Sample 300 has part 0.5, lies 300
  // seconds back and puts the wet well at 62 + 22 × 0.5 = 73.
  for (let sample = 0; sample <= SAMPLES; sample++) {
    const part = sample / SAMPLES
    const ts = Date.now() - 600_000 * (1 - part)
    for (const [name, course] of Object.entries(courses)) set(name, course(part), ts)
  }
  // The last sample has part 1, so the level ends at 62 + 22 = 84. Seeing it in the text shows
  // that the history has reached the drawing.
  await expect.poll(() => page.locator('[data-el="wet-well"]').textContent()).toContain('84')
  expect(await page.locator('.hmi-missing').count()).toBe(0)
  if (!process.env.SCREENSHOTS) return

  mkdirSync(PICTURES, { recursive: true })
  await page.evaluate(() => document.fonts.ready)
  // Carries the courses on past the present for about five seconds. The part grows from 1 to
  // 1.098, which lifts the wet well from 84 to about 86.2.
  for (let step = 0; step < 60; step++) {
    for (const [name, course] of Object.entries(courses)) set(name, course(1 + step / 600))
    await page.waitForTimeout(80)
  }
  // `theme` only names the files. The switch is the click at the end of the round, so the names
  // are right as long as the page starts in dark.
  for (const theme of ['dark', 'light']) {
    await page.setViewportSize({ width: 1920, height: 1080 })
    await page.waitForTimeout(600)
    await page.screenshot({ path: `${PICTURES}/demo-${theme}.png`, animations: 'disabled' })
    await page.setViewportSize({ width: 1024, height: 768 })
    await page.waitForTimeout(600)
    await page.screenshot({ path: `${PICTURES}/demo-small-${theme}.png`, animations: 'disabled' })
    await page.locator('.hmi-theme').click()
  }
})
