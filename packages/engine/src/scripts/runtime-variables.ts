/** In characters of JSON. The values lie outside the memory that the sandboxes of scripts are held to. */
const SIZE_MAX = 32 * 1024 * 1024
const OVERHEAD = 64

/** Values that the scripts and expressions of a project share until the next load. */
export class RuntimeVariables {
  readonly #entries = new Map<string, { value: unknown; size: number }>()
  #size = 0

  get(name: string): unknown {
    return this.#entries.get(name)?.value
  }

  set(name: string, value: unknown): void {
    const size = OVERHEAD + name.length + sizeOf(value)
    const total = this.#size - (this.#entries.get(name)?.size ?? 0) + size
    if (total > SIZE_MAX)
      throw new Error('runtime.set: the runtime variables of the project are full (32 MB)')
    this.#entries.set(name, { value, size })
    this.#size = total
  }

  clear(): void {
    this.#entries.clear()
    this.#size = 0
  }
}

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length
  return typeof value === 'object' ? JSON.stringify(value).length : 0
}
