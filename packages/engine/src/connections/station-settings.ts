import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { DriverItem } from '@zelmora/plugin-api'
import { type Connection, connectionSecretRef } from '@zelmora/project-schema'
import { hostScript } from '../base/host-script.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { SecretStore } from '../keys/password-store.ts'
import { DriverProc, type DriverProcess } from './driver-process.ts'

export interface StationSettingsParts {
  options: Pick<EngineOptions, 'dataDir' | 'driverFactory' | 'driverHostPath'>
  keys: { secrets: Pick<SecretStore, 'get'> }
}

/** Makes the supervisor of a connection, not yet started, with the settings that only this station knows. */
export function createDriver(
  parts: StationSettingsParts,
  connection: Connection,
  items: DriverItem[],
): DriverProcess {
  const { driverFactory = (...given) => new DriverProc(...given) } = parts.options
  return driverFactory(connection, items, driverHostPath(parts.options), stationSettings(parts, connection))
}

/** The script that each driver process runs. */
export function driverHostPath({ driverHostPath }: Pick<EngineOptions, 'driverHostPath'>): string {
  return driverHostPath ?? hostScript('driver-host.cjs')
}

/** What a driver needs besides the settings in the project. */
export function stationSettings(
  { keys, options }: StationSettingsParts,
  connection: Connection,
): Record<string, unknown> {
  const ref = connectionSecretRef(connection)
  const password = ref === null ? undefined : keys.secrets.get(ref)
  return {
    ...(password !== undefined && { password }),
    ...(connection.driver === 'opcua' && {
      certificateFolder: join(options.dataDir, 'opcua'),
      ...knownFiles(options.dataDir, connection),
    }),
  }
}

/** What an OPC UA connection says when its server is not as before, and where the earlier state is remembered. */
const CHANGES_OF_SERVER = [
  ['BadCertificateUntrusted: the server certificate has changed', 'knownServerFile'],
  ['BadNamespacesChanged: ', 'knownNamespacesFile'],
] as const

/** Forgets what a server was like, where the connection has refused it for a change: the next start accepts it. */
export function acceptChangedServer(
  { options }: StationSettingsParts,
  connection: Connection,
  refusal = '',
): void {
  if (connection.driver !== 'opcua') return
  const files = knownFiles(options.dataDir, connection)
  for (const [cause, file] of CHANGES_OF_SERVER) {
    if (refusal.includes(cause)) rmSync(files[file], { force: true })
  }
}

function knownFiles(dataDir: string, { id, params }: Connection & { driver: 'opcua' }) {
  const name = createHash('sha256')
    .update(JSON.stringify([id, params.endpointUrl]))
    .digest('hex')
  const folder = join(dataDir, 'opcua', 'known-servers')
  return {
    knownServerFile: join(folder, `${name}.txt`),
    knownNamespacesFile: join(folder, `${name}.namespaces.txt`),
  }
}
