export type ToastKind = 'ok' | 'err' | 'warn' | 'info'

export interface ToastOptions {
  action?: { label: string; onClick(): void } | undefined
  testId?: string | undefined
  durationMs?: number | undefined
}

interface Toast extends Omit<ToastOptions, 'durationMs'> {
  id: number
  kind: ToastKind
  title: string
  desc?: string | undefined
}

const MAX_SHOWN = 3

let toasts: readonly Toast[] = []
let lastId = 0
const listeners = new Set<() => void>()

/** The toasts that are shown, the oldest first. */
export const shownToasts = () => toasts

/** Shows a short notice and answers its id. */
export function toast(
  kind: ToastKind,
  title: string,
  desc?: string,
  { durationMs, ...options }: ToastOptions = {},
): number {
  lastId += 1
  const id = lastId
  show([...toasts, { id, kind, title, desc, ...options }].slice(-MAX_SHOWN))
  setTimeout(() => dismissToast(id), durationMs ?? usualDuration(kind, options))
  return id
}

function usualDuration(kind: ToastKind, { action }: ToastOptions): number {
  if (kind === 'err') return 8000
  return action ? 6000 : 4000
}

export function dismissToast(id: number): void {
  show(toasts.filter((shown) => shown.id !== id))
}

export function onToasts(changed: () => void): () => void {
  listeners.add(changed)
  return () => {
    listeners.delete(changed)
  }
}

function show(next: readonly Toast[]): void {
  toasts = next
  for (const changed of [...listeners]) changed()
}
