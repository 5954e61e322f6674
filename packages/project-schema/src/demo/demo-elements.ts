import type * as z from 'zod'
import type { Action } from '../records/actions.ts'
import type { Element } from '../records/elements.ts'
import type { Paint } from '../records/paint-and-text-style.ts'
import type { LayoutVariant } from '../records/screens.ts'
import type { Binding } from '../records/tags.ts'

/** x, y, width and height. */
export type Place = readonly [x: number, y: number, w: number, h: number]

type Extras = Partial<Omit<Element, 'events'>> & { click?: Action[] }

export function element(type: string, id: string, [x, y, w, h]: Place, extras: Extras = {}): Element {
  const { name = id, props = {}, bindings = {}, click = [], ...rest } = extras
  return {
    id,
    type: `core.${type}`,
    name,
    x,
    y,
    w,
    h,
    rotation: 0,
    locked: false,
    hidden: false,
    props,
    bindings,
    animations: [],
    events: { click },
    ...rest,
  }
}

export function text(id: string, place: Place, content: string, props: Element['props'] = {}): Element {
  return element('text', id, place, { props: { text: content, ...props } })
}

export function screenTitle(place: Place, title: string): Element {
  return text('title', place, title, { size: 24, weight: '600', color: 'token:title' })
}

export function screenSubtitle(place: Place, subtitle: string): Element {
  return text('subtitle', place, subtitle, { size: 14, tone: 'muted' })
}

const SURFACE: Paint = { type: 'solid', color: 'var(--hmi-surface)', opacity: 1, visible: true }

export function card(id: string, place: Place, title: string, subtitle?: string): Element {
  const props = subtitle === undefined ? { title } : { title, subtitle }
  return element('frame', id, place, { props, style: { fills: [SURFACE], radius: 6, clip: true } })
}

/** A straight pipe through the middle of its box; its flow runs to the right, or down unless it runs "up". */
export function pipe(id: string, place: Place, flow: Binding, direction?: 'up'): Element {
  const [, , w, h] = place
  const thickness = Math.min(w, h)
  const half = thickness / 2
  const start = { x: half, y: half }
  const end = w >= h ? { x: w - half, y: half } : { x: half, y: h - half }
  const points = direction === 'up' ? [end, start] : [start, end]
  return element('pipeRun', id, place, { props: { points, thickness }, bindings: { flow } })
}

interface LampTexts {
  off: string
  on: string
  tone?: 'alarm'
}

function lamp(id: string, place: Place, tag: string, { off, on, tone }: LampTexts): Element {
  const states = [
    { value: '0', label: off, color: 'var(--hmi-text-dim)' },
    { value: '1', label: on, color: tone === 'alarm' ? 'var(--alarm-2)' : 'var(--hmi-equip-on)' },
  ]
  return element('multistate', id, place, {
    // Has no label for other values: it would look like a state of a pump whose state is not known.
    props: { mode: 'indicator', body: 'round', states },
    bindings: { value: { tag } },
  })
}

/** An element that shows one tag, or changes it. */
export function tagElement(
  type: 'value' | 'level' | 'setpoint' | 'slider' | 'toggle',
  id: string,
  place: Place,
  tag: string,
  props: Element['props'],
  conditions: Element['bindings'] = {},
): Element {
  return element(type, id, place, { props, bindings: { value: { tag }, ...conditions } })
}

/** An amount on a scale: mid grey, so that running machines are the brightest. */
export function amount(
  id: string,
  place: Place,
  tag: string,
  props: Element['props'],
  conditions: Element['bindings'] = {},
): Element {
  return tagElement('level', id, place, tag, { normalColor: 'var(--hmi-equip)', ...props }, conditions)
}

/** Shows a value without a box, since boxes are for elements that can be operated. */
export function reading(id: string, place: Place, tag: string, label: string, sparkline = false): Element {
  return tagElement('value', id, place, tag, { label, sparkline, compact: true })
}

/** Colours for pens. The default amber and green would look like states. */
export const PEN_COLORS = [{ color: '#6f93f5' }, { color: '#4fb1d1' }, { color: '#8f939b' }]

/** Whether the level control is off. While it is on, it would at once undo what an operator does to a pump. */
export const IN_MANUAL: Binding = { expr: "!tag('Control.Auto')" }
export const WITH_SECOND_PUMP: Binding = { expr: '${PUMP_COUNT} > 1' }
export const WITH_DOSING: Binding = { expr: '${DOSING_INSTALLED}' }

/** Whether the pump of the surrounding component or popup runs or has tripped, and its run command. */
export function pumpControls(running: Place, fault: Place, run: Place): Element[] {
  return [
    lamp('running', running, 'Pump{pump}.Running', { off: 'Stopped', on: 'Running' }),
    lamp('fault', fault, 'Pump{pump}.Fault', {
      off: 'No fault',
      on: 'Tripped',
      tone: 'alarm',
    }),
    tagElement(
      'toggle',
      'run',
      run,
      'Pump{pump}.Run',
      { label: 'Run command', onText: 'Run', offText: 'Stop' },
      { enabled: IN_MANUAL },
    ),
  ]
}

/** The layout for small operator panels, which show only the elements that have a place there. */
export function smallPanel(
  elements: readonly Element[],
  places: Record<string, Place>,
): z.input<typeof LayoutVariant> {
  const frames = elements.map((element) => {
    const [x, y, w, h] = places[element.id] ?? [element.x, element.y, element.w, element.h]
    return [element.id, { x, y, w, h, hidden: !places[element.id] }]
  })
  return {
    id: 'small-panel',
    name: 'Small operator panel',
    width: 800,
    height: 480,
    scaleMode: 'fit',
    // Below this width the small texts of the large layout can't be read from where an operator stands.
    match: { maxW: 1100, priority: 1 },
    frames: Object.fromEntries(frames),
  }
}
