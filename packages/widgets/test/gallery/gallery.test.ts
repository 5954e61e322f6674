/*
 * Draws each family of samples on its own live page in both themes and fails if a widget is
 * missing. layOut turns the family's rows into elements and a screen size, which become a project
 * together with the shared state tags. Once the engine runs, the test sets the qualities of those
 * tags, and then asks the page to show the family in each theme. Pictures are an optional last
 * step of each round.
 */
import { mkdirSync } from 'node:fs'
import { screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../../test-support/live-page.ts'
import { alarms } from './alarms.ts'
import { basics } from './basics.ts'
import { controls } from './controls.ts'
import { equipment } from './equipment.ts'
import { indicators } from './indicators.ts'
import { levels } from './levels.ts'
import { type GalleryFamily, layOut, stateTags } from './samples.ts'
import { system } from './system.ts'
import { tables } from './tables.ts'
import { tight } from './tight.ts'
import { trends } from './trends.ts'

/**
 * Every widget type in its usual states. This writes pictures of them into `node_modules/.cache/screenshots`; `-t` and
 * the name of a family writes only that one's:
 *
 *   SCREENSHOTS=1 npx vitest run packages/widgets/test/gallery
 */

const families: Readonly<Record<string, GalleryFamily>> = {
  basics,
  controls,
  indicators,
  levels,
  equipment,
  trends,
  system,
  alarms,
  tables,
  tight,
}

const PICTURES = 'node_modules/.cache/screenshots'

// The key of a family is used as the test name, the screen name and start screen, and the
// picture's file name, so renaming a key changes them together.
test.each(Object.entries(families))('the widgets of %s are drawn in every state', async (name, family) => {
  const { elements, width, height } = layOut(family)
  // Order matters around the spread of `family.project`. A family's own alarmClasses replace the
  // default 'high' given before it, while tags and screens come after it and are joined with the
  // family's instead of being lost.
  const project: ProjectDocument = {
    id: 'gallery',
    name: 'Gallery',
    settings: { startScreen: name },
    alarmClasses: [
      { id: 'high', name: 'High', kind: 'alarm', priority: 2, color: '#f76b15', shape: 'triangle' },
    ],
    ...family.project,
    tags: [...stateTags, ...(family.project?.tags ?? [])],
    screens: [
      screen(name, elements, { width, height }),
      ...(family.project?.screens ?? []),
    ] as ProjectDocument['screens'],
  }
  const { page, engine } = await openLivePage(new URL('page.tsx', import.meta.url), project, {
    viewport: { width, height },
  })
  const { tags } = engine.parts
  // Qualities are set on the running engine according to the start of the name. Bad.number keeps
  // its value and becomes 'bad', a NoValue tag loses its value, and names with other prefixes,
  // such as Live, stay as they are.
  for (const { name } of stateTags) {
    const { v } = tags.get(name)!
    const ts = Date.now()
    if (name.startsWith('Bad')) tags.set(name, { v, q: 'bad', ts })
    if (name.startsWith('Uncertain')) tags.set(name, { v, q: 'uncertain', ts })
    if (name.startsWith('NoValue')) tags.set(name, { v: null, q: 'uncertain', ts })
  }

  for (const theme of ['dark', 'light'] as const) {
    // showFamily is put on the window by the page's own script, so a call before that would throw.
    await page.waitForFunction(() => 'showFamily' in window)
    await page.evaluate(([name, theme]) => window.showFamily(name, theme), [name, theme] as const)
    await expect.poll(() => page.locator('.hmi-el').count()).toBeGreaterThanOrEqual(elements.length)
    // Comparing the texts instead of a count makes a failure tell which widgets are missing.
    expect(await page.locator('.hmi-missing').allInnerTexts()).toEqual([])
    // Skips only the pictures of this round; the second theme is still drawn and checked.
    if (!process.env.SCREENSHOTS) continue
    mkdirSync(PICTURES, { recursive: true })
    await page.evaluate(() => document.fonts.ready)
    // Alarms come a moment after the drawing, and curves need some values.
    for (let step = 0; step < 20; step++) {
      // Swings between 53.5 and 71.5 for twenty steps of 60 ms, about 1.2 seconds, which gives the
      // curves a visible shape.
      tags.set('Live.number', { v: 62.5 + 9 * Math.sin(step / 2), q: 'good', ts: Date.now() })
      await page.waitForTimeout(60)
    }
    await page.screenshot({ path: `${PICTURES}/${name}-${theme}.png`, animations: 'disabled' })
  }
})
