import type { DriverWriteItem } from '@zelmora/plugin-api'
import type { DriverProcess } from '../connections/driver-process.ts'
import type { Duty } from './output-duties.ts'
import type { WritePath } from './write-path.ts'

export interface EntrustedOutputsParts {
  drivers: { get(connectionId: string): Pick<DriverProcess, 'entrust'> | undefined }
  writes: Pick<WritePath, 'checkWrite'>
}

/**
 * Tells the driver processes which outputs may be on. They switch these off when the engine hangs, waits for its disk
 * or has ended.
 */
export class EntrustedOutputs {
  readonly #parts: EntrustedOutputsParts
  /** The connections whose drivers were last told of outputs that may be on. */
  #connections: readonly string[] = []

  constructor(parts: EntrustedOutputsParts) {
    this.#parts = parts
  }

  /**
   * Called regularly: each call is also the sign of life that the drivers wait for, and tells a driver that has started
   * anew.
   */
  entrust(duties: readonly Duty[]): void {
    const outputs = new Map<string, DriverWriteItem[]>(this.#connections.map((id) => [id, []]))
    for (const { isOn, note, writer } of duties) {
      if (!isOn || writer === undefined) continue
      const { safeValue, source, user } = note
      const release = { tag: writer, value: safeValue, actor: { user }, source, correlationId: '' }
      const check = this.#parts.writes.checkWrite(release, 'release')
      if (check.refusal || check.tag.source.type !== 'device') continue
      const { dataType, source: device } = check.tag
      const { address, connectionId } = device
      const output = { id: writer, address, dataType, value: check.raw }
      outputs.set(connectionId, [...(outputs.get(connectionId) ?? []), output])
    }
    for (const [id, entrusted] of outputs) this.#parts.drivers.get(id)?.entrust(entrusted)
    this.#connections = [...outputs.keys()].filter((id) => outputs.get(id)!.length > 0)
  }
}
