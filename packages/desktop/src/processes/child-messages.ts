/** Messages between the main process and a child of the platform. */

export type MessageToChild =
  { type: 'message'; data: unknown } | { type: 'port'; link: number; data: unknown } | PortMessage

export type MessageFromChild = { type: 'message'; data: unknown } | PortMessage

export type PortMessage = { type: 'frame'; link: number; text: string } | { type: 'portClosed'; link: number }
