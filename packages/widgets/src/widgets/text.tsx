/*
 * Draws a text in a box that hides whatever runs over its edges. TextRender first settles whether
 * the content is a number, since the two kinds part ways there: a number goes through
 * numberWithin, which shrinks it or replaces it, while other text gets its scale from scaleWithin
 * and may wrap or end in an ellipsis. The scale goes into the style before that becomes CSS, and
 * the wrapping then decides which CSS the inner span gets.
 */
import { clamp } from '@zelmora/basics'
import { AUTO_LINE_HEIGHT, solidPaint, textFont } from '@zelmora/project-schema'
import { TypeIcon } from 'lucide-react'
import type { CSSProperties } from 'react'
import { autoTracking, effectiveText, scaleTextStyle, textCss } from '../paint/text-style.ts'
import { canvasMeasureText, inCase, textWidth } from '../screen/text-measure.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { DESIGN_PREVIEW, type WidgetDef } from './shared/definition.ts'
import { fitWords, READABLE_SIZE, UNREADABLE } from './shared/text-fit.ts'
import { shownText, textFlow } from './shared/texts.ts'

export const text: WidgetDef = {
  type: 'core.text',
  name: 'Text',
  category: 'Basic',
  icon: TypeIcon,
  size: [240, 32],
  description: 'Static label or heading',
  props: [
    { key: 'text', label: 'Text', kind: 'text', default: 'Label' },
    { key: 'size', label: 'Font size', kind: 'number', default: 14 },
    {
      key: 'weight',
      label: 'Weight',
      kind: 'select',
      default: '500',
      options: [
        { value: '400', label: 'Regular' },
        { value: '500', label: 'Medium' },
        { value: '600', label: 'Semibold' },
        { value: '700', label: 'Bold' },
      ],
    },
    {
      key: 'tone',
      label: 'Tone',
      kind: 'select',
      default: 'normal',
      options: [
        { value: 'normal', label: 'Normal' },
        { value: 'muted', label: 'Muted' },
      ],
    },
    {
      key: 'align',
      label: 'Align',
      kind: 'select',
      default: 'left',
      options: [
        { value: 'left', label: 'Left' },
        { value: 'center', label: 'Center' },
        { value: 'right', label: 'Right' },
        { value: 'justify', label: 'Justify' },
      ],
    },
    { key: 'wrap', label: 'Wrap', kind: 'bool' },
    {
      key: 'overflow',
      label: 'Overflow',
      kind: 'select',
      options: [
        { value: 'ellipsis', label: 'Ellipsis' },
        { value: 'clip', label: 'Clip' },
      ],
    },
    { key: 'color', label: 'Colour', kind: 'color' },
    DESIGN_PREVIEW,
  ],
  binds: [{ key: 'text', label: 'Text (dynamic)', types: ['string', 'number'] }],
  render: TextRender,
}

const JUSTIFY = { left: 'flex-start', center: 'center', right: 'flex-end', justify: 'stretch' } as const
const ALIGN = { top: 'flex-start', middle: 'center', bottom: 'flex-end' } as const

function TextRender(ctx: WidgetCtx) {
  const { props, bindings } = ctx.el
  const written = shownText(ctx, props.text ?? 'Label')
  // The raw value decides, not the written text: the bound one if there is a binding, else the
  // prop. So the string "12" counts as text and may be cut.
  const isNumber = typeof (bindings.text ? ctx.b.text?.v : props.text) === 'number'
  const text = effectiveText(ctx.el)
  const { align = 'left', valign = 'middle', maxLines } = text
  const { wrap: wraps, ellipsis } = textFlow(props, text)
  const wrap = wraps && !isNumber
  const { shown, scale } = isNumber
    ? numberWithin(ctx, written)
    : { shown: written, scale: scaleWithin(ctx, written, wrap) }
  // At the edge of a screen or frame, the mark of a bad value is cut off. So the text itself shows it, too.
  const isBad = ctx.quality !== undefined && ctx.quality.mark !== '?'
  const style = scaleTextStyle(isBad ? { ...text, fill: solidPaint('var(--bad-quality)') } : text, scale)
  // Later keys win, so the alignment and white space set here override whatever textCss gives for
  // them. Both kinds of white space keep written line breaks; only pre-wrap also breaks at the
  // edge of the box.
  const box: CSSProperties = {
    display: 'flex',
    width: '100%',
    height: '100%',
    overflow: 'hidden',
    ...textCss(style, { color: 'var(--hmi-text)' }),
    ...(isBad && { backgroundColor: 'var(--under-text)' }),
    alignItems: ALIGN[valign],
    justifyContent: JUSTIFY[align],
    whiteSpace: wrap ? 'pre-wrap' : 'pre',
  }
  return (
    <div data-text-v2="" style={box}>
      <span style={wrap ? blockCss(align, maxLines, ellipsis) : lineCss(ellipsis)}>{shown}</span>
    </div>
  )
}

/**
 * The scale for a text. A larger text scale enlarges it only as far as its box has room: it must not cut a text that is
 * whole at scale 1.
 */
function scaleWithin({ el, textScale }: WidgetCtx, shown: string, wrap: boolean): number {
  // A smaller scale needs no measuring, since it only makes the text smaller.
  if (textScale <= 1) return textScale
  const font = textFont(el)
  if (wrap) {
    // fitWords is asked for the enlarged size, and the division turns its answer back into a
    // factor. With size 20 and scale 1.5 it is asked for 30; an answer of 25 gives 1.25.
    return clamp(fitWords(inCase(shown, font.case), font.size * textScale, el) / font.size, 1, textScale)
  }
  const lines = shown.split('\n')
  // The least width of 1 keeps an empty text from dividing by zero.
  const width = Math.max(1, ...lines.map((line) => canvasMeasureText(line, font).w))
  const height = lines.length * font.size * AUTO_LINE_HEIGHT
  // The tighter direction wins: room for 1.5 in width and 1.2 in height gives 1.2, even at a text
  // scale of 2. A text that is already too large, say with a ratio of 0.8, stays at 1.
  return clamp(Math.min(el.w / width, el.h / height), 1, textScale)
}

/**
 * Fits a number, which must not be cut or broken, since it would be another number. It shrinks as far as it can be
 * read.
 */
function numberWithin(ctx: WidgetCtx, written: string): { shown: string; scale: number } {
  const scale = scaleWithin(ctx, written, false)
  const font = textFont(ctx.el)
  const { size, letterSpacingPx = autoTracking(size) } = font
  // Measured character by character where that is exact enough: measuring the text of every new value takes longer than
  // everything else.
  const width = font.family
    ? canvasMeasureText(written, { ...font, letterSpacingPx }).w
    : textWidth(written, size) + letterSpacingPx * written.length
  // The factor at which the number just fills the width. The height plays no part in the
  // shrinking.
  const room = ctx.el.w / width
  if (scale <= room) return { shown: written, scale }
  // The letters of smaller text stand further apart.
  const smaller = 0.96 * room
  // For a box of 100 and a width of 125, the room is 0.8 and the number is tried at 0.768; size 14
  // then becomes about 10.8 px. If the wanted size is already no larger than READABLE_SIZE, any
  // shrinking fails this test, and UNREADABLE is shown instead.
  const isReadable = smaller * size >= Math.min(scale * size, READABLE_SIZE)
  return isReadable ? { shown: written, scale: smaller } : { shown: UNREADABLE, scale }
}

function lineCss(ellipsis: boolean): CSSProperties {
  // As a flex item, the span must be allowed to become narrower than its text; otherwise no
  // ellipsis could appear.
  return { minWidth: 0, overflow: 'hidden', textOverflow: ellipsis ? 'ellipsis' : 'clip' }
}

function blockCss(
  textAlign: CSSProperties['textAlign'],
  maxLines: number | undefined,
  ellipsis: boolean,
): CSSProperties {
  // Even a single long word breaks here instead of running out of the box.
  const block: CSSProperties = { width: '100%', textAlign, overflowWrap: 'anywhere' }
  if (maxLines !== undefined) {
    // The line clamp works only together with this display, orientation and hidden overflow. It
    // draws an ellipsis of its own, so the ellipsis argument does not count here.
    return {
      ...block,
      display: '-webkit-box',
      WebkitBoxOrient: 'vertical',
      WebkitLineClamp: maxLines,
      overflow: 'hidden',
    }
  }
  return ellipsis ? { ...block, overflow: 'hidden', textOverflow: 'ellipsis' } : block
}
