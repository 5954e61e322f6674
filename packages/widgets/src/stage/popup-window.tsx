import {
  type Action,
  fillTemplate,
  type Project,
  popupChrome,
  type Screen,
  type VarValues,
} from '@zelmora/project-schema'
import { classes, useFocusReturn } from '@zelmora/ui'
import X from 'lucide-react/icons/x'
import { type PointerEvent, useId, useRef } from 'react'
import { type PopupApi, PopupContext } from '../screen/popup-context.ts'
import { ScreenView } from '../screen/screen-view.tsx'
import { localize } from '../widgets/shared/texts.ts'
import type { Popup } from './popup-stack.ts'

interface PopupWindowProps {
  popup: Popup
  screen: Screen
  project: Project
  vars: VarValues
  onNavigate(screenId: string): void
  onSystemAction(action: Action): void
  /** Its `close` closes this popup. */
  api: PopupApi
  onMove(place: Pick<Popup, 'x' | 'y'>): void
  /** Popups on higher layers cover those on lower ones. */
  layer: number
  /** Whether a popup above has to be closed first. */
  inert: boolean
  /** Called when something in the popup is pressed. */
  onFocus(): void
}

interface Drag {
  pointer: number
  /** The distance from the pointer to the popup's place, in the coordinates of the stage's screen. */
  dx: number
  dy: number
  scaleX: number
  scaleY: number
}

export function PopupWindow(props: PopupWindowProps) {
  const { popup, screen, project, vars, onNavigate, onSystemAction, api, onMove, onFocus, layer, inert } =
    props
  const { params, modal, x, y } = popup
  useFocusReturn()
  const titleId = useId()
  const fill = (text: string) => fillTemplate(text, { vars, params })
  // Inputs may stand in the name of a translated text, and in the text itself.
  const title = fill(localize(project, fill(screen.popup?.title ?? screen.name)))
  const chrome = popupChrome(screen.popup)
  const drag = useRef<Drag>(undefined)

  const begin = (event: PointerEvent<HTMLElement>) => {
    if (event.button !== 0 || (event.target as Element).closest('button')) return
    // The scale is measured, since the stage may itself stand in a scaled screen.
    const bar = event.currentTarget
    const drawn = bar.getBoundingClientRect()
    const [scaleX, scaleY] = [drawn.width / bar.offsetWidth, drawn.height / bar.offsetHeight]
    bar.setPointerCapture(event.pointerId)
    drag.current = {
      pointer: event.pointerId,
      dx: x - event.clientX / scaleX,
      dy: y - event.clientY / scaleY,
      scaleX,
      scaleY,
    }
  }
  const move = (event: PointerEvent) => {
    const now = drag.current
    if (now?.pointer !== event.pointerId) return
    onMove({
      x: Math.round(event.clientX / now.scaleX + now.dx),
      y: Math.round(event.clientY / now.scaleY + now.dy),
    })
  }
  const end = () => {
    drag.current = undefined
  }

  return (
    <section
      role="dialog"
      aria-modal={modal}
      aria-labelledby={titleId}
      className={classes('hmi-popup', modal ? 'modal' : 'floating', `chrome-${chrome}`)}
      data-chrome={chrome}
      inert={inert}
      style={{ left: x, top: y, width: screen.width, zIndex: layer }}
      onPointerDownCapture={onFocus}
    >
      <header
        hidden={chrome === 'none'}
        onPointerDown={begin}
        onPointerMove={move}
        onPointerUp={end}
        onPointerCancel={end}
        onLostPointerCapture={end}
      >
        <h2 id={titleId}>{title}</h2>
        <button type="button" className="zm-icon-btn md" aria-label="Close" onClick={api.close}>
          <X aria-hidden size={16} />
        </button>
      </header>
      <PopupContext value={api}>
        <ScreenView
          mode="live"
          project={project}
          screen={screen}
          params={params}
          vars={vars}
          onNavigate={onNavigate}
          onSystemAction={onSystemAction}
        />
      </PopupContext>
    </section>
  )
}
