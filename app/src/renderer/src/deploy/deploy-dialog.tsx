import type { DeployResult, Inspect } from '@zelmora/plugin-api'
import type { EngineClient } from '@zelmora/widgets'
import { createContext, type ReactNode } from 'react'
import type { OpenedFile } from './deploy-files.ts'

export interface DeployApi {
  open(file: OpenedFile): Promise<void>
  pick(): Promise<void>
}

export const DeployCtx = createContext<DeployApi | null>(null)

export interface DeployFlowOptions {
  client: EngineClient
  /** Whether this session may see the dialog: an engineer, or anyone on a fresh station. */
  allowed: boolean
  runningSite?: string | undefined
  hostname?: string | undefined
  onDeployed(result: Partial<DeployResult>, info: Inspect): void
  onCancelled(): void
}

const API: DeployApi = { open: async () => {}, pick: async () => {} }

export function useDeployFlow(_: DeployFlowOptions): { api: DeployApi; element: ReactNode } {
  return { api: API, element: null }
}
