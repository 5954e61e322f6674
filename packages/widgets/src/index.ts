/** What the window is built from above the control kit: the engine's client, screens and their widgets. */

export * from './engine/engine-client.ts'
export * from './engine/engine-gate.tsx'
export * from './engine/engine-hooks.ts'
export * from './engine/override-table.ts'
export * from './engine/web-socket-transport.ts'
export * from './engine/window-port.ts'
