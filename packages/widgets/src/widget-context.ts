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

/** What the operator may enter. */
export interface KeypadLimits {
  min?: number | undefined
  max?: number | undefined
}

/** All that a widget is drawn from. Its drawing is a component of its own, so it may use hooks. */
export interface WidgetCtx {
  /** "design": the canvas of the project editor, without an engine; samples are shown and nothing can be operated. */
  mode: 'live' | 'design'
  /** With the size to draw in: where the content is scaled, the size before scaling. */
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
  /** Without actions: those that a click on the element runs. */
  run(actions?: Action[]): void
  /**
   * True when the engine accepted the write. Refusals are shown, confirmations asked for, in the words of the choices.
   * Refused where the tag is no longer as it was in this context: an entry that takes its time is written by the one in
   * which it began.
   */
  write(tag: string, value: TagValue, choices?: readonly Choice[]): Promise<boolean>
  canOperate: boolean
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
