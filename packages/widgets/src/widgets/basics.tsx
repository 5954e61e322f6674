/*
 * Declares simple widgets, each as a definition that joins what the editor needs to know with a
 * render function. Both kinds of button hand their text to `ButtonText`, which picks a font size
 * for the room that is left and keeps joined words on one line. A frame renders no more than its
 * title line, and that only if it has text. The other layout widgets share a renderer that returns
 * null.
 */
import {
  ArrowRightIcon,
  ChevronRightIcon,
  ComponentIcon,
  FrameIcon,
  GroupIcon,
  MousePointerClickIcon,
  RectangleEllipsisIcon,
} from 'lucide-react'
import { navButtonTarget } from '../navigation/screen-access.ts'
import { fs } from '../paint/text-style.ts'
import { textWidth } from '../screen/text-measure.ts'
import type { WidgetCtx } from '../widget-context.ts'
import { COND, P, VISIBLE, type WidgetDef } from './shared/definition.ts'
import { fitScale, fitWords, READABLE_SIZE } from './shared/text-fit.ts'
import { L } from './shared/texts.ts'
import './basics.css'

/** Simple widgets. The screen itself runs the actions of a click: the buttons here are only drawn. */

export const button: WidgetDef = {
  type: 'core.button',
  name: 'Button',
  category: 'Controls',
  icon: RectangleEllipsisIcon,
  size: [160, 52],
  scaleWithBox: true,
  clickable: true,
  description: 'Runs actions on click (write, pulse, navigate, script)',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'Button' },
    {
      key: 'variant',
      label: 'Style',
      kind: 'select',
      default: 'secondary',
      options: [
        { value: 'secondary', label: 'Standard' },
        { value: 'primary', label: 'Primary' },
        { value: 'danger', label: 'Danger' },
      ],
    },
  ],
  binds: COND,
  render: ButtonFace,
}

/** The width of a button's padding and frame, beside its text. */
const BUTTON_FRAME = 18
/**
 * The width kept free for the arrow of a navigation button. The dead button has no arrow but
 * passes the same width, so its text is fitted to the same room.
 */
const ARROW = 24

function ButtonFace(ctx: WidgetCtx) {
  const text = L(ctx, ctx.el.props.label, 'Button')
  return (
    <div className={`hmi-button ${P(ctx, 'variant', 'secondary')}`}>
      <ButtonText ctx={ctx} text={text} />
    </div>
  )
}

/** A part with a character after which a line could end, as in the name "P-101". */
const JOINED = /(\S+[^\s\p{L}\p{M}\p{N}]\S+)/u

interface ButtonTextProps {
  ctx: WidgetCtx
  text: string
  /** The width of everything else in the button. */
  besides?: number
}

/** The text of a button. A word is broken only where it is too wide by itself. */
export function ButtonText({ ctx, text, besides = 0 }: ButtonTextProps) {
  const { w, h } = ctx.el
  // At its default width of 160 a plain button leaves 142 for the text; a navigation button of 200
  // leaves 158, as its arrow takes 24 more.
  const room = w - BUTTON_FRAME - besides
  const fontSize = fitWords(text, fs(ctx, 14), { w: room, h: h - 2 })
  // Splitting by a pattern with one capturing group puts the matches at the odd places: "Start
  // P-101 now" gives "Start ", "P-101" and " now". A match gets a span of its own, which lets the
  // style sheet keep it whole. One that needs more than 95% of the room stays plain text, since it
  // could not fit on a line unbroken.
  return (
    <span className="hmi-main-text" style={{ fontSize }}>
      {text.split(JOINED).map((part, index) =>
        index % 2 === 0 || textWidth(part, fontSize) > 0.95 * room ? (
          part
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: a word may come twice
          <span key={index} className="word">
            {part}
          </span>
        ),
      )}
    </span>
  )
}

export const navButton: WidgetDef = {
  type: 'core.navButton',
  name: 'Navigation',
  category: 'Controls',
  icon: ArrowRightIcon,
  size: [200, 48],
  scaleWithBox: true,
  clickable: true,
  description: 'Navigate to another screen (ISA-101 hierarchy)',
  props: [
    { key: 'label', label: 'Label', kind: 'text', default: 'Go to screen' },
    { key: 'screenId', label: 'Target screen', kind: 'screen' },
  ],
  binds: [],
  render: NavButtonFace,
}

/**
 * Looks up its target in the project's screens at each render, so a button whose screen is no
 * longer clickable changes its face without an edit of its own.
 */
function NavButtonFace(ctx: WidgetCtx) {
  const { label, screenId } = ctx.el.props
  const text = L(ctx, label, 'Screen')
  // The dead face is marked as disabled for assistive technology too. It falls back to 'Screen'
  // for an empty text, so that it is not drawn blank.
  if (!navButtonTarget(ctx.project.screens, screenId).clickable) {
    return (
      <div className="hmi-button hmi-nav-dead" data-nav="off" aria-disabled>
        <ButtonText ctx={ctx} text={text || 'Screen'} besides={ARROW} />
      </div>
    )
  }
  return (
    <div className="hmi-button nav">
      <ButtonText ctx={ctx} text={text} besides={ARROW} />
      <ChevronRightIcon size={16} strokeWidth={1.5} aria-hidden />
    </div>
  )
}

/**
 * Shared by the widgets that have no picture of their own. They still need a definition for their
 * name, size and bindings.
 */
const nothing = () => null

export const group: WidgetDef = {
  type: 'core.group',
  name: 'Group',
  category: 'Layout',
  icon: GroupIcon,
  size: [200, 120],
  description: 'Groups elements so they move and resize together. A fill or stroke belongs on a frame.',
  props: [],
  binds: [VISIBLE],
  render: nothing,
}

export const frame: WidgetDef = {
  type: 'core.frame',
  name: 'Frame',
  category: 'Layout',
  icon: FrameIcon,
  size: [320, 240],
  description:
    'Nested frame. A title draws the old panel card. Clip, fill, stroke and radius come from element.style',
  props: [
    { key: 'title', label: 'Title', kind: 'text' },
    { key: 'subtitle', label: 'Subtitle (right)', kind: 'text' },
  ],
  binds: [VISIBLE],
  render: PanelCard,
}

/**
 * Title and subtitle share one line and one font size, so they are measured together.
 */
function PanelCard(ctx: WidgetCtx) {
  const { el } = ctx
  // A missing property becomes an empty text here, where String alone would give "undefined".
  const title = String(el.props.title ?? '')
  const subtitle = String(el.props.subtitle ?? '')
  // A frame without either text draws no card at all.
  if (title === '' && subtitle === '') return null
  const size = fs(ctx, 13)
  const wanted = textWidth(title, size) + textWidth(subtitle, size) + 12
  // The scale compares the width that both texts want with the frame's width less 40, which is 280
  // at the default size. READABLE_SIZE is the lower bound, so a very long title may still not fit.
  const fontSize = Math.max(READABLE_SIZE, size * fitScale(wanted, el.w - 40))
  return (
    <div className="hmi-card" style={{ fontSize }}>
      <span className="title">{title}</span>
      {subtitle !== '' && <span className="subtitle">{subtitle}</span>}
    </div>
  )
}

/** This widget is never drawn: the elements of its component take its place. */
export const component: WidgetDef = {
  type: 'core.component',
  name: 'Component',
  category: 'Layout',
  icon: ComponentIcon,
  size: [160, 120],
  description: 'Instance of a reusable component',
  props: [],
  binds: [VISIBLE],
  render: nothing,
}

/**
 * Draws nothing. What sets it apart from a group or a component is that it is clickable.
 */
export const hotspot: WidgetDef = {
  type: 'core.hotspot',
  name: 'Click area',
  category: 'Layout',
  icon: MousePointerClickIcon,
  size: [100, 100],
  clickable: true,
  description: 'Click actions of a component instance',
  props: [],
  binds: [],
  render: nothing,
}
