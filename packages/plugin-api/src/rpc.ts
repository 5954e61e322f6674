/** Frames between a client and the engine. Every parameter and result is JSON-compatible. */
export interface RpcRequest {
  id: number | string
  method: string
  params?: Record<string, unknown> | null
  /** Sent by a timer, not by a person: it does not count as activity and so does not extend a sign-in. */
  background?: boolean
}

export type RpcReply =
  | { id: RpcRequest['id']; result: unknown }
  | { id: RpcRequest['id']; error: { code: string; message: string } }

/** A client tells an event from a reply by the field `event`. */
export interface EngineEvent {
  event: string
  data: unknown
}
