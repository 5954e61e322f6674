import type { Vqt } from '@zelmora/plugin-api'
import { ungrouped } from '@zelmora/project-schema'
import { classes, Select } from '@zelmora/ui'
import { type MouseEvent, memo, type PointerEvent, useState } from 'react'
import { QualityOverlay } from '../../values/quality-overlay.tsx'
import { boolOn, tagStates } from '../../values/value-format.ts'
import type { RowRef } from '../alarms/moved-rows.ts'
import { useFollowedField } from '../shared/followed-field.ts'
import { AlarmShape } from '../shared/frames.tsx'
import { fitLine, fitNumber } from '../shared/text-fit.ts'
import { TABLE_STRING_MAX, type TableEditing } from './edit.ts'
import {
  alarmText,
  editorOf,
  type TableAlarm,
  type TableColumn,
  type TableEntry,
  type TableRowView,
  tableRowView,
} from './rows.ts'

interface TagRowProps {
  presses: RowRef
  entry: TableEntry
  sample: Vqt | undefined
  /** False until the engine has answered: a missing value is then no sign of a fault. */
  isKnown: boolean
  alarm: TableAlarm | undefined
  columns: readonly TableColumn[]
  editing: TableEditing
  /** The text in the row's field that is not written yet. */
  draft: string | undefined
  mayWrite: boolean
  locale: string | undefined
  /** The present day. Times of another day are shown with their date. */
  today: string
  symbolSize: number
}

/** One row of a tag table. It is drawn again only when something in it changes. */
export const TagRow = memo(function TagRow(props: TagRowProps) {
  const { presses, entry, sample, isKnown, alarm, columns, locale, symbolSize } = props
  const view = tableRowView(entry, sample, alarm, { locale })
  const mark = isKnown ? view.mark : undefined
  return (
    <tr {...presses} data-quality={mark && (view.quality === 'bad' ? 'bad' : 'uncertain')}>
      {columns.map((column) => (
        <td key={column} className={column}>
          {column === 'value' ? (
            <ValueControl {...props} view={view} />
          ) : column === 'quality' ? (
            isKnown && (
              <>
                {view.quality}
                {mark && <QualityOverlay mark={mark} title={view.detail} />}
              </>
            )
          ) : column === 'alarm' ? (
            alarm && (
              <span title={`Priority ${alarm.priority}, ${alarmText(alarm)}`}>
                <AlarmShape {...alarm} size={symbolSize} />
                {alarmText(alarm)}
              </span>
            )
          ) : (
            <CellText
              text={view.cells[column]}
              isNumber={column === 'low' || column === 'high'}
              isShort={column === 'name' || column === 'timestamp'}
            />
          )}
        </td>
      ))}
    </tr>
  )
})

/** Of the table's texts; the columns of numbers have room for {@link NUMBER_ROOM}. */
const TEXT_SIZE = 13
const NUMBER_ROOM = 80

interface CellTextProps {
  text: string
  isNumber: boolean
  /** Its column has room for the whole text. Two lines take the browser longer, in each row. */
  isShort?: boolean
}

function CellText({ text, isNumber, isShort }: CellTextProps) {
  const number = { caption: text, units: '', size: TEXT_SIZE, unitsSize: TEXT_SIZE }
  const { caption, size } = isNumber ? fitNumber(number, NUMBER_ROOM) : number
  return (
    <span
      className={isNumber || isShort ? undefined : 'text'}
      title={text}
      style={size < TEXT_SIZE ? { fontSize: `${size / TEXT_SIZE}em` } : undefined}
    >
      {caption}
    </span>
  )
}

function ValueControl({
  entry,
  view,
  editing,
  draft,
  mayWrite,
  locale,
}: TagRowProps & { view: TableRowView }) {
  const { value, display } = view
  const label = `${entry.name} value`
  switch (editorOf(entry)) {
    case undefined:
      return (
        <CellText text={display} isNumber={typeof value === 'number' && tagStates(entry.tag).length === 0} />
      )
    case 'bool':
      return (
        <button
          type="button"
          className="hmi-action toggle"
          aria-label={label}
          aria-pressed={value === undefined ? undefined : boolOn(value)}
          disabled={!mayWrite}
          onClick={() => void editing.toggle(entry)}
          // The browser presses a button again and again while Enter is held down.
          onKeyDown={(event) => event.repeat && event.preventDefault()}
        >
          {display}
        </button>
      )
    case 'states': {
      const states = tagStates(entry.tag).map(({ value, label }) => ({ value: String(value), label }))
      const isNamed = states.some((state) => state.value === String(value))
      return (
        <Select
          aria-label={label}
          disabled={!mayWrite}
          value={isNamed ? String(value) : ''}
          options={isNamed ? states : [{ value: '', label: display }, ...states]}
          onChange={(chosen) => chosen !== '' && void editing.choose(entry, Number(chosen))}
        />
      )
    }
    case 'string':
      return (
        <ValueField {...{ entry, display, editing, draft, mayWrite, label }} maxLength={TABLE_STRING_MAX} />
      )
    case 'number':
      return (
        <ValueField
          {...{ entry, editing, draft, mayWrite, label }}
          display={
            typeof value === 'number' ? ungrouped(value.toFixed(entry.tag?.decimals ?? 1), locale) : display
          }
          inputMode="decimal"
          data-osk="numeric"
          // For a finger, the keypad opens in place of the field and the on-screen keyboard.
          onPointerDown={(event) => event.pointerType === 'touch' && event.preventDefault()}
          onClick={({ currentTarget, nativeEvent }) => {
            if ((nativeEvent as unknown as globalThis.PointerEvent).pointerType !== 'touch') return
            // The browser has given the focus to a field on which a finger has rested.
            currentTarget.blur()
            editing.openKeypad(entry)
          }}
        />
      )
  }
}

interface ValueFieldProps extends Pick<TagRowProps, 'entry' | 'editing' | 'draft' | 'mayWrite'> {
  display: string
  label: string
  maxLength?: number
  inputMode?: 'decimal'
  'data-osk'?: string
  onPointerDown?(event: PointerEvent): void
  onClick?(event: MouseEvent<HTMLInputElement>): void
}

function ValueField({ entry, display, editing, draft, mayWrite, label, ...field }: ValueFieldProps) {
  const isUnwritten = draft !== undefined && draft !== display
  const [isFocused, setFocused] = useState(false)
  const isNumber = field.inputMode === 'decimal'
  const text = { caption: draft ?? display, units: '', size: TEXT_SIZE, unitsSize: TEXT_SIZE }
  const isEdited = isFocused || draft !== undefined
  const { caption } = isNumber && !isEdited ? fitNumber(text, NUMBER_ROOM) : text
  return (
    <span className={classes('field', !isNumber && 'wide', isUnwritten && 'unwritten')}>
      <input
        {...field}
        ref={useFollowedField(display, draft !== undefined, isNumber && isFocused)}
        type="text"
        aria-label={label}
        title={isUnwritten ? 'Not written: Enter writes it, Escape drops it' : undefined}
        autoComplete="off"
        spellCheck={false}
        disabled={!mayWrite}
        value={caption}
        style={
          isNumber ? { fontSize: `${fitLine(caption, TEXT_SIZE, NUMBER_ROOM) / TEXT_SIZE}em` } : undefined
        }
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        onChange={(event) => editing.type(entry, event.currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key === 'Escape') editing.drop(entry)
          // The Enter that ends a composed character belongs to the text.
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
            void editing.commit(entry, event.currentTarget.value, display)
          }
        }}
      />
      {isUnwritten && <span className="mark">not written</span>}
    </span>
  )
}
