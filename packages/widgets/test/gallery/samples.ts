import { element, memoryTag } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'

/** The samples of a family of widgets in the gallery. */
export interface GalleryFamily {
  /** The rows of samples, one below the other. */
  rows: GalleryRow[]
  /** The parts of the project that the samples need, beside the tags for the states. */
  project?: Partial<ProjectDocument>
}

/** Samples side by side, each with a caption. */
export type GalleryRow = { caption: string; element: SampleElement }[]

export interface SampleElement {
  type: string
  w: number
  h: number
  /** Names of tags; "none" is no tag at all. */
  tags?: Readonly<Record<string, string>>
  [field: string]: unknown
}

/** A tag of each kind for every state that a widget can be in: "Live.number", "Bad.on" and so on. */
const KINDS = {
  number: { units: '%', min: 0, max: 100, source: { type: 'memory', initial: 62.5 } },
  on: { dataType: 'bool', source: { type: 'memory', initial: true } },
  off: { dataType: 'bool', source: { type: 'memory', initial: false } },
  text: { dataType: 'string', source: { type: 'memory', initial: 'P-101' } },
} as const
export type Kind = keyof typeof KINDS

export const STATES = ['Live', 'No value', 'Bad', 'Uncertain', 'Alarm', 'Disabled'] as const
type State = (typeof STATES)[number]

const stateTag = (state: State, kind: Kind) => `${state.replace(' v', 'V')}.${kind}`

const ALARM = { id: 'alarm', classId: 'high', message: 'Wet well level high' }

export const stateTags = STATES.flatMap((state) =>
  (Object.keys(KINDS) as Kind[]).map((kind) =>
    memoryTag(stateTag(state, kind), {
      ...KINDS[kind],
      ...(state === 'Alarm' && {
        alarms:
          kind === 'number'
            ? [{ ...ALARM, type: 'HI', limit: 50 }]
            : kind === 'on'
              ? [{ ...ALARM, type: 'digital' }]
              : [],
      }),
    }),
  ),
)

/** The same widget in every state. `binds` names the kind of tag of each input. */
export function inStates(widget: SampleElement, binds: Readonly<Record<string, Kind>>): GalleryRow {
  return STATES.map((state) => ({
    caption: state,
    element: {
      ...widget,
      tags: {
        ...Object.fromEntries(Object.entries(binds).map(([key, kind]) => [key, stateTag(state, kind)])),
        ...(state === 'Disabled' && { enabled: 'Live.off' }),
      },
    },
  }))
}

const LEFT = 24
const GAP = 32
const CAPTION = 24

/** The elements of a family's screen, and its size. */
export function layOut({ rows }: GalleryFamily) {
  const elements: object[] = []
  let y = 16
  let width = 0
  rows.forEach((row, index) => {
    let x = LEFT
    row.forEach(({ caption, element: { type, w, h, tags = {}, ...fields } }, column) => {
      const id = `${index}-${column}`
      elements.push(
        element(`${id}.caption`, 'core.text', {
          x,
          y,
          w: Math.max(w, 80),
          h: 16,
          props: { text: caption, size: 11, tone: 'muted' },
        }),
        element(id, type, {
          x,
          y: y + CAPTION,
          w,
          h,
          bindings: Object.fromEntries(Object.entries(tags).map(([key, tag]) => [key, { tag }])),
          ...fields,
        }),
      )
      x += Math.max(w, 80) + GAP
    })
    width = Math.max(width, x)
    y += CAPTION + Math.max(...row.map(({ element }) => element.h)) + GAP
  })
  return { elements, width, height: y }
}
