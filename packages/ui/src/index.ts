/** The plain controls that screens, pages and console share. Their look is in `styles`. */

export * from './buttons.tsx'
export { classes } from './classes.ts'
export * from './confirm-dialog.tsx'
export * from './dialog.tsx'
export * from './fields.tsx'
export * from './focus-return.ts'
export * from './logo-mark.tsx'
export {
  answerNoPress,
  answerPress,
  FINGER_PX,
  noteSwap,
  pressedPlace,
  SETTLING_MS,
} from './meant-presses.ts'
export * from './number-entry.ts'
export * from './number-input.tsx'
export * from './presses.ts'
export * from './rows-in-view.ts'
export * from './theme.ts'
export * from './toast-store.ts'
export * from './toaster.tsx'
