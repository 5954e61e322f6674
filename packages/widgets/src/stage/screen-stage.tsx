import type { SessionInfo } from '@zelmora/plugin-api'
import {
  type Action,
  type ParamValues,
  type Project,
  projectVarDefaults,
  type Screen,
  type Size,
  type VarValues,
} from '@zelmora/project-schema'
import { classes, toast } from '@zelmora/ui'
import { type RefObject, useContext, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { MAIN_SLOT } from '../navigation/history.ts'
import { PopupContext } from '../screen/popup-context.ts'
import { ScreenView } from '../screen/screen-view.tsx'
import { maySee, type SystemApi, useSystem } from '../system-api.ts'
import { AroundSlot } from '../widgets/hosted-content.tsx'
import { mainStage, useOpenStage } from './open-stages.ts'
import {
  closePopup,
  followStage,
  movePopup,
  openPopup,
  type Popup,
  type PopupStack,
  raisePopup,
  type Sight,
  topmostModal,
} from './popup-stack.ts'
import { PopupWindow } from './popup-window.tsx'
import { type LayoutReport, layoutStage, type StageLayout } from './stage-layout.ts'
import { LiveSystem, type StageHandlers } from './stage-system.tsx'

interface ScreenStageProps {
  project: Project
  screen: Screen
  onNavigate?: ((screenId: string) => void) | undefined
  onSystemAction?: ((action: Action) => void) | undefined
  /** Absent for the defaults of the project's variables. */
  vars?: VarValues | undefined
  /** Pixels kept free around the screen. */
  padding?: number | undefined
  className?: string | undefined
  /** "auto", "base", or the id of one of the screen's layout variants. */
  layout?: string | undefined
  onLayout?: ((report: LayoutReport) => void) | undefined
  /** The following members are for a stage without an operator shell around it. */
  session?: SessionInfo | null | undefined
  renderPage?: SystemApi['renderPage']
  saveFile?: SystemApi['saveFile']
}

/** Shows a screen live in whatever space it is given, with the popups that open over it. */
export function ScreenStage(props: ScreenStageProps) {
  return (
    <LiveSystem {...props} screenId={props.screen.id}>
      {(project, handlers) => <StageArea {...props} project={project} handlers={handlers} />}
    </LiveSystem>
  )
}

function StageArea(props: ScreenStageProps & { handlers: StageHandlers }) {
  const { project, screen, handlers, vars, padding = 0, className, layout: choice = 'auto', onLayout } = props
  const area = useRef<HTMLDivElement>(null)
  const { w, h } = useInnerSize(area, padding)
  const layout = useMemo(
    () => layoutStage(project, screen, choice, { w, h }),
    [project, screen, choice, w, h],
  )
  useLayoutReport(layout.report, onLayout)

  const { report, frame, letterbox, offset, scale, scroll } = layout
  const isScrolled = report.mode === 'scroll'
  const staged = (
    <StagedScreen
      // A new key for each screen, so that another one starts without popups.
      key={screen.id}
      project={project}
      screen={layout.screen}
      vars={vars}
      handlers={handlers}
      spare={layout.spare}
      transform={`translate(${isScrolled ? 0 : offset.x}px, ${isScrolled ? 0 : offset.y}px) scale(${scale.x}, ${scale.y})`}
    />
  )
  return (
    <div
      ref={area}
      className={classes('hmi-stage', `scale-${report.mode}`, className)}
      data-layout={report.layout}
      data-scale-mode={report.mode}
      data-anchor={layout.anchor}
      data-theme={project.settings.theme}
    >
      <div
        className="hmi-stage-frame"
        style={{
          width: frame.w,
          height: frame.h,
          background: letterbox,
          // In other modes, the stage cuts off popups that lay beside the screen.
          ...(scroll && {
            overflowX: scroll.x ? 'auto' : 'hidden',
            overflowY: scroll.y ? 'auto' : 'hidden',
          }),
        }}
      >
        {isScrolled ? (
          <div
            style={{
              width: report.width * scale.x,
              height: report.height * scale.y,
              marginLeft: offset.x,
              marginTop: offset.y,
            }}
          >
            {staged}
          </div>
        ) : (
          staged
        )}
      </div>
    </div>
  )
}

function useInnerSize(area: RefObject<HTMLDivElement | null>, padding: number): Size {
  const [size, setSize] = useState<Size>({ w: 0, h: 0 })
  useLayoutEffect(() => {
    const box = area.current!
    const measure = () => {
      const inner = (side: number) => Math.max(0, side - 2 * padding)
      setSize({ w: inner(box.clientWidth), h: inner(box.clientHeight) })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box)
    return () => observer.disconnect()
  }, [area, padding])
  return size
}

function useLayoutReport(report: LayoutReport, onLayout: ScreenStageProps['onLayout']): void {
  const { layout, width, height, scale, mode } = report
  // biome-ignore lint/correctness/useExhaustiveDependencies: told when the layout changes, not with each drawing
  useEffect(() => onLayout?.(report), [layout, width, height, scale, mode])
}

interface StagedScreenProps {
  project: Project
  screen: Screen
  vars: VarValues | undefined
  handlers: StageHandlers
  spare: StageLayout['spare']
  transform: string
}

function StagedScreen({ project, screen, vars, handlers, spare, transform }: StagedScreenProps) {
  const [popups, setPopups] = useState<PopupStack>([])
  const [{ width, height }, setSize] = useState(screen)
  if (width !== screen.width || height !== screen.height) {
    setSize(screen)
    setPopups((stack) => followStage(stack, { width, height }, screen))
  }
  const box = useRef<HTMLDivElement>(null)
  const slot = useContext(AroundSlot)
  const system = useSystem()
  const defaults = useMemo(() => projectVarDefaults(project), [project])
  const modal = topmostModal(popups)
  const layerOf = (popup: Popup) => popups.indexOf(popup) + 1
  const screenOf = (screenId: string) => project.screens.find(({ id }) => id === screenId)
  // A new project may no longer have the screen of an open popup, nor a new user the right to see it.
  const left = popups.filter(({ screenId }) => {
    const popup = screenOf(screenId)
    return popup && maySee(system, popup)
  })
  if (left.length < popups.length) setPopups(left)

  const open = (screenId: string, params?: ParamValues) => {
    const popup = screenOf(screenId)
    if (!popup) return
    if (!maySee(system, popup)) {
      toast('warn', 'Not permitted', 'Your role cannot open this screen.')
      return
    }
    // In a narrower slot the popup would be cut, and its "Close" button out of reach.
    if (slot !== undefined && slot !== MAIN_SLOT && popup.width > screen.width) {
      mainStage()?.popups?.open(screenId, params)
      return
    }
    const sight = sightOf(box.current!)
    setPopups((stack) => openPopup(stack, sight, popup, params))
  }
  const close = (key: number) => setPopups((stack) => closePopup(stack, key))
  const closeAll = () => setPopups([])
  const api = { open, close: () => setPopups((stack) => stack.slice(0, -1)), closeAll }
  const navigate = (screenId: string) => {
    if (screenOf(screenId)?.kind === 'popup') {
      open(screenId)
      return
    }
    closeAll()
    handlers.navigate(screenId)
  }
  useEscape(popups.length > 0, api.close)
  useOpenStage({
    slot,
    popups,
    screen: { project, popups: api, system, navigate, runSystemAction: handlers.run },
  })

  const views = { project, vars: vars ?? defaults, onNavigate: navigate, onSystemAction: handlers.run }
  return (
    <div
      ref={box}
      className="hmi-stage-screen"
      style={{ width: screen.width, height: screen.height, transform }}
    >
      <div className="below" inert={modal !== undefined}>
        <PopupContext value={api}>
          <ScreenView {...views} mode="live" screen={screen} />
        </PopupContext>
      </div>
      {modal && (
        <Backdrop
          popup={modal}
          screen={screenOf(modal.screenId)}
          layer={layerOf(modal)}
          spare={spare}
          close={close}
        />
      )}
      {/* Drawn in the order of opening: an element that changes its place in the document loses the press that has
          raised the popup. */}
      {popups
        .toSorted((a, b) => a.key - b.key)
        .map((popup) => {
          const shown = screenOf(popup.screenId)
          return (
            shown && (
              <PopupWindow
                {...views}
                key={popup.key}
                popup={popup}
                screen={shown}
                layer={layerOf(popup)}
                inert={modal !== undefined && layerOf(popup) < layerOf(modal)}
                api={{ open, close: () => close(popup.key), closeAll }}
                onMove={(place) =>
                  setPopups((stack) =>
                    movePopup(stack, screen, { key: popup.key, width: shown.width, ...place }),
                  )
                }
                onFocus={() => setPopups((stack) => raisePopup(stack, popup.key))}
              />
            )
          )
        })}
    </div>
  )
}

/** The part of a screen that can be seen, within the window and the frames of all stages around it. */
function sightOf(box: HTMLElement): Sight {
  const drawn = box.getBoundingClientRect()
  const edges = [drawn, new DOMRect(0, 0, innerWidth, innerHeight)]
  let frame = box.closest('.hmi-stage-frame')
  while (frame) {
    edges.push(frame.getBoundingClientRect())
    frame = frame.parentElement!.closest('.hmi-stage-frame')
  }
  const left = Math.max(...edges.map((edge) => edge.left))
  const top = Math.max(...edges.map((edge) => edge.top))
  const right = Math.min(...edges.map((edge) => edge.right))
  const bottom = Math.min(...edges.map((edge) => edge.bottom))
  const [scaleX, scaleY] = [drawn.width / box.offsetWidth, drawn.height / box.offsetHeight]
  return {
    x: Math.round((left - drawn.left) / scaleX),
    y: Math.round((top - drawn.top) / scaleY),
    width: Math.round((right - left) / scaleX),
    height: Math.round((bottom - top) / scaleY),
  }
}

interface BackdropProps {
  popup: Popup
  screen: Screen | undefined
  layer: number
  spare: StageLayout['spare']
  close(key: number): void
}

/**
 * Covers the whole stage behind a popup. Closes it only on a whole click: if it closed on the press, the rest of the
 * click would reach the button behind.
 */
function Backdrop({ popup, screen, layer, spare, close }: BackdropProps) {
  const onClick = screen?.popup?.closeOnBackdrop === false ? undefined : () => close(popup.key)
  const { top, right, bottom, left } = spare
  const style = { zIndex: layer, top: -top, right: -right, bottom: -bottom, left: -left }
  // biome-ignore lint/a11y: Escape does the same for the keyboard
  return <div className="hmi-backdrop" style={style} onClick={onClick} />
}

/** Closes by Escape, unless a dialog or a field has used the key. */
function useEscape(isActive: boolean, close: () => void): void {
  const latest = useRef(close)
  useEffect(() => {
    latest.current = close
  })
  useEffect(() => {
    if (!isActive) return
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      latest.current()
    }
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [isActive])
}
