import type { KeyPattern } from './key-patterns.ts'

/**
 * Between page and main process run texts "<link>:<text>", each link of its own. Link 0 carries these messages as JSON,
 * the others the frames of one port.
 */

/** What the browser gives the page to send with, gone before the page's own scripts run. */
export const SEND_BINDING = '__desktopSend'
/** What the main process takes the page's receiver from, once. */
export const RECEIVER = '__desktopReceive'

export type MessageToHost =
  | { type: 'invoke'; id: number; channel: string; payload: unknown }
  | { type: 'send'; channel: string; payload: unknown }
  | { type: 'portClosed'; link: number }
  | { type: 'accelerator'; index: number }

export type MessageToPage =
  | { type: 'reply'; id: number; result?: unknown; error?: string }
  | { type: 'message'; channel: string; payload: unknown }
  | { type: 'port'; channel: string; link: number }
  | { type: 'portClosed'; link: number }
  | ({ type: 'guard' } & PageGuard)

/** What the window asks of its page, whatever that shows. */
export interface PageGuard {
  /** Reach neither the page nor the browser. */
  swallowed: KeyPattern[]
  /** Reach the page, and the main process by their index. */
  accelerators: KeyPattern[]
  /** In pixels; a smaller window scrolls. */
  minWidth: number
  minHeight: number
}

/** Stands in a reply for bytes, which the page fetches in parts and reads as base64 text. */
export interface FetchedBytes {
  $fetch: string
  parts: number
}
