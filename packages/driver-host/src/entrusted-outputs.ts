import { setTimeout as pause } from 'node:timers/promises'
import type { DriverWriteItem, DriverWriteResult } from '@zelmora/plugin-api'

const LOOK_MS = 500
/**
 * The engine's silence is counted in looks, not in time: between two looks this process reads what has arrived, also
 * after it was itself stopped or got no processor. Ten looks take 4.5 to 5 s.
 */
const LONGEST_SILENCE_LOOKS = 10

interface EntrustedOutputsParts {
  write(outputs: readonly DriverWriteItem[]): Promise<DriverWriteResult[]>
  /** Called once in each silence that goes on for too long. */
  onSilence(outputs: readonly DriverWriteItem[]): void
}

/**
 * The outputs of this device that are on for operators, with their safe values. An engine that hangs, waits for its
 * disk or has ended cannot switch them off: then this does.
 */
export class EntrustedOutputs {
  readonly #parts: EntrustedOutputsParts
  readonly #timer: NodeJS.Timeout
  #outputs: readonly DriverWriteItem[] = []
  #silentLooks = 0
  #attempt: Promise<void> | undefined

  constructor(parts: EntrustedOutputsParts) {
    this.#parts = parts
    this.#timer = setInterval(() => this.#look(), LOOK_MS).unref()
  }

  get areAnyOn(): boolean {
    return this.#outputs.length > 0
  }

  /** Whether the write gives one of these outputs another value than the safe one. */
  isSwitchedOnBy({ id, value }: DriverWriteItem): boolean {
    return this.#outputs.some((output) => output.id === id && output.value !== value)
  }

  /** The engine has sent a message, of whatever kind. */
  heard(): void {
    this.#silentLooks = 0
  }

  /** From now on these outputs are on, and no others. */
  replace(outputs: readonly DriverWriteItem[]): void {
    this.#outputs = outputs
  }

  /** The engine has switched off everything itself. */
  end(): void {
    clearInterval(this.#timer)
    this.#outputs = []
  }

  /** Completes when the device has taken every safe value. */
  async switchOff(): Promise<void> {
    while (this.#outputs.length > 0) {
      await this.#tryOnce()
      if (this.#outputs.length > 0) await pause(LOOK_MS)
    }
  }

  #look(): void {
    this.#silentLooks += 1
    if (this.#silentLooks < LONGEST_SILENCE_LOOKS || this.#outputs.length === 0) return
    if (this.#silentLooks === LONGEST_SILENCE_LOOKS) this.#parts.onSilence(this.#outputs)
    void this.#tryOnce()
  }

  #tryOnce(): Promise<void> {
    this.#attempt ??= this.#writeAll().finally(() => {
      this.#attempt = undefined
    })
    return this.#attempt
  }

  async #writeAll(): Promise<void> {
    const outputs = this.#outputs
    const results = await this.#parts.write(outputs)
    // The engine may have sent a newer list meanwhile, which then holds.
    if (this.#outputs === outputs) this.#outputs = outputs.filter((_, index) => !results[index]?.ok)
  }
}
