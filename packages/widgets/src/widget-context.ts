import type { TagValue, Vqt } from '@zelmora/plugin-api'
import type { Action, AlarmClass, Project, ResolvedElement, Tag } from '@zelmora/project-schema'
import type { EngineClient, HistoryPoint } from './engine/engine-client.ts'
import type { MarkedQuality } from './values/value-format.ts'
import type { Choice } from './writes/write-intents.ts'

/** The alarm that an element shows: the worst one of its tag. */
export interface AlarmBadge {
  /** 1 is the highest. */
  priority: number
  color: string
  shape: AlarmClass['shape']
  acked: boolean
  active: boolean
  tag: string
  alarmId: string
  message: string
  value: TagValue
}

/** The limits of what the operator may enter. */
export interface KeypadLimits {
  min?: number | undefined
  max?: number | undefined
  /** True where the tag holds whole numbers only: it would round a "1,500" that was meant as 1500 to 2. */
  isWhole?: boolean | undefined
}

/** All that a widget is drawn from. Its drawing is a component of its own, so it may use hooks. */
export interface WidgetCtx {
  /** "design": the canvas of the project editor, without an engine; samples are shown and nothing can be operated. */
  mode: 'live' | 'design'
  /** The element with the size to draw in. Where the content is scaled, that is the size before scaling. */
  el: ResolvedElement
  /** Present only where the content is scaled. */
  contentScale?: number | undefined
  /** The present value of each binding; absent until one is known. */
  b: Record<string, Vqt | undefined>
  /** The tag of each binding that names one. */
  bTag: Record<string, string | undefined>
  tag(name: string | undefined): Tag | undefined
  alarm?: AlarmBadge | undefined
  /** The mark of the element: the worst of all that it shows. */
  quality?: MarkedQuality | undefined
  /** Runs the given actions, or else those of a click on the element. */
  run(actions?: Action[]): void
  /**
   * Writes a value; answers whether the engine has accepted it. Refusals are shown, and confirmations asked for, in the
   * words of the choices. The write is refused when the tag is no longer as it was in this context. So an entry that
   * takes its time is written by the context in which it began.
   */
  write(tag: string, value: TagValue, choices?: readonly Choice[]): Promise<boolean>
  canOperate: boolean
  /** Who is signed in. What one user has typed and not entered is not for the next. */
  user: string | null
  /** The latest samples of a tag as numbers, the oldest first. */
  history(tag: string | undefined): readonly HistoryPoint[]
  client: EngineClient | null
  project: Project
  screenId: string
  vars: Record<string, unknown>
  locale?: string | undefined
  openKeypad(tag: string, limits?: KeypadLimits): void
  textScale: number
}
