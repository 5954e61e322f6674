/*
 * Supplies the gallery's level widget in its looks: plain bar, vessel and arc. The first rows run
 * one element of each look through its states. The others bind a live number and vary direction,
 * opening, pointer, label length and size, so a difference between neighbours comes from the
 * props.
 */
import { type GalleryFamily, type GalleryRow, inStates, type SampleElement } from './samples.ts'

/**
 * The limits rise from 10 to 90 with the normal range between 20 and 80. They are spread as a set;
 * samples that need a single limit pass hiLimit alone.
 */
const LIMITS = { llLimit: 10, loLimit: 20, hiLimit: 80, hhLimit: 90 }
/**
 * Used for the 40 px samples, where label, value and ticks would leave little room for the symbol
 * itself.
 */
const BARE = { showLabel: false, showValue: false, showTicks: false }
const GREY = { normalColor: 'var(--hmi-equip)' }
const level = (w: number, h: number, props: object): SampleElement => ({ type: 'core.level', w, h, props })
/**
 * Binds to Live.number in every case, so the sample that needs Bad.number is written out in full
 * below.
 */
const sample = (caption: string, widget: SampleElement): GalleryRow[number] => ({
  caption,
  element: { ...widget, tags: { value: 'Live.number' } },
})

/**
 * The two 400 px samples differ in contentScale: the vessel has 100, a quarter of its size, and
 * the arc 160, a ratio of 2.5. Both set it next to the result of `level`, which takes only size
 * and props.
 */
export const levels: GalleryFamily = {
  rows: [
    inStates(level(200, 44, { label: 'FT-201', ...GREY, ...LIMITS }), { value: 'number' }),
    inStates(level(88, 176, { look: 'vessel', label: 'TK-1', ...LIMITS }), { value: 'number' }),
    inStates(level(160, 150, { look: 'arc', label: 'PT-201', hiLimit: 90, ...GREY }), { value: 'number' }),
    [
      sample('Vertical bar', level(64, 180, { orientation: 'vertical', label: 'FT-201', ...LIMITS })),
      sample('Reverse', level(64, 180, { orientation: 'vertical', direction: 'reverse', label: 'FT-201' })),
      sample('Lying vessel', level(200, 110, { look: 'vessel', orientation: 'horizontal', label: 'TK-1' })),
      sample('Pointer', level(200, 64, { barStyle: 'pointer', label: 'FT-201', ...LIMITS })),
      sample('Long label', level(160, 64, { label: 'Chlorine residual of the works', showTicks: false })),
      {
        caption: 'Bad, too high',
        element: {
          ...level(88, 110, { look: 'vessel', label: 'TK-1', hiLimit: 50 }),
          tags: { value: 'Bad.number' },
        },
      },
      sample('Default size', level(240, 96, { label: 'Level' })),
    ],
    [
      ...['up', 'right', 'down', 'left'].map((opening) =>
        sample(opening, level(140, 140, { look: 'arc', opening, label: 'PT-201', ...GREY })),
      ),
      sample('Needle', level(140, 140, { look: 'arc', barStyle: 'pointer', label: 'PT-201' })),
      sample('Reverse', level(140, 140, { look: 'arc', direction: 'reverse', label: 'PT-201', ...GREY })),
    ],
    [
      sample('40 px', level(40, 40, { look: 'arc', ...BARE })),
      sample('40 px', level(40, 60, { look: 'vessel', ...BARE })),
      sample('400 px', {
        ...level(400, 400, { look: 'vessel', label: 'TK-1', ...LIMITS }),
        contentScale: { w: 100, h: 100 },
      }),
      sample('400 px', {
        ...level(400, 400, { look: 'arc', label: 'PT-201', ...GREY }),
        contentScale: { w: 160, h: 160 },
      }),
    ],
  ],
}
