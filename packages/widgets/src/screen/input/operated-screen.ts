import type { Action, OperatorRights, Project, Tag } from '@zelmora/project-schema'
import type { EngineClient } from '../../engine/engine-client.ts'
import type { SystemApi } from '../../system-api.ts'
import type { ClientHolds, Notify } from '../../writes/held-buttons.ts'
import type { WriteOrigin } from '../../writes/write-intents.ts'
import type { PopupApi } from '../popup-context.ts'

/** What operating a screen takes from the view that shows it. The view keeps it up to date. */
export interface OperatedScreen {
  screenId: string
  mode: 'live' | 'design'
  project: Project
  client: EngineClient | null
  holds: ClientHolds | null
  rights: OperatorRights
  /** The language of the numbers in a confirmation. */
  locale?: string | undefined
  popups: PopupApi | null
  system: SystemApi | null
  /** Set while the machine is not known for which the screen stands: it then does nothing by itself. */
  isWaiting: boolean
  /** False once the view has gone. Lists of actions that it has begun still run on. */
  isShown: boolean
  tag(name: string | undefined): Tag | undefined
  notify: Notify
  navigate?: ((screenId: string) => void) | undefined
  /** Carries out navigation in other slots, sign-in, theme and language. */
  runSystemAction?: ((action: Action) => void) | undefined
}

export function originOf({ screenId }: OperatedScreen, element: { id: string } | undefined): WriteOrigin {
  return element ? { screenId, elementId: element.id } : { screenId }
}
