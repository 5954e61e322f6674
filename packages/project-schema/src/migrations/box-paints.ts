import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { isNonePaint, solidPaint } from './solid-paints.ts'
import { type JsonRecord, numberOf, withChanges } from './untyped-document.ts'

/** The boxes whose paint moves into their `style`, each with the look that it had where nothing was set. */
const BOX_DEFAULTS: ReadonlyMap<unknown, { fill: string; radius: number }> = new Map([
  ['core.rect', { fill: 'var(--hmi-surface)', radius: 16 }],
  ['core.group', { fill: 'transparent', radius: 0 }],
  ['core.frame', { fill: 'transparent', radius: 0 }],
])

/** To 1.11: `style` is the one store of a box's paint, and a group that paints anything is a frame. */
export function migrate20to21(project: JsonRecord): JsonRecord {
  return rewriteElements(project, { element: appearanceEl, override: mapOverride })
}

function appearanceEl(element: JsonRecord): JsonRecord {
  if (element.type === 'core.level') return withChanges(element, { props: foldFillColor(element.props) })
  return boxEl(element)
}

function mapOverride(override: JsonRecord, masterChild: JsonRecord): JsonRecord {
  const { type } = masterChild
  if (type === 'core.level') return withChanges(override, { props: foldFillColor(override.props) })
  const change = { type, props: override.props, style: override.style }
  const { props, style } = boxEl(change, boxEl(masterChild).style)
  return withChanges(override, { props, style })
}

/**
 * Moves the paint of a box into its style. For a change to a master's child, `masterStyle` is the paint of all that it
 * does not change.
 */
function boxEl(element: JsonRecord, masterStyle?: unknown): JsonRecord {
  const defaults = BOX_DEFAULTS.get(element.type)
  if (!defaults) return element
  const props = recordOf(element.props)
  const isPainted = ['fill', 'stroke', 'radius'].some((key) => Object.hasOwn(props, key))
  const box = isPainted
    ? withChanges(element, {
        props: withChanges(props, { fill: undefined, stroke: undefined, radius: undefined }),
        style: boxStyle(element.style, props, defaults, masterStyle),
      })
    : element
  const { fills, strokes } = recordOf(box.style)
  const isFrame = element.type === 'core.group' && (visiblePaint(fills) || visiblePaint(strokes))
  return isFrame ? withChanges(box, { type: 'core.frame' }) : box
}

/** The style with the paint that the properties give; the box's defaults fill in only where there was no style. */
function boxStyle(
  stored: unknown,
  props: JsonRecord,
  defaults: { fill: string; radius: number },
  masterStyle: unknown,
): unknown {
  const isFresh = !isRecord(stored) && !isRecord(masterStyle)
  const style: JsonRecord = { ...recordOf(stored) }
  if (givesColor(props, 'fill')) style.fills = paints(props.fill)
  else if (isFresh && !isNonePaint(defaults.fill)) style.fills = paints(defaults.fill)
  if (givesColor(props, 'stroke')) {
    style.strokes = paints(props.stroke)
    if (!Object.hasOwn(recordOf(masterStyle), 'strokeWidth')) style.strokeWidth ??= 1
  }
  if (Object.hasOwn(props, 'radius')) style.radius = Math.max(0, numberOf(props.radius) ?? 0)
  else if (isFresh && defaults.radius !== 0) style.radius = defaults.radius
  return Object.keys(style).length > 0 ? style : stored
}

function givesColor(props: JsonRecord, key: string): boolean {
  return Object.hasOwn(props, key) && (typeof props[key] === 'string' || isNonePaint(props[key]))
}

function paints(color: unknown) {
  return isNonePaint(color) ? [] : [solidPaint(String(color))]
}

function visiblePaint(paints: unknown): boolean {
  return (
    Array.isArray(paints) &&
    paints.some(
      (paint) =>
        isRecord(paint) && paint.visible !== false && (paint.type !== 'solid' || !isNonePaint(paint.color)),
    )
  )
}

/** A level widget's former fill colour becomes its normal colour, unless it has one. */
function foldFillColor(props: unknown): unknown {
  if (!isRecord(props) || !Object.hasOwn(props, 'fillColor')) return props
  const { fillColor, normalColor } = props
  const isWanted = typeof fillColor === 'string' && fillColor !== '' && (normalColor ?? '') === ''
  return withChanges(props, { fillColor: undefined, normalColor: isWanted ? fillColor : normalColor })
}
