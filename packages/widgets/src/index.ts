/** What the window is built from above the control kit: the engine's client, screens and their widgets. */

export * from './engine/engine-client.ts'
export * from './engine/engine-gate.tsx'
export * from './engine/engine-hooks.ts'
export * from './engine/override-table.ts'
export * from './engine/web-socket-transport.ts'
export * from './engine/window-port.ts'
export * from './navigation/history.ts'
export * from './navigation/hotkeys-and-gesture.ts'
export * from './navigation/screen-access.ts'
export { withLegacyFrame } from './stage/classic-frame.ts'
export * from './stage/screen-stage.tsx'
export type { LayoutReport } from './stage/stage-layout.ts'
export * from './system-api.ts'
export * from './values/quality-overlay.tsx'
export {
  decimalsOf,
  fmtValue,
  formatNumber,
  qualityMark,
  shownAlarmMessage,
  stateName,
  ungrouped,
  withUnits,
} from './values/value-format.ts'
export type * from './widget-context.ts'
export { SHELVE_CHOICES, SHELVE_DEFAULT_MINUTES, shelveReady } from './widgets/alarms/alarm-rows.ts'
export { useHeldOrder } from './widgets/alarms/held-order.ts'
export { useMovedRows } from './widgets/alarms/moved-rows.ts'
export { ShelvedNote } from './widgets/alarms/shelved-note.tsx'
export { useAlarmDoubt } from './widgets/alarms/unknown-alarms.ts'
export { OnScreenKeyboard } from './widgets/keyboard.tsx'
export { LoginFormView } from './widgets/login-form.tsx'
export { AlarmShape } from './widgets/shared/frames.tsx'
export * from './widgets/trend/chart.ts'
export * from './widgets/trend/readout.ts'
export { alignCourses, recordedCourse } from './widgets/trend/trend-data.ts'
export { heldRegistry } from './writes/held-buttons.ts'
export { failureOf, readCurrent, toggledValue, UNKNOWN_TOGGLE } from './writes/write-intents.ts'
export { changedMeaning } from './writes/write-refusals.ts'
