import type { EngineEvent, EngineEvents } from '@zelmora/plugin-api'

/** What every client of a test can do, however it reaches the engine. */
export abstract class Client {
  /** All that came, in order. */
  readonly events: EngineEvent[] = []
  readonly #waiting = new Set<() => void>()

  /** A refusal is thrown with its code. The caller knows what the method answers. */
  abstract call<Result = unknown>(method: string, params?: Record<string, unknown>): Promise<Result>

  protected take(event: EngineEvent): void {
    this.events.push(event)
    for (const look of this.#waiting) look()
  }

  /** The code with which a request is refused; fails when it is not. */
  async refusal(method: string, params?: Record<string, unknown>): Promise<string> {
    const result = await this.call(method, params).catch((error: { code: string }) => error.code)
    if (typeof result !== 'string') throw new Error(`${method} was not refused`)
    return result
  }

  /** The data of the first event that matches, whether it has come already or is still to come. */
  event<Name extends keyof EngineEvents>(
    name: Name,
    matches: (data: EngineEvents[Name]) => boolean = () => true,
  ): Promise<EngineEvents[Name]> {
    return new Promise((resolve) => {
      const look = () => {
        const found = this.events.find(
          (event) => event.event === name && matches(event.data as EngineEvents[Name]),
        )
        if (!found) return
        this.#waiting.delete(look)
        resolve(found.data as EngineEvents[Name])
      }
      this.#waiting.add(look)
      look()
    })
  }
}
