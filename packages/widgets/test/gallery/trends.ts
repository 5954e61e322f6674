/*
 * Builds the gallery rows for the trend widget, with one or many pens, one or two axes, its own
 * fill and a small box. Its tags are named as in samples.ts, so it declares no project part.
 */
import type { GalleryFamily, GalleryRow } from './samples.ts'

/**
 * Props are merged over a title and a span of one minute; fields come last and can replace the
 * size, as { w: 240, h: 140 } does.
 */
const trend = (caption: string, props: object, fields: object = {}): GalleryRow[number] => ({
  caption,
  element: {
    type: 'core.trend',
    w: 520,
    h: 260,
    props: { title: 'Last minute', minutes: 1, ...props },
    ...fields,
  },
})

export const trends: GalleryFamily = {
  rows: [
    [
      trend('Two axes', { tags: ['Live.number', 'Live.on'], y2: ['Live.on'], min: 0, max: 100 }),
      trend('Automatic axis', { tags: ['Live.number'], colors: [{ color: 'var(--hmi-text)' }] }),
    ],
    [
      trend('Many pens, bad and missing values', {
        tags: ['Live.number', 'Bad.number', 'NoValue.number', 'Uncertain.number', 'Alarm.number', 'Nowhere'],
      }),
      trend('Own fill, no pens', {}, { style: { fills: [{ type: 'solid', color: '#3f5a76' }] } }),
      trend('Small', { tags: ['Live.number'] }, { w: 240, h: 140 }),
    ],
  ],
}
