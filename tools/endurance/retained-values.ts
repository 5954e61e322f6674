import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'

/** The values that were written to a device, which keeps them when it loses power. */
export class RetainedValues {
  readonly #file: string
  readonly #values: Record<string, number>

  constructor(file: string) {
    this.#file = file
    this.#values = readRetained(file)
  }

  get(name: string): number {
    return this.#values[name] ?? 0
  }

  /** Stores a value. It is in the log and on the disk before the device answers. */
  set(name: string, value: number): void {
    console.log(logLine(name, value))
    this.#values[name] = value
    writeFileSync(`${this.#file}.new`, JSON.stringify(this.#values))
    renameSync(`${this.#file}.new`, this.#file)
  }
}

export function logLine(name: string, value: number): string {
  return `${name} = ${value}`
}

export function readRetained(file: string): Record<string, number> {
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}
