/*
 * Draws the text of an element as a flex box that fills it, with a single span inside. The style
 * is settled first; wrapping and ellipsis then decide whether the span is laid out as one line or
 * as a block.
 */
import type { CSSProperties } from 'react'
import { effectiveText, scaleTextStyle, textCss } from '../paint/text-style.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { shownText, textFlow } from '../widgets/shared/texts.ts'

const JUSTIFY = { left: 'flex-start', center: 'center', right: 'flex-end', justify: 'stretch' } as const
const ALIGN = { top: 'flex-start', middle: 'center', bottom: 'flex-end' } as const

/** A "core.text" element. */
export function TextRender(ctx: WidgetCtx) {
  const { props } = ctx.el
  const style = scaleTextStyle(effectiveText(ctx.el), ctx.textScale)
  const { align = 'left', valign = 'middle', maxLines } = style
  const { wrap, ellipsis } = textFlow(props, style)
  // The alignment and white space come after the spread of `textCss`, so they win over the same
  // keys in it.
  const box: CSSProperties = {
    display: 'flex',
    width: '100%',
    height: '100%',
    overflow: 'hidden',
    ...textCss(style, { color: 'var(--hmi-text)' }),
    alignItems: ALIGN[valign],
    justifyContent: JUSTIFY[align],
    whiteSpace: wrap ? 'pre-wrap' : 'pre',
  }
  return (
    <div data-text-v2="" style={box}>
      <span style={wrap ? blockCss(align, maxLines, ellipsis) : lineCss(ellipsis)}>
        {shownText(ctx, props.text ?? 'Label')}
      </span>
    </div>
  )
}

/**
 * For unwrapped text: the span may become narrower than its words, and the rest is cut off.
 */
function lineCss(ellipsis: boolean): CSSProperties {
  return { minWidth: 0, overflow: 'hidden', textOverflow: ellipsis ? 'ellipsis' : 'clip' }
}

function blockCss(
  textAlign: CSSProperties['textAlign'],
  maxLines: number | undefined,
  ellipsis: boolean,
): CSSProperties {
  const block: CSSProperties = { width: '100%', textAlign, overflowWrap: 'anywhere' }
  // The clamp needs the box display and the vertical orientation beside it. It draws its own
  // ellipsis, so the flag is not asked here.
  if (maxLines !== undefined) {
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
