import { join } from 'node:path'
import { DEPLOYMENTS_DIR } from '@zelmora/basics/node'

export const PACKAGE_SUFFIX = '.zmproj'
/** Ends the name of a package until its project runs. */
export const STAGING_SUFFIX = '.staging'

export function deploymentPath(dataDir: string, file: string): string {
  return join(dataDir, DEPLOYMENTS_DIR, file)
}

export function stagingPath(dataDir: string, file: string): string {
  return deploymentPath(dataDir, file) + STAGING_SUFFIX
}

/** A time for file names. Sorted as texts, such names are in the order of their times. */
export function timeInFileName(ms: number): string {
  return new Date(ms).toISOString().replace(/[:.]/g, '-')
}
