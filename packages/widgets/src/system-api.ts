import type { SessionInfo } from '@zelmora/plugin-api'
import type { Action, Permission, Project, Screen } from '@zelmora/project-schema'
import { createContext, type ReactNode, useContext } from 'react'

export const SYSTEM_PAGE_IDS = ['alarms', 'trends', 'recipes', 'reports', 'audit', 'users'] as const
export type SystemPageId = (typeof SYSTEM_PAGE_IDS)[number]

/** What screens and system widgets need beyond tag values. The shell provides it to everything it shows. */
export interface SystemApi {
  /** As shown: its `settings.theme` and `settings.locale` are the current ones. */
  project: Project
  /** `null` while it is not known. */
  session: SessionInfo | null
  can(permission: Permission): boolean
  theme: 'dark' | 'light'
  locale: string
  /** The site's name, when the host knows it. */
  site?: string | undefined
  /** The screen in a slot; without a name in "main". */
  current(slot?: string): string | undefined
  /** Runs a navigation or system action. */
  run(action: Action): void
  /** Answers the saved path, or `null` when nothing was saved. */
  saveFile?: ((name: string, content: string) => Promise<string | null>) | undefined
  /** Fails with the engine's sign-in error. A sign-in whose form is `gone` when the answer comes is undone. */
  login(username: string, password: string, gone?: AbortSignal): Promise<void>
  loginPin?: ((username: string, pin: string, gone?: AbortSignal) => Promise<void>) | undefined
  /** The live stage of the screen current in a slot. */
  renderSlot?: ((slot: string) => ReactNode) | undefined
  renderPage?: ((page: SystemPageId, props: Record<string, unknown>) => ReactNode) | undefined
}

export const SystemContext = createContext<SystemApi | null>(null)

export function useSystem(): SystemApi | null {
  return useContext(SystemContext)
}

/** Whether whoever is signed in may see a screen of any kind. Nobody is kept out where there is no system. */
export function maySee(
  system: SystemApi | null,
  { permission = 'view' }: Pick<Screen, 'permission'>,
): boolean {
  return system === null || system.can(permission)
}
