/*
 * Draws a two-position switch and a setpoint reading, each in a QualityBox. Both size their texts
 * in the same way: scaleOfLines limits the text scale by the height, scaledPx applies it, and the
 * fit functions then look at the room that is left. The switch also decides whether a click may go
 * further up. The setpoint shares its face under the tag's name while it is live, and withdraws it
 * when it leaves.
 */
import { scaledPx } from '@zelmora/project-schema'
import { Settings2Icon, ToggleLeftIcon } from 'lucide-react'
import Pencil from 'lucide-react/icons/pencil'
import { type MouseEvent, useEffect, useId } from 'react'
import { fmtValue, qualityOf, valueOn } from '../values/value-format.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { COND, DESIGN_PREVIEW, type WidgetDef } from './shared/definition.ts'
import { QualityBox } from './shared/frames.tsx'
import { switchNames } from './shared/numbers.ts'
import { designPreview, dv } from './shared/preview.ts'
import { clearSetpointFace, publishSetpointFace, setpointFaceOf } from './shared/setpoint-faces.ts'
import { fitLine, fitNumber, fitWords, READABLE_SIZE, scaleOfLines } from './shared/text-fit.ts'
import { L } from './shared/texts.ts'
import './toggle-and-setpoint.css'

/** The screen itself writes: a click on a toggle switches its tag, one on a setpoint opens the keypad. */

export const toggle: WidgetDef = {
  type: 'core.toggle',
  name: 'Toggle',
  category: 'Controls',
  icon: ToggleLeftIcon,
  size: [220, 60],
  scaleWithBox: true,
  clickable: true,
  description: 'Two-state selector writing a boolean tag',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'Mode' },
    { key: 'onText', label: 'On text', kind: 'text', default: 'ON' },
    { key: 'offText', label: 'Off text', kind: 'text', default: 'OFF' },
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'value', label: 'State tag', types: ['bool'], writes: true }, ...COND],
  // Uses the same names as the drawing, so that the value is called the same in both places.
  valueNames: (ctx) => switchNames(...toggleNames(ctx)),
  render: Toggle,
}

/** The names of the two positions, from left to right. */
function toggleNames(ctx: Pick<WidgetCtx, 'el' | 'project' | 'locale'>): [off: string, on: string] {
  const { offText, onText } = ctx.el.props
  // The order matters: the first name is drawn on the left and is the chosen one while the value
  // is off.
  return [L(ctx, offText, 'OFF'), L(ctx, onText, 'ON')]
}

const CHOSEN = 'chosen hmi-main-text'

function Toggle(ctx: WidgetCtx) {
  const { w, h, props } = ctx.el
  // Outside live mode, the switch shows as on when there is no preview value. A preview of false
  // stays off, since ?? replaces only null and undefined.
  const isOn = ctx.mode === 'live' ? valueOn(ctx.b.value) : Boolean(designPreview(ctx, 'value').value ?? true)
  const labelText = L(ctx, props.label)
  const texts = toggleNames(ctx)
  // A large label must not take the room of the switch, whose state could then not be read.
  const scale = labelText ? scaleOfLines([13, 14], ctx.textScale, h - 11) : ctx.textScale
  // The room for one name, which is half of the track less its margins. A box of 220 by 60 without
  // a label leaves 95 by 54.
  const room = { w: w / 2 - 15, h: h - 6 - (labelText ? scaledPx(22, scale) : 0) }
  // Both names take the smaller of the two sizes, so the longer one fits and the pair looks alike.
  const fontSize = Math.min(...texts.map((text) => fitWords(text, scaledPx(14, scale), room)))
  return (
    <QualityBox ctx={ctx} className="hmi-toggle" onClick={isClickBlocked(ctx) ? keep : undefined}>
      {labelText && (
        <div
          className="hmi-control-label"
          style={{ fontSize: fitLine(labelText, scaledPx(13, scale), w, 13) }}
        >
          {labelText}
        </div>
      )}
      <div className="track" style={{ fontSize }}>
        <span className={isOn ? undefined : CHOSEN}>{texts[0]}</span>
        <span className={isOn ? CHOSEN : undefined}>{texts[1]}</span>
      </div>
    </QualityBox>
  )
}

/**
 * Whether a click does nothing. A bad value cannot be switched, and its mark already tells why. Actions of the
 * element's own still run.
 */
function isClickBlocked({ mode, b, el }: WidgetCtx): boolean {
  // A momentary action does not count, so an element that has no other kind is still blocked while
  // its value is bad.
  const hasActions = el.events.click.some(({ type }) => type !== 'momentary')
  return mode === 'live' && qualityOf(b.value) === 'bad' && !hasActions
}

function keep(event: MouseEvent): void {
  // The click ends here and does not reach the handlers of the elements around it.
  event.stopPropagation()
}

export const setpoint: WidgetDef = {
  type: 'core.setpoint',
  name: 'Setpoint',
  category: 'Controls',
  icon: Settings2Icon,
  size: [170, 72],
  scaleWithBox: true,
  clickable: true,
  description: 'Editable numeric value with on-screen keypad and limits',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'Setpoint' },
    { key: 'units', label: 'Units (override)', kind: 'text' },
    {
      key: 'min',
      label: 'Min',
      kind: 'number',
      help: 'Keypad uses the tighter of this and the tag minimum. 0 is a real end.',
    },
    {
      key: 'max',
      label: 'Max',
      kind: 'number',
      help: 'Keypad uses the tighter of this and the tag maximum. 100 is a real end.',
    },
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'value', label: 'Setpoint tag', types: ['number'], writes: true }, ...COND],
  render: Setpoint,
}

function Setpoint(ctx: WidgetCtx) {
  const { el, mode } = ctx
  const tagName = ctx.bTag.value
  const tag = ctx.tag(tagName)
  const face = setpointFaceOf(el.props, tag)
  const view = useId()
  // Without a dependency list this runs after every drawing, so the published face follows changes
  // of the props and the tag. Outside live mode, or without a tag, it takes back what was
  // published before.
  useEffect(() => {
    if (mode === 'live' && tagName) publishSetpointFace(view, tagName, face)
    else clearSetpointFace(view)
  })
  // Kept apart from the effect above: as its cleanup, this would clear the face before every new
  // publishing, not just at the end.
  useEffect(() => () => clearSetpointFace(view), [view])

  const label = L(ctx, el.props.label, 'Setpoint')
  const shown = mode === 'live' ? ctx.b.value : dv(ctx, 'value')
  // 36 percent of the height, kept between 14 and 24. A height of 72 would give 25.92 and so gets
  // 24, 50 gives 18, and 30 would give 10.8 and gets 14.
  const usualSize = Math.max(14, Math.min(el.h * 0.36, 24))
  const scale = scaleOfLines([13, usualSize], ctx.textScale, el.h - 4)
  const size = scaledPx(usualSize, scale)
  // The empty units keep the caption to the number alone, since the units are drawn in a span and
  // size of their own.
  const caption = fmtValue(shown, tag, undefined, undefined, ctx.locale, { units: '' })
  // Half the size of the number, but never below what can be read.
  const unitsSize = Math.max(READABLE_SIZE, size / 2)
  // The number and its units share the width less 26 pixels, which is 144 for a box of 170. What
  // is drawn comes from this result, not from the caption and units that went in.
  const reading = fitNumber({ caption, units: face.units, size, unitsSize }, el.w - 26)
  return (
    <QualityBox ctx={ctx} className="hmi-setpoint">
      <Pencil className="pencil" size={12} strokeWidth={1.5} aria-hidden />
      <div
        className="hmi-control-label"
        style={{ fontSize: fitLine(label, scaledPx(13, scale), el.w - 40, 13) }}
      >
        {label}
      </div>
      <div className="reading" style={{ fontSize: reading.size }}>
        {reading.caption}
        {reading.units && (
          <span className="units" style={{ fontSize: reading.unitsSize }}>
            {reading.units}
          </span>
        )}
      </div>
    </QualityBox>
  )
}
