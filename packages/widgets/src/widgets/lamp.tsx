/*
 * Turns a bound value and a fault input into one lamp, drawn as a dot with text, as a symbol, or
 * as a button that writes. On each render the rows of the states property are parsed afresh, the
 * live or preview value is chosen, and lampLook matches the two to get label, colour and path. The
 * button works from the same parsed rows, but a press looks for the state after the present one.
 * The order of the rows decides which duplicate wins and how the button cycles.
 */
import { isRecord } from '@zelmora/basics'
import type { TagValue } from '@zelmora/plugin-api'
import type { Tag } from '@zelmora/project-schema'
import { LampIcon } from 'lucide-react'
import type { CSSProperties, KeyboardEvent } from 'react'
import { fs } from '../paint/text-style.ts'
import { valueOn } from '../values/value-format.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { mayWrite } from '../writes/write-refusals.ts'
import { ButtonText } from './basics.tsx'
import { COND, DESIGN_PREVIEW, type WidgetDef } from './shared/definition.ts'
import { ControlBox, QualityBox } from './shared/frames.tsx'
import { choiceValue, isChosen } from './shared/numbers.ts'
import { designPreview } from './shared/preview.ts'
import { fitWords } from './shared/text-fit.ts'
import { L } from './shared/texts.ts'
import './lamp.css'

/**
 * Property and bind keys are plain strings that the functions below read by name, such as
 * el.props.states or ctx.b.fault, so a key renamed here must be renamed there too.
 */
export const multistate: WidgetDef = {
  type: 'core.multistate',
  name: 'Lamp',
  category: 'Indicators',
  icon: LampIcon,
  size: [180, 48],
  scaleWithBox: true,
  description:
    'One lamp. The matching state sets the label and colour. Design shows the preview value, or the first state when none is set. A miss shows the fallback label. Enter cycles in button mode.',
  props: [
    { key: 'label', label: 'Fallback label', kind: 'text' },
    DESIGN_PREVIEW,
    {
      key: 'mode',
      label: 'Mode',
      kind: 'select',
      default: 'indicator',
      options: [
        { value: 'indicator', label: 'Indicator' },
        { value: 'button', label: 'Button' },
        { value: 'symbol', label: 'Symbol' },
      ],
    },
    {
      key: 'body',
      label: 'Lamp body',
      kind: 'select',
      default: 'round',
      options: [
        { value: 'round', label: 'Round' },
        { value: 'square', label: 'Square' },
      ],
    },
    {
      key: 'states',
      label: 'States',
      kind: 'rows',
      default: [
        { value: '0', label: 'Closed', color: '#8a8f98', svg: 'M4,12 H28' },
        { value: '1', label: 'Moving', color: '#e2a336', svg: 'M4,12 H16' },
        { value: '2', label: 'Open', color: '#3d9a6a', svg: 'M4,8 H28 V16 H4 Z' },
      ],
      columns: [
        { key: 'value', label: 'Value' },
        { key: 'label', label: 'Label' },
        { key: 'color', label: 'Colour', kind: 'color' },
        { key: 'svg', label: 'Symbol path' },
      ],
      help: 'One row per state. A row valued fault is the fault colour. Symbol mode uses the path (a 32×24 box).',
    },
  ],
  binds: [
    { key: 'value', label: 'State', types: ['bool', 'number', 'string'], writes: true },
    { key: 'fault', label: 'Fault', types: ['bool'] },
    ...COND,
  ],
  valueNames: ({ el }) => parseStates(el.props.states),
  render: Lamp,
}

interface LampState {
  value: string
  label: string
  /** Empty where the state has no colour of its own. */
  color: string
  svg: string
}

/** The value of the row that is shown while the fault input is on. */
const FAULT_STATE = 'fault'
const FAULT_COLOR = 'var(--alarm-2)'
const MISSING = '—'

/**
 * Accepts any stored input: a non-array gives an empty list, and entries that are not records are
 * skipped. A number becomes text, so a row with the value 0 is kept as '0', and takes '0' as its
 * label when it has none.
 */
export function parseStates(states: unknown): LampState[] {
  if (!Array.isArray(states)) return []
  return states.filter(isRecord).flatMap((row) => {
    // Trimming also keeps a trailing blank from hiding the closing z that SymbolState looks for at
    // the end of a path.
    const text = (key: string) => String(row[key] ?? '').trim()
    const value = text('value')
    if (value === '') return []
    return [{ value, label: text('label') || value, color: text('color'), svg: text('svg') }]
  })
}

interface Look {
  label: string
  color: string | undefined
  svg: string
}

/** How a lamp shows a value. `fallback` is the label for a value without a state. */
export function lampLook(
  states: readonly LampState[],
  value: TagValue | undefined,
  isFault: boolean,
  fallback: unknown,
): Look {
  const faultState = isFault ? states.find((state) => state.value === FAULT_STATE) : undefined
  // With the fault on but no fault row, the label and symbol still come from the state that
  // matches the value; just the colour changes.
  const state = faultState ?? states.find((state) => isChosen(state.value, value))
  // An empty colour text counts as no colour, hence || and not ??.
  const color = isFault ? faultState?.color || FAULT_COLOR : state?.color
  return {
    label: state?.label ?? (typeof fallback === 'string' ? fallback : MISSING),
    color: color || undefined,
    svg: state?.svg ?? '',
  }
}

/**
 * The value that a press writes: that of the state after the present one. `undefined` when no state can be written into
 * the tag.
 */
export function nextStateValue(
  states: readonly LampState[],
  current: TagValue | undefined,
  tag: Pick<Tag, 'dataType'> | undefined,
): TagValue | undefined {
  // The fault row is left out of the cycle, unless the list has nothing else.
  const operable = states.filter(({ value }) => value !== FAULT_STATE)
  // Rows that cannot be written are removed before the search, so the index counts within the
  // writable states alone.
  const cycle = (operable.length > 0 ? operable : states)
    .map(({ value }) => ({ isCurrent: isChosen(value, current), written: choiceValue(value, tag) }))
    .filter(({ written }) => written !== undefined)
  // With states 0, 1 and 2 and a present value of 1, at is 1 and 2 is written; from 2, (2 + 1) % 3
  // gives 0 and the cycle starts over. An unknown value gives -1 and so the first state. An empty
  // cycle gives NaN as the index, which finds nothing and returns undefined.
  const at = cycle.findIndex(({ isCurrent }) => isCurrent)
  return cycle[(at + 1) % cycle.length]?.written
}

function Lamp(ctx: WidgetCtx) {
  const { props } = ctx.el
  const { mode } = props
  const states = parseStates(props.states)
  const { value, isFault } = shownState(ctx, states)
  const { label: labelText, ...look } = lampLook(states, value, isFault, props.label)
  const label = L(ctx, labelText)
  if (mode === 'button') return <LampButton ctx={ctx} states={states} label={label} color={look.color} />
  const { w } = ctx.el
  const h = Math.max(ctx.el.h, fs(ctx, 17))
  const fontSize = fitWords(label, fs(ctx, 14), { w: w - fs(ctx, 22), h })
  // Counts 1.2 font sizes for a line: a height of 48 at size 14 gives 48 / 16.8, so 2 lines. A box
  // too low for one line still gets 1.
  const lines = Math.max(1, Math.floor(h / (1.2 * fontSize)))
  return (
    <QualityBox ctx={ctx} className="hmi-lamp" role="img" aria-label={label} style={colorStyle(look.color)}>
      {mode === 'symbol' ? (
        <SymbolState path={look.svg} />
      ) : (
        <>
          <span className={props.body === 'square' ? 'dot square' : 'dot'} />
          <span className="hmi-main-text" style={{ fontSize, WebkitLineClamp: lines }}>
            {label}
          </span>
        </>
      )}
    </QualityBox>
  )
}

/**
 * Outside live mode valueSet decides, not the value itself, so a preview of 0 or false is not
 * replaced by the first state. With no states and no preview the value is undefined and the lamp
 * shows its fallback.
 */
function shownState(ctx: WidgetCtx, states: readonly LampState[]) {
  if (ctx.mode === 'live') return { value: ctx.b.value?.v, isFault: valueOn(ctx.b.fault) }
  const { value, valueSet, fault } = designPreview(ctx, 'value')
  return { value: valueSet ? value : states[0]?.value, isFault: fault }
}

function colorStyle(color: string | undefined): CSSProperties | undefined {
  return color ? ({ '--lamp': color } as CSSProperties) : undefined
}

interface LampButtonProps {
  ctx: WidgetCtx
  states: readonly LampState[]
  label: string
  color: string | undefined
}

function LampButton({ ctx, states, label, color }: LampButtonProps) {
  const tag = ctx.bTag.value
  const press = () => {
    const next = nextStateValue(states, ctx.b.value?.v, ctx.tag(tag))
    // Compared with undefined because false, 0 and an empty text would fail a plain truth test.
    if (tag && next !== undefined) void ctx.write(tag, next)
  }
  return (
    <ControlBox>
      <QualityBox ctx={ctx}>
        <button
          type="button"
          className="hmi-button hmi-lamp-button"
          style={colorStyle(color)}
          disabled={!mayWrite(ctx, tag)}
          onClick={press}
          onKeyDown={ignoreRepeats}
        >
          <ButtonText ctx={ctx} text={label} />
        </button>
      </QualityBox>
    </ControlBox>
  )
}

/** Ignores repeats: a browser presses a button again and again while Enter is held down. */
function ignoreRepeats(event: KeyboardEvent): void {
  // Cancelling the repeated keydown stops the click that the browser would make of it; Space
  // clicks on release and needs no such check.
  if (event.repeat && event.key === 'Enter') event.preventDefault()
}

/** Draws the symbol of a state. A closed path is filled, an open one is a line. */
function SymbolState({ path }: { path: string }) {
  if (path === '') return null
  return (
    <svg className={/z$/i.test(path) ? 'symbol body' : 'symbol'} viewBox="0 0 32 24" aria-hidden>
      <path d={path} />
    </svg>
  )
}
