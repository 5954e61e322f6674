/*
 * Opens live pages in a browser and measures whether widgets still fit their text when the
 * project's typography changes. The panel project is the base of all three tests, which override
 * its styles, start screen, or screens and tags. Each test first waits for text or pens that show
 * that the page has drawn, then reads sizes from the DOM, because a measurement taken earlier
 * would pass or fail on a half-drawn page.
 */
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/**
 * The id is the type without 'core.' plus the y position: 'core.text' at 10 becomes 'text10'. Two
 * elements of one type on a screen therefore need different y values. Each gets the duty binding,
 * whatever its type.
 */
const at = (y: number, type: string, w: number, h: number, props: object = {}) =>
  element(type.slice(5) + y, type, { x: 20, y, w, h, props, bindings: { duty: { tag: 'Total' } } })

/**
 * The 'main' screen puts labels into narrow boxes, among them Greek, Arabic, Polish, Russian and
 * German words; 'crowded' holds a trend with six pens and a chart with six bars. The scale of 1.5
 * here applies to the second test, since the other two bring their own styles.
 */
const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  strings: [{ id: 'plant', values: { en: 'Northfield waterworks' } }],
  styles: { typography: { scale: 1.5 } } as ProjectDocument['styles'],
  tags: [
    memoryTag('Total', { units: 'kWh', max: 2e12, source: { type: 'memory', initial: 1_234_567_890_123 } }),
  ],
  screens: [
    screen(
      'main',
      [
        at(10, 'core.text', 270, 24, { text: 'Northfield: pumps and energy', size: 16, weight: 600 }),
        at(50, 'core.text', 200, 40, { text: 'Find the cause before you reset', size: 14, wrap: true }),
        at(100, 'core.navMenu', 400, 40),
        at(150, 'core.clock', 92, 40),
        at(200, 'core.button', 108, 68, { label: 'Start P-101' }),
        at(280, 'core.toggle', 150, 64, { label: 'Run command' }),
        at(345, 'core.toggle', 150, 40, { label: 'Low switch' }),
        at(390, 'core.heatExchanger', 140, 105, { label: 'HX-1' }),
        at(500, 'core.trend', 290, 200, {
          title: 'Last 10 minutes',
          tags: ['Pump1.Speed', 'Pump1.Current'],
        }),
        element('low', 'core.trend', { x: 450, y: 500, w: 290, h: 120, props: { tags: ['Total'] } }),
        at(710, 'core.userBadge', 148, 40),
        ...['Έναρξη', 'تشغيل', 'Zażółć', 'Машина', 'Öffnen'].map((label, index) =>
          element(`small${index}`, 'core.button', {
            x: 450 + 80 * index,
            y: 10,
            w: 62,
            h: 48,
            props: { label },
          }),
        ),
        element('lamp', 'core.multistate', {
          ...{ x: 450, y: 240, w: 150, h: 40 },
          props: { label: 'Automatic mode is off' },
        }),
        element('hug', 'core.text', {
          x: 450,
          y: 100,
          h: 30,
          sizing: { h: 'hug' },
          props: { text: 'string:plant' },
          text: { case: 'upper' },
        }),
        ...[{}, { case: 'upper' }].map((text, index) =>
          element(`alarm${index}`, 'core.text', {
            x: 450,
            y: 150 + 40 * index,
            w: 230,
            h: 30,
            props: { text: 'Pump P-101 without water' },
            text,
          }),
        ),
      ],
      { width: 800, height: 760 },
    ),
    screen(
      'crowded',
      [
        at(10, 'core.trend', 290, 200, {
          title: 'Last 10 minutes',
          tags: [
            'WetWell.Level',
            'Flow.Inlet',
            'Flow.Discharge',
            'Energy.Power',
            'Pump1.Speed',
            'Pump2.Speed',
          ],
        }),
        at(250, 'core.barChart', 340, 180, {
          tags: [1, 2, 3, 4, 5, 6].map((tank) => `Storage${tank}.Level`),
        }),
      ],
      { width: 800, height: 720 },
    ),
  ] as ProjectDocument['screens'],
}

test.each<[string, { scale?: number; fontFamily?: string }]>([
  ['larger texts', { scale: 1.5 }],
  ['a wider font', { fontFamily: 'monospace' }],
])('with %s no word is cut, broken or out of its box', async (_, typography) => {
  // Replaces styles as a whole, so the run with the wider font does not keep the panel's scale of
  // 1.5.
  const styled = { ...panel, styles: { typography } } as ProjectDocument
  const { page } = await openLivePage(new URL('pages/shell.tsx', import.meta.url), styled, {
    viewport: { width: 800, height: 800 },
  })
  // The formatted value of Total shows that live data has arrived. More than one element may show
  // it, and waitFor accepts a single match only, hence first().
  await page.getByText('1,234,567,890,123.0').first().waitFor()
  // Text measured in a fallback font would have other widths, so the fonts requested so far have
  // to be loaded.
  await page.evaluate(() => document.fonts.ready)
  // Checks that the typography has reached a widget at all; without that, the measurements below
  // would prove nothing about the font.
  const button = page.locator('.hmi-button').first()
  expect(await button.evaluate((button) => getComputedStyle(button).fontFamily)).toContain(
    typography.fontFamily ?? 'Inter',
  )
  // Returns one entry per faulty word, such as 'button200: Start', so that a failure names the
  // element and the word. It measures afresh on every call, which lets it be polled.
  const faults = () =>
    page.evaluate(() => {
      const faults: string[] = []
      for (const element of document.querySelectorAll('[data-el]')) {
        const box = element.getBoundingClientRect()
        const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
        while (texts.nextNode()) {
          const node = texts.currentNode as Text
          const parent = node.parentElement!
          // Hidden text still has a node in the tree but cannot be seen, so it is left out.
          if (!parent.checkVisibility({ visibilityProperty: true })) continue
          // Overflow counts as a cut only where the parent hides it; text that spills visibly is
          // caught by the comparison with the element's box instead.
          const isCut =
            parent.scrollWidth > parent.clientWidth && getComputedStyle(parent).overflow === 'hidden'
          // Words are measured one by one, because text may wrap between words but not inside one.
          for (const { 0: word, index } of node.data.matchAll(/\S+/g)) {
            const range = document.createRange()
            range.setStart(node, index)
            range.setEnd(node, index + word.length)
            const { left, top, right, bottom } = range.getBoundingClientRect()
            // One pixel of tolerance on each side: with a box ending at 170, a word may reach 171.
            const isOut =
              left < box.left - 1 || top < box.top - 1 || right > box.right + 1 || bottom > box.bottom + 1
            // A word split over two lines has a rectangle on each, so more than one means that it
            // was broken.
            const isBroken = range.getClientRects().length > 1
            if (isCut || isOut || isBroken) faults.push(`${element.getAttribute('data-el')}: ${word}`)
          }
        }
      }
      return faults
    })
  // The fonts for other languages are loaded later.
  await expect.poll(faults).toEqual([])
  // The 'low' trend is only 120 px high; its title, axis and larger text must still leave more
  // than 20 px for the curves.
  const curves = page.locator('[data-el="low"] .u-over')
  expect(await curves.evaluate((box) => box.clientHeight)).toBeGreaterThan(20)
})

test('a trend with many pens names them all above its plot, and bars are told apart', async () => {
  const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), {
    ...panel,
    settings: { startScreen: 'crowded' },
  })
  // Counts from zero, so this waits for the sixth and last pen of the 'crowded' screen.
  await page.locator('.pen').nth(5).waitFor()
  // A pen counts only if it lies wholly between the top and bottom of the header and is wider than
  // 30 px, so one that wraps out of the header or shrinks to almost nothing is missing from the
  // six.
  const above = await page.locator('.hmi-trend > header').evaluate((header) => {
    const { top, bottom } = header.getBoundingClientRect()
    const pens = [...header.querySelectorAll('.pen')].map((pen) => pen.getBoundingClientRect())
    return pens.filter((pen) => pen.top >= top && pen.bottom <= bottom && pen.width > 30)
  })
  expect(above).toHaveLength(6)
  // The marker must stay below 0.8 of its pen's height: 8 px in a pen of 16 gives 0.5 and passes.
  const dots = await page
    .locator('.pen')
    .evaluateAll((pens) => pens.map((pen) => pen.querySelector('i')!.clientHeight / pen.clientHeight))
  expect(Math.max(...dots)).toBeLessThan(0.8)

  // Matches only texts that are a single digit, which is all that tells Storage1.Level to
  // Storage6.Level apart. The six zeros below check both that each bar has its digit and that none
  // is cut.
  const numbers = page.locator('.hmi-bar-chart .bar').getByText(/^\d$/)
  const cut = await numbers.evaluateAll((texts) => texts.map((text) => text.scrollWidth - text.clientWidth))
  expect(cut).toEqual([0, 0, 0, 0, 0, 0])
})

test('larger texts make no reading smaller, and smaller ones make its label smaller too', async () => {
  const value = (id: string, y: number, w: number, h: number, props: object) =>
    element(id, 'core.value', { y, w, h, props, bindings: { value: { tag: 'Total' } } })
  const screens = [
    screen(
      'main',
      [
        value('lined', 0, 140, 60, { label: 'Suction', compact: true, sparkline: true }),
        value('bare', 80, 130, 40, { label: '', compact: true }),
        value('boxed', 140, 160, 70, { label: 'Suction', sparkline: true }),
      ],
      { width: 400, height: 300 },
    ),
  ] as ProjectDocument['screens']
  // Replaces the panel's thirteen-digit Total with a short reading, so that '2.5' can be looked
  // for in all three widgets.
  const tags = [memoryTag('Total', { source: { type: 'memory', initial: 2.5 } })]
  // Opens a fresh page for each scale and returns the font sizes in pixels, in document order, so
  // that two results can be compared index by index.
  const sizesAt = async (scale: number) => {
    const styles = { typography: { scale } } as ProjectDocument['styles']
    const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), {
      ...panel,
      screens,
      tags,
      styles,
    })
    const readings = page.locator('.reading', { hasText: '2.5' })
    // Without this wait, a reading that is not drawn yet would be absent from the list and shift
    // the comparison.
    await expect.poll(() => readings.count()).toBe(3)
    const [read, named] = await Promise.all(
      [readings, page.getByText('Suction')].map((shown) =>
        shown.evaluateAll((texts) => texts.map((text) => Number.parseFloat(getComputedStyle(text).fontSize))),
      ),
    )
    return { read: read!, named: named! }
  }
  const usual = await sizesAt(1)
  const larger = await sizesAt(1.5)
  // Keeps the readings that shrank by more than 1 px: from 20 px, 19 is accepted and 18.5 is not.
  expect(larger.read.filter((size, index) => size < usual.read[index]! - 1)).toEqual([])
  // Labels have to follow the scale exactly, without tolerance: 10 px at scale 1 becomes 7 px at
  // 0.7.
  expect((await sizesAt(0.7)).named).toEqual(usual.named.map((size) => 0.7 * size))
})
