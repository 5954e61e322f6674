import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Engine, type EngineOptions } from '@zelmora/engine'
import type { Vqt } from '@zelmora/plugin-api'

/** Takes the place of a field device, and delivers what the benchmark tells it to. */
class PlayedDevice extends EventEmitter {
  readonly status = 'connected'
  readonly diag = { status: 'connected', reads: 0, writes: 0, errors: 0 } as const
  readonly restarts = 0
  stoppedAt = 0

  start(): void {}
  async stop(): Promise<void> {
    this.stoppedAt = performance.now()
  }
  write = async () => []
  browse = async () => []
  setExtra(): void {}
  refreshDiag(): void {}
  entrust(): void {}

  /** Delivers values as one message of the driver. */
  deliver(values: readonly (Vqt & { id: string })[]): void {
    this.emit('values', values)
  }
}

/** An engine on a data folder of its own. */
export async function startStation(options: Partial<EngineOptions> = {}) {
  const dataDir = mkdtempSync(join(tmpdir(), 'benchmark-station-'))
  const devices: PlayedDevice[] = []
  const driverFactory = () => {
    const device = new PlayedDevice()
    devices.push(device)
    return device
  }
  const log: EngineOptions['log'] = (level, message) => {
    if (level === 'error') console.error(message)
  }
  const engine = new Engine({ dataDir, driverFactory, log, ...options })
  await engine.start()
  return {
    engine,
    /** One for each connection that was ever started, the newest last. */
    devices,
    async stop(): Promise<void> {
      await engine.stop()
      rmSync(dataDir, { recursive: true })
    },
  }
}
