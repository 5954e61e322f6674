/*
 * Turns two older lamp types into one multistate widget by building state rows from their separate
 * text and colour properties. Whole elements are converted directly. A change to a master's child
 * is first merged with the child's old properties, because its rows replace the master's rows as a
 * whole. The override path therefore needs the master's child as it was before conversion.
 */
import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { changedFields, type JsonRecord, withChanges } from './untyped-document.ts'

const LAMP_OFF = 'var(--hmi-text-dim)'
const LAMP_ON = 'var(--hmi-equip-on)'
const LAMP_FAULT = 'var(--alarm-2)'

/**
 * These key sets serve twice: spread into withChanges, they clear the old properties, and their
 * key names say which properties to look for and merge.
 */
const NO_INDICATOR_KEYS = { onText: undefined, offText: undefined, onTone: undefined }
const NO_DIG_KEYS = {
  shape: undefined,
  onColor: undefined,
  offColor: undefined,
  faultColor: undefined,
  showLabel: undefined,
}

/** To 1.15: indicators and digital I/O lamps are `core.multistate`, their texts and colours rows of states. */
export function migrate24to25(project: JsonRecord): JsonRecord {
  return rewriteElements(project, { element: convertLamp, override: lampOverride })
}

function convertLamp(element: JsonRecord): JsonRecord {
  if (element.type === 'core.indicator') return indicatorToMulti(element)
  return element.type === 'core.digIO' ? digToMulti(element) : element
}

function indicatorToMulti(element: JsonRecord): JsonRecord {
  const props = recordOf(element.props)
  // The lamp's values are spread after the cleared keys and over the stored properties, so a
  // stored `mode` or `states` does not survive.
  const lamp = { mode: 'indicator', body: 'round', states: indicatorRows(props) }
  return withChanges(element, {
    type: 'core.multistate',
    props: withChanges(props, { ...NO_INDICATOR_KEYS, ...lamp }),
  })
}

function digToMulti(element: JsonRecord): JsonRecord {
  const props = recordOf(element.props)
  const lamp = { mode: 'indicator', body: lampBody(props.shape), states: digRows(props) }
  return withChanges(element, {
    type: 'core.multistate',
    props: withChanges(props, { ...NO_DIG_KEYS, ...lamp, ...hiddenLabel(props) }),
  })
}

/** Converts a change to a master's child. It gets whole rows: what it leaves out comes from the master. */
function lampOverride(override: JsonRecord, masterChild: JsonRecord): JsonRecord {
  const { props } = override
  if (!isRecord(props)) return override
  // Takes the child's old properties with the change on top: offText 'Stopped' on the child and
  // onText 'Running' in the change give rows with both texts.
  const merged = (keys: JsonRecord) => changedFields(Object.keys(keys), masterChild.props, props)
  // A change that touches none of the indicator's own properties writes no states, and so leaves
  // those of the master in force.
  if (masterChild.type === 'core.indicator' && holdsAny(props, NO_INDICATOR_KEYS)) {
    return withChanges(override, {
      props: withChanges(props, { ...NO_INDICATOR_KEYS, states: indicatorRows(merged(NO_INDICATOR_KEYS)) }),
    })
  }
  if (masterChild.type === 'core.digIO') {
    // Only the names matter here, as the values are undefined. A change to the shape or label
    // alone must not write rows.
    const { onColor, offColor, faultColor } = NO_DIG_KEYS
    // In the label part, hiddenLabel comes last so that an empty label beats the merged one. The
    // merged label must be written even if only showLabel changed: a child that hid 'P1' is itself
    // converted to an empty label, so the text has to come from its old properties.
    return withChanges(override, {
      props: withChanges(props, {
        ...NO_DIG_KEYS,
        ...(holdsAny(props, { onColor, offColor, faultColor }) && { states: digRows(merged(NO_DIG_KEYS)) }),
        ...(Object.hasOwn(props, 'shape') && { body: lampBody(props.shape) }),
        ...(holdsAny(props, { showLabel: undefined, label: undefined }) && {
          ...changedFields(['label'], masterChild.props, props),
          ...hiddenLabel(merged(NO_DIG_KEYS)),
        }),
      }),
    })
  }
  return override
}

function holdsAny(props: JsonRecord, keys: JsonRecord): boolean {
  return Object.keys(keys).some((key) => Object.hasOwn(props, key))
}

function lampBody(shape: unknown): string {
  return shape === 'square' ? 'square' : 'round'
}

function hiddenLabel({ showLabel }: JsonRecord) {
  // Where the label is not hidden this gives false, which adds nothing when spread, so a stored
  // label stays as it is.
  return showLabel === false && { label: '' }
}

function indicatorRows({ onText, offText, onTone }: JsonRecord) {
  // Any tone other than 'alarm' or 'ok', or none at all, gives the normal on colour.
  const onColor = onTone === 'alarm' ? LAMP_FAULT : onTone === 'ok' ? 'var(--ok)' : LAMP_ON
  return [
    { value: '0', label: typeof offText === 'string' ? offText : 'OFF', color: LAMP_OFF },
    { value: '1', label: typeof onText === 'string' ? onText : 'ON', color: onColor },
  ]
}

function digRows({ onColor, offColor, faultColor }: JsonRecord) {
  return [
    { value: '1', label: 'On', color: colorOr(onColor, LAMP_ON) },
    { value: '0', label: 'Off', color: colorOr(offColor, 'var(--hmi-track)') },
    { value: 'fault', label: 'Fault', color: colorOr(faultColor, LAMP_FAULT) },
  ]
}

function colorOr(stored: unknown, fallback: string): string {
  // Anything but a string, and a string of blanks, which trims to an empty one, yields the
  // fallback; ' #30a46c ' is stored without its blanks.
  return (typeof stored === 'string' && stored.trim()) || fallback
}
