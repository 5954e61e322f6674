import type { SessionInfo } from '@zelmora/plugin-api'
import type { Action, Permission, Project, Screen } from '@zelmora/project-schema'
import { createContext, type ReactNode, useContext } from 'react'

export const SYSTEM_PAGE_IDS = ['alarms', 'trends', 'recipes', 'reports', 'audit', 'users'] as const
export type SystemPageId = (typeof SYSTEM_PAGE_IDS)[number]

/** All that screens and system widgets need beyond tag values. The shell provides it to everything that it shows. */
export interface SystemApi {
  /** The project as it is shown: `settings.theme` and `settings.locale` are the current ones. */
  project: Project
  /** `null` while it is not known. */
  session: SessionInfo | null
  can(permission: Permission): boolean
  theme: 'dark' | 'light'
  locale: string
  /** The site's name, when the host knows it. */
  site?: string | undefined
  /** The id of the screen in a slot; without a name, in the slot "main". */
  current(slot?: string): string | undefined
  /** Runs a navigation or system action. */
  run(action: Action): void
  /** Answers the saved path, or `null` when nothing was saved. */
  saveFile?: ((name: string, content: string) => Promise<string | null>) | undefined
  /**
   * Signs a user in; fails with the engine's sign-in error. If the form is `gone` when the answer comes, the sign-in is
   * undone.
   */
  login(username: string, password: string, gone?: AbortSignal): Promise<void>
  loginPin?: ((username: string, pin: string, gone?: AbortSignal) => Promise<void>) | undefined
  /** Draws the live stage of a slot's current screen. */
  renderSlot?: ((slot: string) => ReactNode) | undefined
  renderPage?: ((page: SystemPageId, props: Record<string, unknown>) => ReactNode) | undefined
}

export const SystemContext = createContext<SystemApi | null>(null)

export function useSystem(): SystemApi | null {
  return useContext(SystemContext)
}

/** Whether the session may see a screen of any kind. Without a system interface, every screen can be seen. */
export function maySee(
  system: SystemApi | null,
  { permission = 'view' }: Pick<Screen, 'permission'>,
): boolean {
  return system === null || system.can(permission)
}
