/*
 * Draws one screen of a project as nested element boxes and connects it to the operator's
 * pointers, keys and dialogs. A render turns the props into a plan, hands it to a ShownScreen that
 * outlives single renders, and draws the boxes from the plan's tree. Another screen id, mode or
 * client brings a new ShownScreen; other changes are copied into the present one during render.
 * Layout effects then start and refresh it, and stop it with a reason at the end. Records with
 * unchanged content keep their identity, which spares new plans and new drawing.
 */
import {
  type Action,
  type Project,
  projectInLanguage,
  type Screen,
  type VarValues,
} from '@zelmora/project-schema'
import { classes, toast } from '@zelmora/ui'
import {
  type CSSProperties,
  type ReactNode,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import type { EngineClient } from '../engine/engine-client.ts'
import { useEngine, useEvent } from '../engine/engine-hooks.ts'
import { useSystem } from '../system-api.ts'
import { WIDGET_MAP } from '../widgets/registry.ts'
import { ScreenOverlay, screenEmbed } from '../widgets/shared/frames.tsx'
import { activeLocale } from '../widgets/shared/texts.ts'
import { heldRegistry } from '../writes/held-buttons.ts'
import { sessionRights } from '../writes/write-refusals.ts'
import { canHold, ElementBox, HoldingElementBox, type ScreenScene } from './element-box.tsx'
import type { OperatedScreen } from './input/operated-screen.ts'
import type { ScreenOperator } from './input/screen-operator.ts'
import { Keypad } from './keypad.tsx'
import { usePopups } from './popup-context.ts'
import { kept } from './same-content.ts'
import { type PlannedNode, planScreen, type ScreenPlan } from './screen-plan.ts'
import { isHeldDown, ScreenPointers } from './screen-pointers.ts'
import { ShownScreen } from './shown-screen.ts'
import { useSwappedElements } from './swapped-elements.ts'
import { canvasMeasureText, measureInFont } from './text-measure.ts'
import { Confirm } from './write-confirmation.tsx'

interface ScreenViewProps {
  project: Project
  screen: Screen
  mode: 'live' | 'design'
  /** Carries out a navigation in the main slot. */
  onNavigate?: ((screenId: string) => void) | undefined
  /** Carries out navigation in other slots, and actions for the session, the console, the theme and the language. */
  onSystemAction?: ((action: Action) => void) | undefined
  /**
   * Compared by identity in `usePlan`, so a caller that passes a new function on each render
   * causes a new plan each time.
   */
  assetUrl?: ((assetId: string) => string | undefined) | undefined
  /** Whether each element shows the sources of its bindings, in design mode. */
  showHints?: boolean | undefined
  className?: string | undefined
  style?: CSSProperties | undefined
  /** The parameters of a popup or a faceplate. */
  params?: VarValues | undefined
  vars?: VarValues | undefined
  /** Set while a parameter's value is not known yet, and its default stands for it. */
  isWaiting?: boolean | undefined
}

/** One screen of the project, drawn from live values and ready for the operator. */
export function ScreenView(props: ScreenViewProps) {
  const { screen, mode, showHints = false, isWaiting = false, className, style } = props
  const engine = useEngine()
  // Null in design mode even when there is an engine, so that a screen being designed has no
  // session and no registry of held buttons.
  const client = mode === 'live' ? engine : null
  const session = useEvent('session', ({ session }) => session, null)
  const system = useSystem()
  const locale = system?.locale ?? activeLocale(props.project)
  const project = projectInLanguage(props.project, locale)
  const popups = usePopups()
  const fonts = useSyncExternalStore(followFonts, loadedFonts)
  const plan = usePlan({ ...props, project }, fonts)
  const box = useRef<HTMLDivElement>(null)
  const [overlay, setOverlay] = useState<HTMLElement | null>(null)

  // `rights` and `isShown` are left out because this record is copied over `shown.screen` on every
  // render, which would put their starting values back.
  const operated: Omit<OperatedScreen, 'rights' | 'isShown'> = {
    screenId: screen.id,
    mode,
    project,
    client,
    holds: client && heldRegistry(client),
    locale,
    popups,
    system,
    isWaiting,
    tag: plan.tag,
    notify: toast,
    navigate: props.onNavigate,
    runSystemAction: props.onSystemAction,
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: everything else is kept up to date below
  const shown = useMemo(
    () => new ShownScreen(plan, { ...operated, rights: sessionRights(client?.session), isShown: false }),
    [screen.id, mode, client],
  )
  Object.assign(shown.screen, operated)
  // Must come before the boxes are drawn, since they belong to the new plan. `replan` only marks
  // the elements that stay; a later `update` works out their states.
  if (shown.live.plan !== plan) shown.live.replan(plan)
  if (operated.holds) operated.holds.notify = toast

  // Written on every render, so that the cleanup below, which still sees the values of its own
  // render, can compare them with the newest ones.
  const latest = useRef<{ id: string; client: EngineClient | null }>(null)
  latest.current = { id: screen.id, client }
  const pointers = useMemo(() => new ScreenPointers(shown, box), [shown])
  // Stands before the effect that refreshes, because React runs the effects of a component in
  // their order: `start` comes first.
  useLayoutEffect(() => {
    const stopListening = mode === 'live' ? pointers.listen() : undefined
    shown.start()
    return () => {
      stopListening?.()
      const now = latest.current!
      // When screen A gives way to B, the render has already stored B while `shown` still holds A,
      // so the reason is 'screen'. On unmounting no render comes first, both ids are A, and the
      // reason is 'unmount'. A changed client takes precedence over both.
      const isReplaced = now.id !== shown.screen.screenId
      shown.stop(now.client !== client ? 'client' : isReplaced ? 'screen' : 'unmount')
    }
  }, [shown, pointers, mode, client])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the elements' states depend on besides live values
  useLayoutEffect(() => shown.refresh(), [shown, plan, session, client?.session, isWaiting])

  useSwappedElements(plan, box)

  // A new plan can bring an equal but new record of variables. Without this, the scene would
  // change with it and every box would be drawn again.
  const vars = useKept(plan.vars)
  const user = client?.session?.user ?? null
  // biome-ignore lint/correctness/useExhaustiveDependencies: texts are fitted again with new fonts
  const scene = useMemo(
    () => ({ shown, project, locale, vars, user, showHints }),
    [shown, project, locale, vars, user, showHints, fonts],
  )
  // While scene and plan stay the same, React gets the very same elements and can skip them, for
  // instance when only `overlay` is set.
  const elements = useMemo(() => drawPlan(scene, plan), [scene, plan])
  return (
    <div
      ref={box}
      className={classes('hmi-screen', className)}
      data-theme={project.settings.theme}
      style={{ ...plan.css, ...style }}
      {...(mode === 'live' && {
        onPointerDown: pointers.onPointerDown,
        onClick: pointers.onClick,
        onKeyDown: pointers.onKeyDown,
        onBlur: pointers.onBlur,
        onContextMenu: pointers.onContextMenu,
        onDragStart: pointers.onContextMenu,
      })}
    >
      <ScreenOverlay value={overlay}>{elements}</ScreenOverlay>
      <div ref={setOverlay} className="hmi-screen-overlay" />
      <ScreenDialogs operator={shown.operator} locale={locale} />
    </div>
  )
}

// Gives the shared frames module the view at run time. This module imports that one, so an import
// in the other direction would close a circle.
screenEmbed.View = ScreenView

function drawPlan(scene: ScreenScene, { tree, elements }: ScreenPlan): ReactNode {
  // Holds records, not ids. The lookup by `planned` below works because the plan's tree and its
  // list share the same records.
  const held = new Set(elements.filter(({ el }) => isHeldDown(el)))
  // A click area gets its touches through the elements that are drawn in its instance.
  const areas = [...held].filter(({ el }) => el.hotspot).map(({ id }) => id.replace('#hit', '/'))
  const draw = ({ planned, children }: PlannedNode): ReactNode => {
    const { id, el } = planned
    const Box = canHold(el) ? HoldingElementBox : ElementBox
    // For an area `pump#hit` the prefix is `pump/`: it matches `pump/body` but, thanks to the
    // slash, not `pump2/body`.
    const keepsTouch = held.has(planned) || areas.some((area) => id.startsWith(area))
    return (
      <Box key={id} scene={scene} planned={planned} keepsTouch={keepsTouch}>
        {children.length > 0 ? children.map(draw) : undefined}
      </Box>
    )
  }
  return tree.map(draw)
}

/**
 * The plan of the screen. It is made again only for a new project, size or parameters; elements that stay the same keep
 * their records.
 */
function usePlan({ project, screen, mode, assetUrl, ...inputs }: ScreenViewProps, fonts: number): ScreenPlan {
  // The last plan goes into the next `planScreen`, which takes over its unchanged records.
  const last = useRef<ScreenPlan>(undefined)
  const params = useKept(inputs.params)
  const vars = useKept(inputs.vars)
  // biome-ignore lint/correctness/useExhaustiveDependencies: texts that give elements their size are measured again with new fonts
  return useMemo(() => {
    // Has to precede the planning, which is given `canvasMeasureText` without a font family.
    measureInFont(project.styles?.typography?.fontFamily)
    last.current = planScreen(
      {
        project,
        screen,
        mode,
        params,
        vars,
        assetUrl,
        measureText: canvasMeasureText,
        definitionOf: (type) => WIDGET_MAP.get(type),
      },
      last.current,
    )
    return last.current
  }, [project, screen, mode, params, vars, assetUrl, fonts])
}

/**
 * Answers the earlier value as long as the content is equal: after `{ a: 1 }`, a new `{ a: 1 }`
 * yields the first record, and `{ a: 2 }` takes its place.
 */
function useKept<Value>(value: Value): Value {
  const last = useRef(value)
  last.current = kept(last.current, value)
  return last.current
}

function followFonts(changed: () => void): () => void {
  document.fonts.addEventListener('loadingdone', changed)
  return () => document.fonts.removeEventListener('loadingdone', changed)
}

/**
 * A number suits as a snapshot, since React compares snapshots by identity and a new array would
 * differ each time. Going from 2 loaded fonts to 3 measures the texts again; an event that leaves
 * the count at 3 does nothing.
 */
function loadedFonts(): number {
  return [...document.fonts].filter(({ status }) => status === 'loaded').length
}

interface ScreenDialogsProps {
  operator: ScreenOperator
  locale: string
}

/**
 * Subscribes here rather than in `ScreenView`, so that opening or closing a dialog renders only
 * the dialogs. The number in each key gives every request a freshly mounted dialog without the
 * state of the one before. A confirmation is answered with the lines that were shown, a refusal
 * with `undefined`.
 */
function ScreenDialogs({ operator: { keypads, confirmations }, locale }: ScreenDialogsProps) {
  // React calls both functions without their object, so they must not depend on being called as
  // methods.
  const keypad = useSyncExternalStore(keypads.subscribe, keypads.shown)
  const confirmation = useSyncExternalStore(confirmations.subscribe, confirmations.shown)
  return (
    <>
      {keypad && (
        <Keypad
          key={`keypad ${keypad.number}`}
          request={keypad.request}
          locale={locale}
          isReplacement={keypad.isReplacement}
          onAnswer={(value) => keypads.answer(value)}
        />
      )}
      {confirmation && (
        <Confirm
          key={`confirmation ${confirmation.number}`}
          request={confirmation.request}
          onAnswer={(isConfirmed) =>
            confirmations.answer(isConfirmed ? confirmation.request.lines : undefined)
          }
        />
      )}
    </>
  )
}
