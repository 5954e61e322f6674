/*
 * Supplies the gallery's machines, pipes and PID faceplates. A table describes each machine by its
 * sizes and its main binding, and rowsOf turns an entry into a row of states, from stopped to
 * faulty to very small. Pipes, single special cases and a row of 400 px symbols are written out
 * after that.
 */
import { type GalleryFamily, type GalleryRow, inStates, type Kind, type SampleElement } from './samples.ts'

interface Machine {
  /** The size of a new element. */
  size: [w: number, h: number]
  /** The size of the smallest symbol. */
  small: [w: number, h: number]
  /** The binding that tells whether the machine works. */
  input: string
  /**
   * Selects the tag that drives the input: 'on' leads to Live.on and 'number' to Live.number.
   */
  kind: Kind
  /** The tags of the other bindings. */
  tags?: Record<string, string>
}

const machine = { input: 'running', kind: 'on' } as const
/**
 * The shared `machine` part covers everything that has a `running` input. The valve and the heat
 * exchanger spell out their own, and the latter takes a number instead of a boolean.
 */
const MACHINES: Readonly<Record<string, Machine>> = {
  pump: { size: [110, 110], small: [52, 44], ...machine },
  motor: { size: [100, 100], small: [52, 44], ...machine },
  vfd: { size: [120, 140], small: [50, 48], ...machine, tags: { speed: 'Live.number' } },
  fan: { size: [100, 100], small: [52, 44], ...machine },
  blower: { size: [120, 100], small: [60, 40], ...machine },
  conveyor: { size: [220, 64], small: [76, 40], ...machine },
  valve: { size: [72, 72], small: [52, 44], input: 'open', kind: 'on' },
  heatExchanger: { size: [140, 120], small: [72, 48], input: 'duty', kind: 'number' },
}

const BARE = { showLabel: false, showStatus: false, showValue: false }

/**
 * A type without its own label falls back to 'M-101'. The vfd is the one type with two bindings in
 * its inStates samples, so its map is written out; for a valve the map becomes { open: 'on' }.
 */
function rowsOf(type: string, { size, small, input, kind, tags }: Machine): GalleryRow[] {
  const label = { pump: 'P-101', valve: 'XV-01', vfd: 'VFD-1' }[type] ?? 'M-101'
  const widget: SampleElement = { type: `core.${type}`, w: size[0], h: size[1], props: { label } }
  const binds = type === 'vfd' ? { running: 'on', speed: 'number' } : { [input]: kind }
  const off = kind === 'on' ? 'Live.off' : 'none'
  // The input and the fault are spread after the fixed tags. A stopped pump gets running
  // 'Live.off', a stopped heat exchanger gets duty 'none', and a vfd keeps its speed on
  // Live.number even when stopped.
  const sample = (caption: string, widget: SampleElement, on: boolean, fault = 'Live.off') => ({
    caption,
    element: { ...widget, tags: { ...tags, [input]: on ? `Live.${kind}` : off, fault } },
  })
  const [w, h] = small
  // The later spread replaces `props` for the vfd, which keeps its value visible even at this
  // size. Its contentScale of 100 by 96 is twice its small size of 50 by 48.
  const tiny = {
    ...widget,
    w,
    h,
    props: BARE,
    ...(type === 'vfd' && { props: { ...BARE, showValue: true }, contentScale: { w: 100, h: 96 } }),
  }
  return [
    [
      sample('Stopped', widget, false),
      sample('Fault', widget, false, 'Live.on'),
      sample('Fault, running', widget, true, 'Live.on'),
      ...inStates(widget, binds as Record<string, Kind>),
      sample('Small', tiny, false),
      sample('', tiny, true),
      sample('', tiny, true, 'Live.on'),
    ],
  ]
}

/**
 * The path has two bends and is not in element pixels: x runs up to 200, while the pipe element is
 * 160 wide.
 */
const POINTS = [
  { x: 0, y: 0 },
  { x: 100, y: 0 },
  { x: 100, y: 60 },
  { x: 200, y: 60 },
]
const pipe = (caption: string, flow: string, props: object = {}): GalleryRow[number] => ({
  caption,
  element: {
    type: 'core.pipeRun',
    w: 160,
    h: 72,
    props: { points: POINTS, thickness: 14, ...props },
    tags: { flow },
  },
})

const LOOP = { pv: 'number', sp: 'number', out: 'number', auto: 'on' } as const
const loop: SampleElement = {
  type: 'core.pidFaceplate',
  w: 200,
  h: 160,
  props: { label: 'PIC-101', pvUnits: 'bar', pvMax: 100 },
}

export const equipment: GalleryFamily = {
  rows: [
    ...Object.entries(MACHINES).flatMap(([type, machine]) => rowsOf(type, machine)),
    inStates(loop, LOOP),
    [
      pipe('Still', 'Live.off'),
      pipe('Flow', 'Live.on'),
      pipe('Thin', 'Live.on', { thickness: 6 }),
      {
        caption: 'Half open',
        element: {
          type: 'core.valve',
          w: 72,
          h: 72,
          props: { label: 'XV-01' },
          tags: { position: 'Live.number' },
        },
      },
      ...['left', 'up', 'down'].map((orientation) => ({
        caption: `Shaft ${orientation}`,
        element: { type: 'core.motor', w: 100, h: 100, props: { orientation }, tags: { running: 'Live.on' } },
      })),
      {
        caption: 'Narrow',
        element: { ...loop, w: 110, tags: { pv: 'Live.number', sp: 'Live.number' } },
      },
    ],
    ['pump', 'fan', 'vfd', 'valve'].map((type) => {
      // contentScale is a square of the longer side, so a vfd of 120 by 140 gets 140 by 140. One
      // map of tags serves the whole row, because the valve is driven by `open` and the others by
      // `running`.
      const [w, h] = MACHINES[type]!.size
      return {
        caption: '400 px',
        element: {
          type: `core.${type}`,
          w: 400,
          h: 400,
          props: { label: 'P-101' },
          contentScale: { w: Math.max(w, h), h: Math.max(w, h) },
          tags: { running: 'Live.on', open: 'Live.on', speed: 'Live.number' },
        },
      }
    }),
  ],
}
