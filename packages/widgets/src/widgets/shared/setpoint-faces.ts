import type { Tag } from '@zelmora/project-schema'
import type { KeypadLimits } from '../../widget-context.ts'
import { setpointLimits, setpointUnits } from './numbers.ts'

/** The units and limits that a setpoint on a screen shows for its tag. */
interface SetpointFace extends KeypadLimits {
  units: string
}

export function setpointFaceOf(
  props: Readonly<Record<string, unknown>>,
  tag: Pick<Tag, 'dataType' | 'scaling' | 'min' | 'max' | 'units'> | undefined,
): SetpointFace {
  return { ...setpointLimits(props, tag), units: setpointUnits(props.units, tag?.units) }
}

/** The setpoints that this window shows, each by a name of its own, in the order in which they appeared. */
const faces = new Map<string, SetpointFace & { tagName: string }>()

export function publishSetpointFace(view: string, tagName: string, face: SetpointFace): void {
  faces.set(view, { ...face, tagName })
}

export function clearSetpointFace(view: string): void {
  faces.delete(view)
}

/**
 * The limits and units for a keypad that no setpoint has opened: those of the first setpoint for the tag, or else the
 * tag's own.
 */
export function keypadBounds(tag: Tag): SetpointFace {
  return [...faces.values()].find(({ tagName }) => tagName === tag.name) ?? setpointFaceOf({}, tag)
}
