import type { KeyPattern } from './key-patterns.ts'

/**
 * Page and main process send each other texts "<link>:<text>". Link 0 carries the messages below as JSON, each other
 * link the frames of one port.
 */

/**
 * The function by which the page sends. The browser puts it there, and it is removed before the page's own scripts run.
 */
export const SEND_BINDING = '__desktopSend'
/** The name under which the page leaves its receiving function, until the main process takes it. */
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

/** What the window asks of every page that it shows. */
export interface PageGuard {
  /** Keys that reach neither the page nor the browser. */
  swallowed: KeyPattern[]
  /** Keys that reach the page, and the main process by their index. */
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
