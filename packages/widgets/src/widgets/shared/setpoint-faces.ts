import type { Tag } from '@zelmora/project-schema'
import type { KeypadLimits } from '../../widget-context.ts'
import { setpointLimits, setpointUnits } from './numbers.ts'

/** What a setpoint on a screen tells of its tag. */
interface SetpointFace extends KeypadLimits {
  units: string
}

export function setpointFaceOf(
  props: Readonly<Record<string, unknown>>,
  tag: Pick<Tag, 'min' | 'max' | 'units'> | undefined,
): SetpointFace {
  return { ...setpointLimits(props, tag), units: setpointUnits(props.units, tag?.units) }
}

/** Of all setpoints that this window shows, by the name that each drawn one has, in the order of their appearance. */
const faces = new Map<string, SetpointFace & { tagName: string }>()

export function publishSetpointFace(view: string, tagName: string, face: SetpointFace): void {
  faces.set(view, { ...face, tagName })
}

export function clearSetpointFace(view: string): void {
  faces.delete(view)
}

/** For a keypad that no setpoint has opened: what the first one for the tag allows, else what the tag does. */
export function keypadBounds(tag: Pick<Tag, 'name' | 'min' | 'max' | 'units'>): SetpointFace {
  return [...faces.values()].find(({ tagName }) => tagName === tag.name) ?? setpointFaceOf({}, tag)
}
