import { isRecord } from '@zelmora/basics'
import type {
  AnimationKind,
  ChannelDriver,
  DriverChannel,
  DriverConflictRecord,
  DriverInput,
  DriverListRow,
} from '../records/animations.ts'
import type { Element } from '../records/elements.ts'

/**
 * The four behaviour channels of an element, with the binding and the animation kind that can feed each one. Several
 * of these functions also read documents that were not checked yet: the migrations derive drivers with them.
 */
export const SPEC: readonly {
  channel: DriverChannel
  bindKey: string
  animationKind?: AnimationKind
  label: string
}[] = [
  { channel: 'visible', bindKey: 'visible', animationKind: 'visibility', label: 'Visible' },
  { channel: 'enabled', bindKey: 'enabled', label: 'Enabled' },
  { channel: 'blink', bindKey: 'blink', animationKind: 'blink', label: 'Blink' },
  { channel: 'accent', bindKey: 'color', animationKind: 'color', label: 'Accent' },
]

function byChannel(field: 'bindKey' | 'label') {
  return Object.fromEntries(SPEC.map((row) => [row.channel, row[field]])) as Record<DriverChannel, string>
}

const BIND_KEY = byChannel('bindKey')
const CHANNEL_LABEL = byChannel('label')

/** The tag or the expression that a value names. Where it names both, the tag counts. */
export function asInput(value: unknown): DriverInput | undefined {
  if (!isRecord(value)) return undefined
  const { tag, expr } = value
  if (typeof tag === 'string' && tag !== '') return { tag }
  if (typeof expr === 'string' && expr !== '') return { expr }
  return undefined
}

/** The animation of a kind that counts: of several, the last one. */
export function winningAnim<Entry>(
  element: { readonly animations?: readonly Entry[] | undefined },
  kind: AnimationKind | undefined,
): Entry | undefined {
  const { animations } = element
  if (!kind || !Array.isArray(animations)) return undefined
  for (let index = animations.length - 1; index >= 0; index--) {
    const animation = animations[index]
    if (isRecord(animation) && animation.kind === kind) return animation as Entry
  }
  return undefined
}

/** An animation's states, or its ranges when it has no states, as the rows of a list driver. */
export function rowsOf(animation: unknown): DriverListRow[] {
  const { states, ranges } = isRecord(animation) ? animation : {}
  if (Array.isArray(states) && states.length > 0) {
    return states
      .filter(hasValue)
      .map(({ match, value }) => (match === undefined ? { value } : { match, value }))
  }
  if (!Array.isArray(ranges)) return []
  return ranges.filter(hasValue).map(({ min, max, value }) => ({
    ...(typeof min === 'number' && { min }),
    ...(typeof max === 'number' && { max }),
    value,
  }))
}

function hasValue(row: unknown): row is Record<string, unknown> {
  return isRecord(row) && Object.hasOwn(row, 'value')
}

export function driverFromAnimation(animation: unknown): ChannelDriver | undefined {
  const input = isRecord(animation) ? asInput(animation.input) : undefined
  if (!input) return undefined
  const rows = rowsOf(animation)
  return rows.length > 0 ? { kind: 'list', input, rows } : driverFromBinding(input)
}

export function driverFromBinding(input: DriverInput): ChannelDriver {
  return 'tag' in input ? { kind: 'tag', tag: input.tag } : { kind: 'expression', expr: input.expr }
}

type VisibilityDecision =
  { source: 'animation'; input: DriverInput } | { source: 'binding'; input: DriverInput } | { source: 'none' }

const ALWAYS_VISIBLE: VisibilityDecision = { source: 'none' }

/** Where an element's visibility comes from. A visibility animation without a usable input hides the element. */
export function visibilityDecision(element: Pick<Element, 'animations' | 'bindings'>): VisibilityDecision {
  const animation = winningAnim(element, 'visibility')
  if (animation) return { source: 'animation', input: asInput(animation.input) ?? { expr: '0' } }
  const input = asInput(element.bindings.visible)
  return input ? { source: 'binding', input } : ALWAYS_VISIBLE
}

/** A binding that lost its channel to an animation, with the path where it stood in the document. */
export interface DriverConflict extends DriverConflictRecord {
  path: string
}

/** Every dropped binding of the screens, then of the component masters. */
export function conflictsOf(project: { screens?: unknown; components?: unknown }): DriverConflict[] {
  const conflicts: DriverConflict[] = []
  for (const key of ['screens', 'components'] as const) {
    const hosts = project[key]
    if (!Array.isArray(hosts)) continue
    for (const [index, host] of hosts.entries()) {
      if (isRecord(host)) collect(host.elements, `${key}.${index}.elements`, conflicts)
    }
  }
  return conflicts
}

/** Appends the conflicts of an element list, each element's own before those of its children. */
export function collect(elements: unknown, path: string, output: DriverConflict[]): void {
  if (!Array.isArray(elements)) return
  for (const [index, element] of elements.entries()) {
    if (!isRecord(element)) continue
    if (Array.isArray(element.driverConflicts)) {
      for (const record of element.driverConflicts.filter(isRecord)) {
        const { channel, dropped, animationId } = record as unknown as DriverConflictRecord
        output.push({ path: `${path}.${index}.bindings.${BIND_KEY[channel]}`, channel, dropped, animationId })
      }
    }
    if (element.children) collect(element.children, `${path}.${index}.children`, output)
  }
}

/** One finding for each dropped binding, so that none is lost silently. */
export function driverConflictIssues(project: { screens?: unknown; components?: unknown }) {
  return conflictsOf(project).map(({ path, channel, dropped, animationId }) => {
    const shown = 'tag' in dropped ? dropped.tag : dropped.expr
    return {
      path,
      message: `${CHANNEL_LABEL[channel]} kept animation "${animationId}" and dropped the bind "${shown}"`,
    }
  })
}
