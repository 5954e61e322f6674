import { existsSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import type { EngineOptions } from '../engine-options.ts'

/** The arguments of the headless start: options with a value after them, and bare flags. */
export class CommandLine {
  readonly #args: readonly string[]

  constructor(args: readonly string[]) {
    this.#args = args
  }

  /** The argument after "--<name>", or the default when there is no such option. */
  arg(name: string): string | undefined
  arg(name: string, fallback: string): string
  arg(name: string, fallback?: string): string | undefined {
    const index = this.#args.indexOf(`--${name}`)
    if (index < 0) return fallback
    const value = this.#args[index + 1]
    if (value === undefined) throw new Error(`--${name} needs a value after it`)
    return value
  }

  has(flag: string): boolean {
    return this.#args.includes(`--${flag}`)
  }
}

export function engineOptions(commandLine: CommandLine, env: NodeJS.ProcessEnv): EngineOptions {
  const project = commandLine.arg('project')
  return {
    dataDir: resolve(commandLine.arg('data', '.zm-data/headless')),
    station: commandLine.arg('station', 'headless'),
    previewMode: commandLine.has('preview'),
    sitePath: (commandLine.arg('site') ?? env.ZM_SITE) || undefined,
    siteDirs: project ? [siteFolder(resolve(project))] : undefined,
  }
}

function siteFolder(project: string): string {
  return existsSync(project) && statSync(project).isDirectory() ? project : dirname(project)
}
