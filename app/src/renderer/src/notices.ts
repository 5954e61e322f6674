import { type Project, TOAST_CORNERS, type ToastCorner } from '@zelmora/project-schema'
import { dismissToast, type ToastKind, type ToastOptions, toast } from '@zelmora/ui'
import type { RuntimeNotice } from '../../shared/host-api.ts'

/** The notices that the window has shown since it was opened, and who gets to see them. */

type NoticeAudience = 'all' | 'engineer'

export interface Notice {
  /** 1 for the first one, one more for each. */
  id: number
  /** Milliseconds since 1970. */
  ts: number
  kind: ToastKind
  title: string
  desc?: string | undefined
  audience: NoticeAudience
}

const MAX_LOG = 200

/** Newest first. */
export let noticeLog: readonly Notice[] = []
let lastId = 0
let isEngineer = false
const engineerToasts = new Set<number>()
let lastingToast: number | undefined
const listeners = new Set<() => void>()

/** Logs a notice, and shows it to those whom it concerns. Answers the toast, if there is one. */
export function notify(
  kind: ToastKind,
  title: string,
  desc?: string,
  audience: NoticeAudience = 'all',
  options?: ToastOptions,
): number | undefined {
  lastId += 1
  const notice = { id: lastId, ts: Date.now(), kind, title, ...(desc !== undefined && { desc }), audience }
  noticeLog = [notice, ...noticeLog].slice(0, MAX_LOG)
  for (const changed of [...listeners]) changed()
  if (audience === 'engineer' && !isEngineer) return undefined
  const shown = toast(kind, title, desc, options)
  if (audience === 'engineer') engineerToasts.add(shown)
  return shown
}

/** Shows a notice in place of the previous one, or with `null` only removes that. */
export function showLastingNotice(notice: RuntimeNotice | null): void {
  if (lastingToast !== undefined) dismissToast(lastingToast)
  lastingToast = notice
    ? notify(notice.kind, notice.title, notice.desc, 'all', { durationMs: Number.POSITIVE_INFINITY })
    : undefined
}

export function engNotice(kind: ToastKind, title: string, desc?: string): void {
  notify(kind, title, desc, 'engineer')
}

/** Tells whether an engineer is signed in. Whoever takes over the panel does not see what the engineer was told. */
export function setNoticeAudience(hasEngineer: boolean): void {
  isEngineer = hasEngineer
  if (hasEngineer) return
  for (const id of engineerToasts) dismissToast(id)
  engineerToasts.clear()
}

/** Calls `changed` after every change of the log. Answers a function that ends this. */
export function onNotices(changed: () => void): () => void {
  listeners.add(changed)
  return () => {
    listeners.delete(changed)
  }
}

const DEFAULT_TOAST_POSITION: ToastCorner = 'bottom-right'

export function toastCornerOf(settings?: Partial<Project['settings']>): ToastCorner {
  const wanted = settings?.runtime?.toastCorner
  return TOAST_CORNERS.find((corner) => corner === wanted) ?? DEFAULT_TOAST_POSITION
}
