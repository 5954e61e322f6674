import { isRecord, recordOf, roundDecimals } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import {
  boxSize,
  changedFields,
  isFiniteNumber,
  type JsonRecord,
  type Size,
  textOf,
  withChanges,
} from './untyped-document.ts'

/** A pipe through points of the element's own box. */
interface Run {
  thickness: number
  points: { x: number; y: number }[]
}

interface TakenIds {
  freshId(wanted: string): string
}

interface OlderPipe {
  size: Size
  /** The properties that gave the pipe its shape, besides its box. */
  shapedBy: string[]
  runs(size: Size, props: JsonRecord): [Run] | [main: Run, branch: Run]
}

const OLDER_PIPES: ReadonlyMap<unknown, OlderPipe> = new Map<unknown, OlderPipe>([
  ['core.pipe', { size: { w: 200, h: 16 }, shapedBy: ['orientation'], runs: straightPipe }],
  ['core.pipeElbow', { size: { w: 64, h: 64 }, shapedBy: ['corner', 'thickness'], runs: elbow }],
  ['core.pipeTee', { size: { w: 80, h: 64 }, shapedBy: ['orientation', 'thickness'], runs: tee }],
])

/** Members that only the main pipe of a tee keeps: its branch is a plain pipe. */
const MAIN_RUN_ONLY = {
  children: undefined,
  overrides: undefined,
  component: undefined,
  params: undefined,
  variant: undefined,
}

/** To 1.14: straight pipes, elbows and tees are runs through points; the branch of a tee is an element of its own. */
export function migrate23to24(project: JsonRecord): JsonRecord {
  return rewriteElements(project, { element: convertPipe, override: pipeOverride })
}

function convertPipe(element: JsonRecord, takenIds: TakenIds): JsonRecord | [JsonRecord, JsonRecord] {
  const pipe = OLDER_PIPES.get(element.type)
  if (!pipe) return element
  const props = recordOf(element.props)
  const [main, branch] = runsOf(pipe, element, props)
  const asRun = (run: Run) => withChanges(element, { type: 'core.pipeRun', props: withRun(props, pipe, run) })
  if (!branch) return asRun(main)
  const { name } = element
  return [
    asRun(main),
    withChanges(asRun(branch), {
      ...MAIN_RUN_ONLY,
      id: freshBranchId(element.id, takenIds),
      name: typeof name === 'string' && name !== '' ? `${name} branch` : name,
      events: pointerEvents(element.events),
    }),
  ]
}

/**
 * The events that the branch takes over: presses on it do the same as before. An event for a changed value would happen
 * twice.
 */
function pointerEvents(events: unknown): unknown {
  if (!isRecord(events)) return events
  const { click, press, release } = events
  return withChanges({}, { click, press, release })
}

/**
 * Converts a change to a master's child. Its shape follows from the master's box and from the properties that it does
 * not change. The branch of a tee shows, hides and follows together with the tee.
 */
function pipeOverride(
  override: JsonRecord,
  masterChild: JsonRecord,
  takenIds: TakenIds,
): JsonRecord | [JsonRecord, [string, JsonRecord]] {
  const pipe = OLDER_PIPES.get(masterChild.type)
  if (!pipe) return override
  const props = recordOf(override.props)
  const [main, branch] = runsOf(pipe, masterChild, changedFields(pipe.shapedBy, masterChild.props, props))
  const isReshaped = pipe.shapedBy.some((key) => Object.hasOwn(props, key))
  const asRun = (run: Run) =>
    isReshaped ? withChanges(override, { props: withRun(props, pipe, run) }) : override
  return branch ? [asRun(main), [freshBranchId(masterChild.id, takenIds), asRun(branch)]] : asRun(main)
}

function runsOf(pipe: OlderPipe, element: JsonRecord, props: JsonRecord) {
  const { w, h } = boxSize(element, pipe.size)
  return pipe.runs({ w: Math.max(1, w), h: Math.max(1, h) }, props)
}

function withRun(props: JsonRecord, pipe: OlderPipe, run: Run): JsonRecord {
  return withChanges(props, { ...Object.fromEntries(pipe.shapedBy.map((key) => [key, undefined])), ...run })
}

/** An id holds at most 128 characters. */
const BRANCH_STEM_MAX = 118

function freshBranchId(teeId: unknown, takenIds: TakenIds): string {
  return takenIds.freshId(`${(textOf(teeId) || 'tee').slice(0, BRANCH_STEM_MAX)}-branch`)
}

/** A pipe along the longer side of its box. The stored orientation counts only for a square box. */
function straightPipe({ w, h }: Size, { orientation }: JsonRecord): [Run] {
  const thickness = Math.min(w, h)
  const inset = thickness / 2
  const isVertical = h > w || (h === w && orientation === 'v')
  return [
    isVertical
      ? toRun(thickness, [w / 2, inset], [w / 2, h - inset])
      : toRun(thickness, [inset, h / 2], [w - inset, h / 2]),
  ]
}

function elbow(size: Size, { corner, thickness: stored }: JsonRecord): [Run] {
  const thickness = jointThickness(size, stored)
  const { left, right, top, bottom } = runEnds(size, thickness)
  switch (corner) {
    case 'tl':
      return [toRun(thickness, [right, top], [left, top], [left, bottom])]
    case 'tr':
      return [toRun(thickness, [left, top], [right, top], [right, bottom])]
    case 'bl':
      return [toRun(thickness, [right, bottom], [left, bottom], [left, top])]
    default:
      return [toRun(thickness, [left, bottom], [right, bottom], [right, top])]
  }
}

/** The orientation names the side by which the branch leaves. */
function tee(size: Size, { orientation, thickness: stored }: JsonRecord): [main: Run, branch: Run] {
  const thickness = jointThickness(size, stored)
  const { left, right, top, bottom } = runEnds(size, thickness)
  const [x, y] = [size.w / 2, size.h / 2]
  const isUpright = orientation === 'left' || orientation === 'right'
  const main = isUpright ? toRun(thickness, [x, top], [x, bottom]) : toRun(thickness, [left, y], [right, y])
  switch (orientation) {
    case 'up':
      return [main, toRun(thickness, [x, y], [x, top])]
    case 'left':
      return [main, toRun(thickness, [x, y], [left, y])]
    case 'right':
      return [main, toRun(thickness, [x, y], [right, y])]
    default:
      return [main, toRun(thickness, [x, y], [x, bottom])]
  }
}

/** The thickness of a joint: 16 unless another is stored, at most half the shorter side, but never below 6. */
function jointThickness({ w, h }: Size, stored: unknown): number {
  const wanted = isFiniteNumber(stored) ? stored : 16
  return roundDecimals(Math.max(6, Math.min(wanted, Math.min(w, h) / 2)), 2)
}

/** Runs end half their thickness from the edge of the box. */
function runEnds({ w, h }: Size, thickness: number) {
  const inset = Math.min(thickness / 2, w / 2, h / 2)
  return { left: inset, right: w - inset, top: inset, bottom: h - inset }
}

function toRun(thickness: number, ...points: [x: number, y: number][]): Run {
  return {
    thickness: roundDecimals(thickness, 2),
    points: points.map(([x, y]) => ({ x: roundDecimals(x, 2), y: roundDecimals(y, 2) })),
  }
}
