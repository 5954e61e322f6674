/*
 * Moves loose appearance properties into structured form: boxes get a `style`, texts a `text`, and
 * screens `fills`. `migrate13to14` converts screens and components through `migrateHost`, whose
 * `mapEls` call applies `migrateElement` at every depth. It then fills in the settings, tag ids
 * and minimum runtime, reading the display from the converted screens. Values already in the new
 * form are kept, and most unusable ones are replaced by a default or left out.
 */
import { clamp, recordOf, roundHalfUp, stableHash } from '@zelmora/basics'
import { hostsOf, listOf } from './early-schemas.ts'
import { mapEls } from './rewrite-elements.ts'
import { isNonePaint, solidPaint } from './solid-paints.ts'
import {
  isFiniteNumber,
  type JsonRecord,
  mapRecords,
  numberOf,
  recordsOf,
  textOf,
  withChanges,
} from './untyped-document.ts'
import { compareVersions, RUNTIME_1_4 } from './versions.ts'

/** The paint of a rectangle whose properties set none. */
const RECT_DEFAULTS = { fill: 'var(--hmi-surface)', stroke: 'transparent', radius: 16 }
const GROUP_DEFAULTS = { fill: 'transparent', stroke: 'transparent', radius: 0 }
const ALIGNMENTS: unknown[] = ['left', 'center', 'right', 'justify']

/**
 * To 1.4: elements get structured paints and typography, screens paint layers, popups a chrome setting, the project
 * its target display, and every tag an identity that survives renames.
 */
export function migrate13to14(project: JsonRecord): JsonRecord {
  const screens = mapRecords(hostsOf(project, 'screens'), migrateScreen)
  const settings = recordOf(project.settings)
  const projectId = textOf(project.id) ?? ''
  // `??` keeps a stored `legacyFrame` of false, while `||` on the tag's `uid` also replaces an
  // empty string.
  return withChanges(project, {
    screens,
    components: mapRecords(hostsOf(project, 'components'), migrateHost),
    settings: withChanges(settings, {
      legacyFrame: settings.legacyFrame ?? true,
      display: settings.display ?? displayOf(recordsOf(screens), settings.startScreen),
    }),
    tags: mapRecords(listOf(project, 'tags'), (tag) =>
      withChanges(tag, { uid: tag.uid || tagUid(projectId, textOf(tag.name) ?? '') }),
    ),
    minRuntime: minRuntimeOf(project.minRuntime),
  })
}

/** The identity of a tag. It follows from the names alone, so that every station derives the same one at every load. */
export function tagUid(projectId: string, name: string): string {
  // The zero character keeps the two parts apart: without it, project `ab` with tag `c` would hash
  // like project `a` with tag `bc`.
  return `t-${stableHash(`${projectId}\0${name}`)}`
}

function minRuntimeOf(stored: unknown): string {
  // The stored version survives only if it is higher, so the minimum is never lowered.
  return typeof stored === 'string' && compareVersions(stored, RUNTIME_1_4) > 0 ? stored : RUNTIME_1_4
}

function displayOf(screens: JsonRecord[], startScreen: unknown): JsonRecord {
  // The start screen wins, and otherwise the first one that is a normal screen or has no kind.
  // Without the check for undefined, a project with no start screen would match a screen with no
  // id.
  const screen =
    screens.find(({ id }) => id !== undefined && id === startScreen) ??
    screens.find(({ kind }) => kind === undefined || kind === 'screen')
  const { width, height, scaleMode } = screen ?? {}
  // Each value falls back by itself; with no screen at all the display is 1600 by 900 and `fit`.
  return { width: width ?? 1600, height: height ?? 900, scaleMode: scaleMode ?? 'fit', anchor: 'c' }
}

function migrateHost(host: JsonRecord): JsonRecord {
  return withChanges(host, { elements: mapEls(host.elements ?? [], migrateElement) })
}

function migrateScreen(stored: JsonRecord): JsonRecord {
  let screen = migrateHost(stored)
  const { background, fills, kind } = screen
  // A screen that already has `fills` keeps both them and its `background`.
  if (typeof background === 'string' && background !== '' && !fills) {
    screen = withChanges(screen, { background: undefined, fills: [solidPaint(background)] })
  }
  if (kind !== 'popup') return screen
  const popup = recordOf(screen.popup)
  return withChanges(screen, { popup: withChanges(popup, { chrome: popup.chrome ?? 'system' }) })
}

function migrateElement(element: JsonRecord): JsonRecord {
  const props = recordOf(element.props)
  // A text that already has `text` goes on to the code below, where its type has no paint
  // defaults, so its loose properties stay.
  if (element.type === 'core.text' && !element.text) {
    return withChanges(element, {
      props: withChanges(props, {
        size: undefined,
        weight: undefined,
        align: undefined,
        letterSpacing: undefined,
        color: undefined,
        tone: undefined,
      }),
      text: textStyleOf(props),
    })
  }
  const defaults = paintDefaults(element.type, props)
  // An existing `style` wins as a whole: the old paint properties stay in `props` and are not
  // merged into it.
  if (!defaults || element.style) return withChanges(element, { props })
  return withChanges(element, {
    props: withChanges(props, { fill: undefined, stroke: undefined, radius: undefined }),
    style: boxStyleOf(props, defaults),
  })
}

/**
 * A rectangle always gets a style, but a group only when it holds one of the three properties,
 * whatever the value. A group with just a radius of 8 gets empty `fills` and that radius.
 */
function paintDefaults(type: unknown, props: JsonRecord) {
  if (type === 'core.rect') return RECT_DEFAULTS
  const paints = ['fill', 'stroke', 'radius'].some((key) => Object.hasOwn(props, key))
  return type === 'core.group' && paints ? GROUP_DEFAULTS : undefined
}

function boxStyleOf(props: JsonRecord, defaults: typeof RECT_DEFAULTS): JsonRecord {
  // Values that the schema would refuse count as absent: the rest of the project must still load.
  const fill = typeof props.fill === 'string' ? props.fill : defaults.fill
  // An empty string is still a string, so it does not bring back the default; `isNonePaint` then
  // leaves the layer out.
  const stroke = typeof props.stroke === 'string' ? props.stroke : defaults.stroke
  // A stored 0 is kept by `??`, so a rectangle can have square corners instead of the default 16.
  // A radius that cannot be read counts as 0, and 0 is not written.
  const radius = numberOf(props.radius ?? defaults.radius) ?? 0
  return {
    fills: isNonePaint(fill) ? [] : [solidPaint(fill)],
    ...(!isNonePaint(stroke) && {
      strokes: [solidPaint(stroke)],
      strokeWidth: 1,
      strokePosition: 'inside',
    }),
    ...(radius > 0 && { radius }),
  }
}

/** The typography that a text's loose properties asked for, within what the schema takes; `undefined` for none. */
function textStyleOf(props: JsonRecord): JsonRecord | undefined {
  const { size, weight, align, letterSpacing, color, tone } = props
  const style: JsonRecord = {}
  // The fallback comes before the limits, and `||` applies it to 0 as well: a size of 0 gives 14,
  // while 2 gives 4.
  if (size !== undefined) style.fontSize = clamp(numberOf(size) || 14, 4, 512)
  // Rounding first and limiting second keeps the result a whole number from 100 to 900.
  if (weight !== undefined) style.fontWeight = clamp(roundHalfUp(numberOf(weight) || 500), 100, 900)
  if (ALIGNMENTS.includes(align)) style.align = align
  if (isFiniteNumber(letterSpacing)) style.letterSpacing = { unit: 'px', value: letterSpacing }
  // An explicit colour wins over the tone, and `muted` is the only tone that leads to a fill.
  if (typeof color === 'string' && color !== '') style.fill = solidPaint(color)
  else if (tone === 'muted') style.fill = solidPaint('var(--hmi-text-dim)')
  // Returning undefined keeps an empty `text` off elements that asked for no typography.
  return Object.keys(style).length > 0 ? style : undefined
}
