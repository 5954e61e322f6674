import type { ParamValues } from '@zelmora/project-schema'
import { createContext, useContext } from 'react'

/** The popups of the stage around a screen. */
export interface PopupApi {
  open(screenId: string, params?: ParamValues): void
  /** Closes the popup that asks; on the stage's own screen the topmost one. */
  close(): void
  closeAll(): void
}

export const PopupContext = createContext<PopupApi | null>(null)

export function usePopups(): PopupApi | null {
  return useContext(PopupContext)
}
