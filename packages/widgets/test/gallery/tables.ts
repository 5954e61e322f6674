/*
 * Builds the gallery rows for the table widget, varying its columns, editing, paging, size and
 * text scale. The tables name their tags as plain strings: some are the state tags of samples.ts,
 * while Note and Pump.mode are declared in the project part here.
 */
import { memoryTag } from '@zelmora/engine/test-support'
import type { GalleryFamily, GalleryRow } from './samples.ts'

/**
 * The size comes after the props, so most samples leave it at 560 by 300 and only pass one when
 * the box itself matters.
 */
const table = (caption: string, props: object, w = 560, h = 300): GalleryRow[number] => ({
  caption,
  element: { type: 'core.table', w, h, props },
})

/**
 * Note holds a long text and a long description; the other three are short values of different
 * kinds.
 */
const TEXTS = ['Note', 'Live.text', 'Live.number', 'Live.on']
const TEXT_COLUMNS = ['name', 'description', 'value', 'timestamp']
/**
 * Gives 'Live.number', 'Bad.number' and so on. The states are written as in the tag names, so
 * 'NoValue' has no space, unlike the caption in STATES.
 */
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
    [
      table('Texts', { tags: TEXTS, search: false }, 560, 180),
      table('Texts, editable', { tags: TEXTS, search: false, edit: 'writable' }, 560, 180),
      table('Texts, scrolling', { tags: TEXTS, search: false, paging: 'scroll' }, 360, 180),
    ],
    [
      table('Texts and descriptions', { tags: TEXTS, search: false, columns: [...TEXT_COLUMNS] }, 800, 180),
      ...[
        [480, 240],
        [300, 160],
      ].map(([w, h]) => {
        // table() puts its options into props, but textScale belongs on the element beside them.
        // The element is therefore taken out and extended, and the empty caption is dropped for a
        // new one.
        const { element } = table('', { tags: NUMBERS }, w, h)
        return { caption: 'Text × 1.5', element: { ...element, textScale: 1.5 } }
      }),
    ],
  ],
  project: {
    tags: [
      memoryTag('Note', {
        dataType: 'string',
        description: 'What the shift before has to say to the next one about the plant',
        source: {
          type: 'memory',
          initial: 'Do not open before the tank has cooled down to 40 °C and is empty',
        },
      }),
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
