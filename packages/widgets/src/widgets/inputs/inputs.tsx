/*
 * Draws the operator's inputs, for text, numbers, on/off values and choices from a list, each
 * bound to a tag. What they show comes from shownValue, which reads the live binding or the
 * preview, and writableTag decides whether they are enabled. The text and number fields hold what
 * is typed in a TypedEntry, which Enter or leaving the field commits and Escape drops. The
 * checkbox, the radio group and the combo write as soon as a choice is made, the last two through
 * choose.
 */
import { isRecord, shortFraction, shownDecimals } from '@zelmora/basics'
import type { TagValue } from '@zelmora/plugin-api'
import { parseUngroupedNumber, ungrouped } from '@zelmora/project-schema'
import { doubtText, Select, settledNumber, toast } from '@zelmora/ui'
import { ChevronDownIcon, CircleDotIcon, HashIcon, ToggleRightIcon, TypeIcon } from 'lucide-react'
import { type FocusEvent, type KeyboardEvent, type ReactNode, useId, useReducer, useState } from 'react'
import { fs } from '../../paint/text-style.ts'
import { textWidth } from '../../screen/text-measure.ts'
import { boolOn } from '../../values/value-format.ts'
import type { KeypadLimits, WidgetCtx } from '../../widget-context.ts'
import { switchedValue } from '../../writes/write-intents.ts'
import { mayWrite } from '../../writes/write-refusals.ts'
import { COND, DESIGN_PREVIEW, type Option, type PropSpec, type WidgetDef } from '../shared/definition.ts'
import { useFollowedField } from '../shared/followed-field.ts'
import { ControlBox, QualityBox } from '../shared/frames.tsx'
import { choiceValue, isAllowed, isChosen, NO_DECIMALS, setpointLimits } from '../shared/numbers.ts'
import { designPreview, designSample } from '../shared/preview.ts'
import { fitLine, READABLE_SIZE, UNREADABLE } from '../shared/text-fit.ts'
import { L } from '../shared/texts.ts'
import { type EntryTarget, isSameNumber, TypedEntry } from './typed-entry.ts'
import './inputs.css'

const labelProp = (label: string): PropSpec => ({
  key: 'label',
  label: 'Label',
  kind: 'text',
  default: label,
})
/**
 * Each default serves as value and label alike, so 'A' becomes a row with the value A and the
 * label A.
 */
const optionsProp = (help: string, ...values: string[]): PropSpec => ({
  key: 'options',
  label: 'Options',
  kind: 'rows',
  columns: [
    { key: 'value', label: 'Value' },
    { key: 'label', label: 'Label' },
  ],
  default: values.map((value) => ({ value, label: value })),
  help,
})

export const textInput: WidgetDef = {
  type: 'core.textInput',
  name: 'Text input',
  category: 'Controls',
  icon: TypeIcon,
  size: [220, 64],
  scaleWithBox: true,
  description: 'Single-line text. Enter, blur, and the on-screen keyboard write the tag.',
  props: [labelProp('Text'), { key: 'placeholder', label: 'Placeholder', kind: 'text' }, DESIGN_PREVIEW],
  binds: [{ key: 'value', label: 'Value', types: ['string'], writes: true }, ...COND],
  render: TextInput,
}

export const numericInput: WidgetDef = {
  type: 'core.numericInput',
  name: 'Numeric input',
  category: 'Controls',
  icon: HashIcon,
  size: [220, 64],
  scaleWithBox: true,
  description:
    'Number entry. Enter, blur, and the on-screen keyboard write the tag when the value is inside min/max; otherwise the field shows the tag again. The keypad button opens the numeric keypad.',
  props: [
    labelProp('Value'),
    {
      key: 'min',
      label: 'Min',
      kind: 'number',
      help: 'Uses the tighter of this and the tag minimum. Lower values are refused before the write.',
    },
    {
      key: 'max',
      label: 'Max',
      kind: 'number',
      help: 'Uses the tighter of this and the tag maximum. Higher values are refused before the write.',
    },
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'value', label: 'Value', types: ['number'], writes: true }, ...COND],
  render: NumericInput,
}

export const checkbox: WidgetDef = {
  type: 'core.checkbox',
  name: 'Checkbox',
  category: 'Controls',
  icon: ToggleRightIcon,
  size: [200, 40],
  scaleWithBox: true,
  description: 'Writes true or false.',
  props: [labelProp('Option'), DESIGN_PREVIEW],
  binds: [{ key: 'value', label: 'Value', types: ['bool'], writes: true }, ...COND],
  render: Checkbox,
}

export const radio: WidgetDef = {
  type: 'core.radio',
  name: 'Radio group',
  category: 'Controls',
  icon: CircleDotIcon,
  size: [220, 96],
  scaleWithBox: true,
  description: 'One choice from a list of value and label rows. Writes the chosen value.',
  props: [
    labelProp('Choice'),
    optionsProp('Each row is a value and a label. A label may be string:<id>.', 'A', 'B'),
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'value', label: 'Value', types: ['string'], writes: true }, ...COND],
  render: Radio,
}

export const combo: WidgetDef = {
  type: 'core.combo',
  name: 'Combo',
  category: 'Controls',
  icon: ChevronDownIcon,
  size: [220, 64],
  scaleWithBox: true,
  description:
    'Dropdown. Options from the property or from an options tag (string split on |). A numeric token writes a number.',
  props: [
    labelProp('Choice'),
    optionsProp(
      'Used when the options tag is not bound. The options tag is still a | separated string.',
      'Off',
      'On',
    ),
    DESIGN_PREVIEW,
  ],
  binds: [
    { key: 'value', label: 'Value', types: ['string'], writes: true },
    ...COND,
    { key: 'options', label: 'Options tag', types: ['string'] },
  ],
  render: Combo,
}

export const INPUT_WIDGETS: readonly WidgetDef[] = [textInput, numericInput, checkbox, radio, combo]

/**
 * A field with its label. Keys that are pressed in it have no effect outside: Escape would close the popup around it.
 */
function InputField({
  ctx,
  className,
  children,
}: {
  ctx: WidgetCtx
  className?: string
  children: ReactNode
}) {
  // Events bubble outwards, so the handlers of the fields inside have already run when the key is
  // stopped here. Enter in a text field and the arrow keys in a radio group therefore still work.
  return (
    <ControlBox>
      <QualityBox
        ctx={ctx}
        className={`hmi-input ${className ?? ''}`}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {children}
      </QualityBox>
    </ControlBox>
  )
}

function shownValue(ctx: WidgetCtx): TagValue | undefined {
  // Undefined while a live binding has no value. Outside live mode the binding is not read at all.
  return ctx.mode === 'live' ? ctx.b.value?.v : designPreview(ctx, 'value').value
}

function shownText(ctx: WidgetCtx): string {
  const value = shownValue(ctx)
  // A missing value becomes an empty text, while false stays "false", because ?? replaces only
  // null and undefined.
  return typeof value === 'number' ? String(shortFraction(value)) : String(value ?? '')
}

/** The bound tag, where the operator may write it now. */
function writableTag(ctx: WidgetCtx): string | undefined {
  // Asked anew in each render and again at each choice, so a permission that is lost disables the
  // field with the next render. With nothing bound the result is undefined, whatever mayWrite
  // answers.
  const tag = ctx.bTag.value
  return mayWrite(ctx, tag) ? tag : undefined
}

function useTypedEntry(
  ctx: WidgetCtx,
  meaning: Pick<EntryTarget, 'valueOf' | 'isSame'>,
  isEntered?: boolean,
) {
  // Nobody reads the count; raising it is what makes React render again after the entry has
  // changed.
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  // Kept in state, so that each render works with the same entry and a half-typed text survives
  // new values of the tag.
  const [entry] = useState(() => new TypedEntry(redraw))
  const tag = writableTag(ctx)
  // Runs in each render and before entry.text is read below. Otherwise the entry would go on
  // working with the value, the permission and the user of an earlier render.
  entry.follow({
    ...meaning,
    shown: shownText(ctx),
    canWrite: tag !== undefined,
    user: ctx.user,
    // Without a writable tag this resolves to false and writes nothing.
    write: async (value) => tag !== undefined && ctx.write(tag, value),
  })
  // These props are spread onto an input. A component that sets one of these handlers itself
  // replaces the one from here and has to call it, as NumericInput does for onBlur.
  const field = {
    ref: useFollowedField(entry.text, entry.isOpen, isEntered),
    value: entry.text,
    disabled: tag === undefined,
    // React tells no change where "5" is typed over the "5" that stands for 5.04.
    onInput: (event: { currentTarget: HTMLInputElement }) => entry.type(event.currentTarget.value),
    onKeyDown(event: KeyboardEvent) {
      // Enter and Escape that end a composed character belong to the text.
      if (event.nativeEvent.isComposing) return
      if (event.key === 'Escape') entry.drop()
      if (event.key !== 'Enter') return
      // Enter is used up here and does not also trigger the browser's own action, such as
      // submitting a form around the field.
      event.preventDefault()
      entry.commit()
    },
    onBlur(event: FocusEvent) {
      // The element still has the page's focus: the whole window has lost it, and the operator is not done.
      if (document.activeElement !== event.currentTarget) entry.commit()
    },
  }
  return { entry, tag, field }
}

function TextInput(ctx: WidgetCtx) {
  const { label, placeholder } = ctx.el.props
  // The text is handed on as it was typed, and it counts as unchanged only if it matches the shown
  // one in each character.
  const { field } = useTypedEntry(ctx, { valueOf: (text) => text, isSame: (a, b) => a === b })
  // Gives label and input a common id that stays unique where several such widgets stand on one
  // screen.
  const id = useId()
  return (
    <InputField ctx={ctx}>
      <label className="hmi-control-label" htmlFor={id}>
        {L(ctx, label, 'Text')}
      </label>
      <input
        {...field}
        id={id}
        type="text"
        className="field"
        placeholder={L(ctx, placeholder)}
        autoComplete="off"
        spellCheck={false}
        data-osk="text"
      />
    </InputField>
  )
}

/**
 * A field for numbers. It is a text field, since the browser's own number fields lose text that they cannot read, and
 * change under the mouse wheel.
 */
function NumericInput(ctx: WidgetCtx) {
  const { el, bTag, locale } = ctx
  // One set of limits, made from the props and the tag, governs the check of typed text, the error
  // message and the keypad.
  const limits = setpointLimits(el.props, ctx.tag(bTag.value))
  // Undefined means either that the text is no number or that the limits forbid it. Where the
  // difference matters, for the message, the text is parsed again and refusal tells the two apart.
  const allowed = (text: string) => {
    const value = parseUngroupedNumber(text, locale)
    return value !== undefined && isAllowed(value, limits) ? value : undefined
  }
  // Works out what a typed text means before it is used, and lets allowed decide which readings
  // are possible. The result carries a doubt where the meaning stays unclear.
  const settled = (text: string) =>
    settledNumber(text, ungrouped('.', locale), (text) => allowed(text) !== undefined)
  /** A number as the field shows it, with the decimals of its tag. */
  const rounded = (text: string) => {
    // Only the picture is rounded: the entry keeps its own text, and a typed text does not pass
    // through here. A text that is no number is shown as it stands, and a tag without decimals
    // counts as having 1.
    const value = parseUngroupedNumber(text, locale)
    if (value === undefined) return text
    return ungrouped(shownDecimals(value, ctx.tag(bTag.value)?.decimals ?? 1), locale)
  }
  // Besides going to the hook as isEntered, this keeps the number itself on screen while the
  // operator is in the field, however narrow it is.
  const [isFocused, setFocused] = useState(false)
  const { entry, tag, field } = useTypedEntry(
    ctx,
    {
      // Undefined tells the entry that the text gives no value. For an unclear text the toast also
      // names the tag and the doubt.
      valueOf(typed) {
        const { text, doubt } = settled(typed)
        if (!doubt) return allowed(text)
        toast('warn', 'Not clear', `${bTag.value}: ${doubtText(doubt)}`)
        return undefined
      },
      // An unclear text never counts as the same. A clear one is compared by its settled reading
      // as a number, not letter by letter.
      isSame(typed, shown) {
        const { text, doubt } = settled(typed)
        return !doubt && isSameNumber(text, shown, locale)
      },
    },
    isFocused,
  )
  const id = useId()
  const reading = entry.isTyped ? entry.text : rounded(entry.text)
  // A number that does not fit even at the smallest readable size gives way to a sign, because cut
  // digits would read as another number. A field 220 px wide has 220 - 74 = 146 px for this test.
  // While the field has the focus or holds typed text, the text itself stays, as it is being
  // edited.
  const isWhole = isFocused || entry.isTyped || textWidth(reading, READABLE_SIZE) <= el.w - 74
  const caption = isWhole ? reading : UNREADABLE
  // The text that comes from the tag is not open to doubt, so only typed text is settled.
  const { text, doubt } = entry.isTyped ? settled(entry.text) : { text: entry.text }
  // An empty field is not refused, so clearing it before typing a new number raises no message. A
  // value of the tag that lies outside the limits is marked even if nobody has typed.
  const isRefused = doubt !== undefined || (text.trim() !== '' && allowed(text) === undefined)
  return (
    <InputField ctx={ctx}>
      <div className="top">
        <label className="hmi-control-label" htmlFor={id}>
          {L(ctx, el.props.label, 'Value')}
        </label>
        {isRefused && (
          <span className="error" role="alert">
            {doubt ? `${doubt.readings}?` : refusal(parseUngroupedNumber(text, locale), limits)}
          </span>
        )}
      </div>
      <div className="row">
        <input
          {...field}
          value={caption}
          onFocus={() => setFocused(true)}
          onBlur={(event) => {
            // This handler replaces the one spread from field, so it must do both: without the
            // second call, leaving the field would not commit the entry.
            setFocused(false)
            field.onBlur(event)
          }}
          id={id}
          type="text"
          inputMode="decimal"
          className="field"
          style={{ fontSize: fitLine(caption, fs(ctx, 15), el.w - 86) }}
          aria-invalid={isRefused}
          autoComplete="off"
          data-osk="numeric"
        />
        <button
          type="button"
          className="field keypad"
          aria-label="Keypad"
          disabled={tag === undefined}
          // The field keeps the focus, so that a half-typed text in it is not written.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            // The typed text is given up before the keypad opens, so that it cannot be committed
            // later over the value from the keypad.
            entry.drop()
            if (tag) ctx.openKeypad(tag, limits)
          }}
        >
          #
        </button>
      </div>
    </InputField>
  )
}

/**
 * Expects a value that has already been turned down, so whatever is neither unreadable nor a
 * forbidden fraction must be out of range. Where whole numbers from 0 to 10 are wanted, 12 is out
 * of range, while 2.5 and also 12.5 get the message about decimals.
 */
function refusal(value: number | undefined, { isWhole }: KeypadLimits): string {
  if (value === undefined) return 'Not a number'
  return isWhole && !Number.isInteger(value) ? NO_DECIMALS : 'Out of range'
}

function Checkbox(ctx: WidgetCtx) {
  const tag = writableTag(ctx)
  const label = L(ctx, ctx.el.props.label, 'Option')
  return (
    <InputField ctx={ctx} className="choices">
      <label style={{ fontSize: fitLine(label, fs(ctx, 14), ctx.el.w - fs(ctx, 32)) }}>
        <input
          type="checkbox"
          checked={boolOn(shownValue(ctx))}
          disabled={!tag}
          onChange={(event) => {
            // The box is disabled without a tag; the test also tells the compiler that tag is a
            // string from here on.
            if (!tag) return
            const { checked } = event.currentTarget
            // The browser's new state is written only where switchedValue gives nothing. The box
            // itself is drawn from the tag, so it keeps the new state only once the tag has it.
            void ctx.write(tag, switchedValue(ctx.client, tag) ?? checked)
          }}
        />
        <span className="hmi-main-text">{label}</span>
      </label>
    </InputField>
  )
}

/** The choices that a list property holds. */
function optionRows(rows: unknown): Option[] {
  if (!Array.isArray(rows)) return []
  return rows.filter(isRecord).flatMap((row) => {
    // A row without a value is dropped, and a row without a label is labelled with its value: a
    // value of " 5 " alone gives 5 for both. The number 0 stays a valid choice, as only null and
    // undefined become empty.
    const value = String(row.value ?? '').trim()
    return value === '' ? [] : [{ value, label: String(row.label ?? '').trim() || value }]
  })
}

function choose(ctx: WidgetCtx, option: string, options: readonly Option[]): void {
  const tag = writableTag(ctx)
  // The empty option is the dash that a combo shows for an unknown value, and choosing it writes
  // nothing. Nothing is written either where choiceValue finds no value for this tag in the
  // option's text.
  const value = option === '' ? undefined : choiceValue(option, ctx.tag(tag))
  if (tag && value !== undefined) void ctx.write(tag, value, options)
}

function Radio(ctx: WidgetCtx) {
  const options = optionRows(ctx.el.props.options)
  // The browser treats radio buttons of one name as one group, so each widget needs its own name,
  // or a choice in one would clear the choice in another.
  const group = useId()
  const value = shownValue(ctx)
  return (
    <InputField ctx={ctx} className="choices">
      <fieldset disabled={!writableTag(ctx)} onKeyDown={moveFocus}>
        <legend className="hmi-control-label">{L(ctx, ctx.el.props.label, 'Choice')}</legend>
        {options.map((option, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two rows may have the same value
          <label key={index}>
            <input
              type="radio"
              name={group}
              checked={isChosen(option.value, value)}
              onChange={() => choose(ctx, option.value, options)}
            />
            <span className="hmi-main-text">{L(ctx, option.label)}</span>
          </label>
        ))}
      </fieldset>
    </InputField>
  )
}

const NEXT = ['ArrowDown', 'ArrowRight']
const PREVIOUS = ['ArrowUp', 'ArrowLeft']

/**
 * Moves only the focus: by itself the browser would choose, and so write, every row that the arrow keys pass. Space
 * then chooses a row.
 */
function moveFocus(event: KeyboardEvent<HTMLFieldSetElement>): void {
  // Gives 1 for the next row, -1 for the previous one and 0 for any other key, which then keeps
  // its usual effect.
  const step = Number(NEXT.includes(event.key)) - Number(PREVIOUS.includes(event.key))
  if (step === 0) return
  event.preventDefault()
  const radios = [...event.currentTarget.querySelectorAll('input')]
  const at = radios.indexOf(event.target as HTMLInputElement)
  // Adding the length before the remainder keeps the place from falling below 0. With three rows,
  // going up from the first gives (0 - 1 + 3) % 3 = 2, the last, and going down from the last
  // gives (2 + 1 + 3) % 3 = 0.
  radios[(at + step + radios.length) % radios.length]?.focus()
}

/** The choices in a text: "Auto|Manual|Off". */
function splitPipe(text: string): Option[] {
  // Blank parts are dropped, so "Auto| |Off" gives two choices, and none of them has the empty
  // value that stands for no choice.
  return text
    .split('|')
    .map((token) => token.trim())
    .filter(Boolean)
    .map((token) => ({ value: token, label: token }))
}

function comboOptions(ctx: WidgetCtx): Option[] {
  // A bound tag whose value is a text takes the place of the rows in the property. While it has no
  // text, the rows serve, so the list is not left empty for want of a value.
  const tag = ctx.bTag.options
  const listed = ctx.mode === 'live' ? ctx.b.options?.v : designSample(ctx.tag(tag))
  return tag && typeof listed === 'string' ? splitPipe(listed) : optionRows(ctx.el.props.options)
}

/** Shown for a value that is none of the choices. */
const MISSING_OPTION: Option = { value: '', label: '—' }

/** The frame, margins and arrow of a combo take so many pixels of its width, with one to spare. */
const BESIDE_CHOICE = 41

function Combo(ctx: WidgetCtx) {
  const value = shownValue(ctx)
  // The labels are resolved once at this point, so that the list, the face of the closed combo and
  // the options passed with the write all carry the same texts.
  const options = comboOptions(ctx).map((option) => ({ ...option, label: L(ctx, option.label) }))
  const chosen = options.find((option) => isChosen(option.value, value))
  // Without a match the dash is shown and also put at the head of the list, since the select is
  // given the empty value and needs an entry for it. As soon as the tag holds one of the choices,
  // the dash disappears from the list.
  const { label } = chosen ?? MISSING_OPTION
  const id = useId()
  return (
    <InputField ctx={ctx}>
      <label className="hmi-control-label" htmlFor={id}>
        {L(ctx, ctx.el.props.label, 'Choice')}
      </label>
      <Select
        id={id}
        value={chosen?.value ?? ''}
        options={chosen ? options : [MISSING_OPTION, ...options]}
        face={
          <span
            className="choice"
            dir="auto"
            style={{ fontSize: fitLine(label, fs(ctx, 15), ctx.el.w - BESIDE_CHOICE) }}
          >
            {label}
          </span>
        }
        disabled={!writableTag(ctx)}
        onChange={(option) => choose(ctx, option, options)}
      />
    </InputField>
  )
}
