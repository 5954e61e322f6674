import { within } from '@zelmora/basics'
import type { ConnectionTestResult, DriverItem, Vqt } from '@zelmora/plugin-api'
import type { Connection } from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import type { DriverProcess } from './driver-process.ts'
import { createDriver, type StationSettingsParts } from './station-settings.ts'

export interface ConnectionTestParts extends StationSettingsParts {
  clock: Pick<Clock, 'monotonic'>
}

const DEFAULT_TIMEOUT_MS = 6000
const PROBE_TIMEOUT_MS = 2000
/** The driver host answers a request for its figures within this time. */
const FIGURES_MS = 120
const MODBUS_PROBE: DriverItem = { id: '__probe', address: 'hr:0', dataType: 'uint16' }
/** A value that nearly every device of a kind has. */
const PROBES: Record<Connection['driver'], DriverItem> = {
  'modbus-tcp': MODBUS_PROBE,
  'modbus-rtu': MODBUS_PROBE,
  // The server's current time.
  opcua: { id: '__probe', address: 'i=2258', dataType: 'string' },
}

/** Tries settings out in a driver process of their own, and reads one value that every device has. */
export async function testConnection(
  parts: ConnectionTestParts,
  connection: Connection,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): Promise<ConnectionTestResult> {
  const { clock } = parts
  const driver = createDriver(parts, { ...connection, enabled: true, pollMs: 200 }, [
    PROBES[connection.driver],
  ])
  const startedAt = clock.monotonic()
  const connected = connectionOutcome(driver)
  const probed = firstValue(driver)
  try {
    driver.start()
    const noAnswer = `No answer within ${Math.round(timeoutMs / 1000)} s`
    const error = await within(timeoutMs, connected, () => noAnswer)
    const connectMs = Math.round(clock.monotonic() - startedAt)
    if (error !== undefined) return { ok: false, connectMs, error }

    const value = await within(PROBE_TIMEOUT_MS, probed)
    driver.refreshDiag()
    await new Promise((resolve) => setTimeout(resolve, FIGURES_MS))
    return { ok: true, connectMs, latencyMs: driver.diag.avgLatencyMs, note: noteOn(value) }
  } finally {
    await driver.stop()
  }
}

/** Completes once connected, or with the cause of a failure. */
function connectionOutcome(driver: DriverProcess): Promise<string | undefined> {
  return new Promise((resolve) => {
    driver.on('status', (status) => {
      if (status === 'connected') resolve(undefined)
      if (status === 'error' || status === 'backoff') resolve(driver.lastError ?? status)
    })
  })
}

function firstValue(driver: DriverProcess): Promise<Vqt | undefined> {
  return new Promise((resolve) => {
    driver.on('values', ([value]) => {
      if (value) resolve(value)
    })
  })
}

function noteOn(value: Vqt | undefined): string | undefined {
  if (!value) return 'connected, but the probe read got no answer'
  return value.q === 'good' ? undefined : `connected; probe read: ${value.sub ?? value.q}`
}
