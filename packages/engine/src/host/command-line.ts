import { existsSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import type { EngineOptions } from '../engine-options.ts'

/**
 * A start that fails for a reason which whoever started the engine can mend: it is told in plain words, without a
 * stack.
 */
export class StartRefused extends Error {
  readonly exitCode: number

  constructor(message: string, exitCode = 1) {
    super(message)
    this.exitCode = exitCode
  }
}

/** The options, each with the value that follows it and what it is for. A flag has no value. */
const OPTIONS = new Map([
  ['data', ['folder', 'where the station keeps its state']],
  ['project', ['file', 'a package or a deploy kit to deploy first']],
  ['kit-station', ['name', 'the station of the kit whose site file is used']],
  ['secrets', ['file', 'the passwords file of the kit; its unlock code is read from ZM_UNLOCK_CODE']],
  ['site', ['file', 'the site file']],
  ['station', ['name', "the station's name in the audit trail"]],
  ['port', ['number', 'where clients reach the station; 0 for any free one']],
  ['host', ['address', 'the address on which they do']],
  ['token', ['text', 'what they show to be let in']],
  ['preview', ['', 'for the project editor, which tries its projects there']],
  ['export-demo', ['folder', 'only write the demo project there']],
])

/** The arguments of the headless start: options with a value after them, and bare flags. */
export class CommandLine {
  readonly #args: readonly string[]

  /** Fails for arguments that would have no effect. */
  constructor(args: readonly string[]) {
    this.#args = args
    for (let index = 0; index < args.length; index += 1) {
      const arg = args[index]!
      const [value] = (arg.startsWith('--') && OPTIONS.get(arg.slice(2))) || []
      if (value === undefined) throw new StartRefused(`There is no option "${arg}". ${optionList()}`)
      if (value !== '') index += 1
      if (index === args.length) throw new StartRefused(`${arg} needs a value after it. ${optionList()}`)
    }
  }

  /** The argument after "--<name>", or the default when there is no such option. */
  arg(name: string): string | undefined
  arg(name: string, fallback: string): string
  arg(name: string, fallback?: string): string | undefined {
    const index = this.#args.indexOf(`--${name}`)
    if (index < 0) return fallback
    return this.#args[index + 1]
  }

  has(flag: string): boolean {
    return this.#args.includes(`--${flag}`)
  }
}

function optionList(): string {
  const options = [...OPTIONS].map(([name, [value, use]]) => {
    return `  ${`--${name}${value && ` <${value}>`}`.padEnd(24)}${use}`
  })
  return ['These are known:', ...options].join('\n')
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
