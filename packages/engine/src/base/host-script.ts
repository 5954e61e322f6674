import { join } from 'node:path'

/** The script of a host process, which the build puts beside the engine's own. Empty when that place is unknown. */
export function hostScript(name: 'driver-host.cjs' | 'db-host.cjs'): string {
  const folder: string | undefined = import.meta.dirname
  return folder ? join(folder, name) : ''
}
