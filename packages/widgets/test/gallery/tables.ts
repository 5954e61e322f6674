import { memoryTag } from '@zelmora/engine/test-support'
import type { GalleryFamily, GalleryRow } from './samples.ts'

const table = (caption: string, props: object, w = 560, h = 300): GalleryRow[number] => ({
  caption,
  element: { type: 'core.table', w, h, props },
})

const NUMBERS = ['Live', 'Bad', 'Uncertain', 'NoValue', 'Alarm'].map((state) => `${state}.number`)

export const tables: GalleryFamily = {
  rows: [
    [
      table('Tags', { tags: [...NUMBERS, 'Nowhere'] }),
      table('Editable', {
        tags: ['Live.number', 'Bad.number', 'Live.on', 'Live.off', 'Live.text', 'Pump.mode'],
        edit: 'writable',
        export: true,
      }),
    ],
    [
      table(
        'All columns',
        {
          tags: NUMBERS,
          columns: ['name', 'description', 'value', 'unit', 'quality', 'timestamp', 'alarm', 'low', 'high'],
          search: false,
        },
        1152,
      ),
    ],
    [
      table('Scrolling', { rowSource: 'all', paging: 'scroll' }),
      table('No query', { rowSource: 'query' }, 320),
      table('Default size', { tags: NUMBERS }, 480, 240),
    ],
  ],
  project: {
    tags: [
      memoryTag('Pump.mode', {
        dataType: 'int16',
        source: { type: 'memory', initial: 1 },
        states: [
          { value: 0, label: 'Off' },
          { value: 1, label: 'Automatic' },
        ],
      }),
    ],
  },
}
