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
      knownServerFile: knownServerFile(options.dataDir, connection),
    }),
  }
}

/** Forgets the certificate that a server had, so that the next one that it shows is trusted. */
export function forgetServerCertificate({ options }: StationSettingsParts, connection: Connection): void {
  if (connection.driver === 'opcua') rmSync(knownServerFile(options.dataDir, connection), { force: true })
}

function knownServerFile(dataDir: string, { id, params }: Connection & { driver: 'opcua' }): string {
  const name = createHash('sha256')
    .update(JSON.stringify([id, params.endpointUrl]))
    .digest('hex')
  return join(dataDir, 'opcua', 'known-servers', `${name}.txt`)
}
