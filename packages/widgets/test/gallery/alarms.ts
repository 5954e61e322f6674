/*
 * Supplies the gallery's alarm banners and alarm lists together with the alarm classes and the tag
 * they draw on. Each inner array is one row of captioned elements. There is a single alarm for all
 * of them, so the samples differ by their props and size.
 */
import { memoryTag } from '@zelmora/engine/test-support'
import type { GalleryFamily, GalleryRow } from './samples.ts'

const list = (caption: string, props: object, w = 520, h = 180): GalleryRow[number] => ({
  caption,
  element: { type: 'core.alarmList', w, h, props },
})
const banner = (caption: string, props: object, w = 1280, h = 44): GalleryRow[number] => ({
  caption,
  element: { type: 'core.alarmBanner', w, h, props },
})

/**
 * `as const` keeps the type as the literal 'digital', which would otherwise widen to string when
 * spread into the tag below.
 */
const alarm = { id: 'alarm', type: 'digital', message: 'Pump P-101 does not answer' } as const

/**
 * The filter 'none' names none of the four classes declared here, which gives the empty state.
 * P-101.Fault starts as true, so the alarm condition holds from the start without a device.
 */
export const alarms: GalleryFamily = {
  rows: [
    [banner('Alarms', { summaryScreenId: 'alarms' })],
    [banner('None', { filterClass: 'none', summaryScreenId: 'alarms' })],
    [banner('Narrow', { summaryScreenId: 'alarms' }, 720)],
    [
      list('Alarms', {}),
      list('Capped', { maxRows: 1, title: 'Wet well', sound: false }),
      list('None', { filterClass: 'none' }),
    ],
    [list('Large', {}, 640, 300), list('Narrow', { title: 'Alarms' }, 320, 180)],
  ],
  project: {
    alarmClasses: [
      { id: 'critical', name: 'Critical', kind: 'alarm', priority: 1, color: '#e5484d', shape: 'diamond' },
      { id: 'high', name: 'High', kind: 'alarm', priority: 2, color: '#f76b15', shape: 'triangle' },
      { id: 'medium', name: 'Medium', kind: 'alarm', priority: 3, color: '#ffc53d', shape: 'square' },
      { id: 'low', name: 'Low', kind: 'alarm', priority: 4, color: '#8e4ec6', shape: 'circle' },
    ],
    tags: [
      memoryTag('P-101.Fault', {
        dataType: 'bool',
        source: { type: 'memory', initial: true },
        alarms: [{ ...alarm, classId: 'medium', loopIn: { type: 'navigate', screenId: 'alarms' } }],
      }),
    ],
  },
}
