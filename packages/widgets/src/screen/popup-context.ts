import type { ParamValues } from '@zelmora/project-schema'
import { createContext, useContext } from 'react'

/** The popups of the stage around a screen. */
export interface PopupApi {
  open(screenId: string, params?: ParamValues): void
  /** Closes the popup that calls this. Called on the stage's own screen, it closes the topmost popup. */
  close(): void
  closeAll(): void
}

export const PopupContext = createContext<PopupApi | null>(null)

export function usePopups(): PopupApi | null {
  return useContext(PopupContext)
}
