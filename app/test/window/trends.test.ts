/*
 * Runs the trends page in a browser against a live engine and reads back what a user would see:
 * the legend under the mouse, the canvas, the status text and the exported CSV. Each test opens
 * its own station, writes history with `recordPast` before the page asks for it, then switches to
 * the trends. The recorded values follow from their time, so the expected value at a place in the
 * plot can be computed instead of stored. Most reads depend on the mouse, because the legend tells
 * the time and value at the pointer, so a move has to come before a read.
 */
import { memoryTag, recordPast, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { openLivePage } from '@zelmora/widgets/test-support'
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'

const PAGES = new URL('../pages/system-pages.tsx', import.meta.url)
const MINUTE = 60_000

/**
 * The historian is enabled here because these tests read the tag's past and not just its present
 * value.
 */
const recorded = (name: string, units = '') => memoryTag(name, { units, historian: { enabled: true } })

const stationWith = (...tags: NonNullable<ProjectDocument['tags']>): ProjectDocument => ({
  id: 'station',
  name: 'Station',
  tags,
  screens: [screen('main')] as ProjectDocument['screens'],
})

const showTrends = (page: Page) =>
  page.evaluate(() => {
    // Changing the hash does not load the page again, so what a test has patched into `window` or
    // the canvas before this call stays in force.
    location.hash = 'trends'
  })

/** Selects a part of the plot, told in shares of its width. */
async function zoom(page: Page, from: number, to: number): Promise<void> {
  // The mouse works in coordinates of the page, so the shares are added to the corner of the plot.
  // The fixed 50 pixels downwards need a plot that is higher than that.
  const { x, y, width } = (await page.locator('.u-over').boundingBox())!
  await page.mouse.move(x + width * from, y + 50)
  await page.mouse.down()
  // The steps send moves between the two ends, as a real drag does, and not a single jump.
  await page.mouse.move(x + width * to, y + 50, { steps: 4 })
  await page.mouse.up()
}

/** The pump runs for the first ten minutes of every quarter of an hour. */
const isRunning = (time: number) => Number(time % (15 * MINUTE) < 10 * MINUTE)

// Zooming in has to bring back the real samples, since the decimated curve of a week cannot tell
// when the pump switched.
test('an hour of a long trend shows the course that was, and the file holds all of the week', async () => {
  const { page, engine } = await openLivePage(PAGES, stationWith(recorded('Pump')))
  const now = Date.now()
  const start = now - 7 * 24 * 60 * MINUTE
  recordPast(engine, (record) => {
    // Starting on a whole minute puts the switches exactly on samples: minutes 0 to 9 of a quarter
    // record 1, minutes 10 to 14 record 0.
    const first = start - (start % MINUTE)
    for (let time = first; time < now - MINUTE; time += MINUTE) record('Pump', isRunning(time), time)
  })
  await showTrends(page)
  await page.getByRole('radio', { name: '7 d' }).click()
  // This text shows that the week is drawn from reduced data, which is the state to zoom out of.
  await page.getByText('min/max decimated').waitFor()
  // Three hundredths of seven days are about five hours, or some 300 samples at one a minute.
  await zoom(page, 0.8, 0.83)
  await page.getByText(/samples from the historian\. Drag/).waitFor()
  const { x, y, width } = (await page.locator('.u-over').boundingBox())!
  const course: string[] = []
  const expected: string[] = []
  // Gives 33 places from 0.02 to 0.98, which keeps the mouse off the very edges of the plot.
  for (let share = 0.02; share < 1; share += 0.03) {
    await page.mouse.move(x + width * share, y + 50)
    const time = await page.locator('.legend .time').innerText()
    // The legend tells only the time of day. That is enough, because the pattern repeats every 15
    // minutes and so does not depend on the date. At 10:07:00, 607 minutes leave 7 after division
    // by 15, which is below 10, so 1 is expected.
    const [hours, minutes, seconds] = time.split(':').map(Number)
    course.push(`${time} ${await page.locator('.legend strong').innerText()}`)
    expected.push(`${time} ${isRunning(((hours! * 60 + minutes!) * 60 + seconds!) * 1000)}`)
  }
  // The time is part of both texts, so a mismatch shows where in the plot it happened.
  expect(course).toEqual(expected)

  await page.getByRole('button', { name: 'Export CSV' }).click()
  await expect.poll(() => page.evaluate(() => window.played.saved.length)).toBe(1)
  const content = await page.evaluate(() => (window.played.saved[0] as { content: string }).content)
  // The first line holds the headings. The time is in the second column and the value in the
  // third. A blank line at the end would turn the sum below into NaN.
  const samples = content
    .split('\n')
    .slice(1)
    .map((line) => line.split(','))
    .map(([, time, value]) => ({ time: Date.parse(time!), value: Number(value) }))
  // Adds up the running time: a value counts until the next sample, and the last sample counts for
  // nothing because no later one ends it.
  const running = samples.reduce(
    (sum, { time, value }, index) => sum + value * ((samples[index + 1]?.time ?? time) - time),
    0,
  )
  // Two thirds of the 168 hours of a week are 112. With 0 digits, the result may be off by less
  // than half an hour, which leaves room for the cut edges of the week.
  expect(running / (60 * MINUTE)).toBeCloseTo(112, 0)
})

test('a file that could not take all samples says so', async () => {
  const { page, engine } = await openLivePage(PAGES, stationWith(recorded('Pump'), recorded('Level')))
  const now = Date.now()
  recordPast(engine, (record) => {
    record('Pump', 1, now - 5 * MINUTE)
    // A sample every 2 ms for half a minute makes 15,000 of them, while the pump has a single one.
    // The message must therefore name Level.
    for (let time = now - MINUTE; time < now - MINUTE / 2; time += 2) record('Level', time % 100, time)
  })
  await showTrends(page)
  await page.getByRole('button', { name: 'Export CSV' }).click()
  await page.getByText('There are too many of Level.').waitFor()
})

test('on a small panel, the axis of a trend has numbers enough for a scale', async () => {
  const { page, engine } = await openLivePage(
    PAGES,
    stationWith(recorded('Pressure', 'Pa')),
    // The height is what the banner, the menu and the names of more pens leave of a panel.
    { viewport: { width: 800, height: 290 } },
  )
  const now = Date.now()
  recordPast(engine, (record) => {
    // Writes 79 samples: 15 in the older half and -11 in the newer. The scale has to span both,
    // and a step of 10 puts -10, 0 and 10 within it.
    for (let second = 800; second > 10; second -= 10) {
      record('Pressure', second > 400 ? 15 : -11, now - second * 1000)
    }
  })
  // The numbers of the axis are pixels in a canvas and not elements, so the drawing calls are
  // recorded. This has to happen before the trend is shown, or its first drawing would be missed.
  await page.evaluate(() => {
    const written: string[] = []
    const { clearRect, fillText } = CanvasRenderingContext2D.prototype
    Object.assign(CanvasRenderingContext2D.prototype, {
      clearRect(...area: Parameters<typeof clearRect>) {
        // A clearing starts a new drawing, so texts of earlier ones are dropped. The array is
        // emptied in place because `window.written` refers to the same one.
        written.length = 0
        clearRect.apply(this, area)
      },
      fillText(...text: Parameters<typeof fillText>) {
        written.push(text[0])
        fillText.apply(this, text)
      },
    })
    Object.assign(window, { written })
  })
  await showTrends(page)
  // Waits for a count that is not zero, since an axis without samples would have other numbers.
  await page.getByText(/^[1-9]\d* samples/).waitFor()
  await expect.poll(() => page.evaluate('written')).toEqual(expect.arrayContaining(['-10', '0', '10']))
})

test('a trend has a gap where the device was gone, and is live only while it shows the present', async () => {
  const level = memoryTag('Level', { source: { type: 'memory', initial: 50 }, historian: { enabled: true } })
  const { page, engine, disconnect } = await openLivePage(PAGES, stationWith(level))
  const now = Date.now()
  recordPast(engine, (record) => {
    // There are more samples than points that are drawn.
    for (let second = 3600; second > 10; second--) {
      // The null values lie between 40 and 20 minutes ago, which is the middle third of the hour.
      // Outside of it the value alternates between 50 and 51.
      record('Level', second > 1200 && second < 2400 ? null : 50 + (second % 2), now - second * 1000)
    }
  })
  await showTrends(page)
  await page.getByRole('radio', { name: '1 h' }).click()
  await page.getByText('min/max decimated').waitFor()
  const plot = (await page.locator('.u-over').boundingBox())!
  const valueAt = async (share: number) => {
    await page.mouse.move(plot.x + plot.width * share, plot.y + 50)
    return page.locator('.legend strong').innerText()
  }
  await expect.poll(() => valueAt(0.2)).toMatch(/^5[01]$/)
  // The gap reaches from about 0.333 to 0.667 of the width, so these shares are near both of its
  // ends and in its middle.
  for (const share of [0.36, 0.5, 0.64]) expect(await valueAt(share)).toBe('—')
  // Looks for the curve's colour in a strip 12 pixels wide over the height of the plot. The canvas
  // counts device pixels, hence the factor for the offset.
  const inked = (share: number) =>
    page.locator('.plot canvas').evaluate((canvas: HTMLCanvasElement, share) => {
      const over = canvas.parentElement!.querySelector<HTMLElement>('.u-over')!
      const x = (over.offsetLeft + over.offsetWidth * share) * devicePixelRatio
      const { data } = canvas.getContext('2d')!.getImageData(x, 0, 12, over.offsetHeight)
      // The grid and the texts are grey, unlike the curve.
      return data.some((_, at) => at % 4 === 0 && data[at + 3]! > 200 && data[at + 2]! - data[at]! > 60)
    }, share)
  // The legend could show a gap that the curve bridges with a line, so the pixels are checked as
  // well.
  expect([await inked(0.2), await inked(0.5), await inked(0.8)]).toEqual([true, false, true])

  const live = page.locator('.live')
  expect(await live.innerText()).toBe('Live')
  await zoom(page, 0.1, 0.2)
  await expect.poll(() => live.innerText()).toBe('Paused')
  // Taken after the page has paused, as the upper limit for the times that later queries may ask
  // for.
  const zoomedAt = Date.now()
  // The spy still passes calls on to the engine, and it records those from here on, after the
  // zoom.
  const requests = vi.spyOn(engine, 'handle')
  const questions = () =>
    requests.mock.calls.flatMap(([, { method, params }]) =>
      method === 'hist.query' ? [(params as { to: number }).to] : [],
    )
  const times = () => page.locator('.legend .time').innerText()
  // The same place is read before and after the wait. If the plot moved on with the clock, the
  // time at that place would be 3.5 seconds later.
  await valueAt(0.5)
  const held = await times()
  await page.waitForTimeout(3500)
  await valueAt(0.5)
  expect(await times()).toBe(held)
  // A pen that is chosen now is drawn for the same time as the others.
  const pen = page.getByRole('checkbox')
  // Taking the pen away and back makes the page fetch its samples anew. The zoomed part is 54 to
  // 48 minutes old, so it lies before the gap and shows 50 or 51.
  await pen.uncheck()
  await pen.check()
  await expect.poll(() => valueAt(0.5)).toMatch(/^5[01]$/)
  expect(Math.max(...questions())).toBeLessThan(zoomedAt)
  await live.click()
  await expect.poll(() => live.innerText()).toBe('Live')
  // Back in the live hour, the middle is half an hour ago and thus in the gap again.
  await expect.poll(() => valueAt(0.5)).toBe('—')
  await disconnect()
  await expect.poll(() => live.innerText()).toBe('No connection')
})
