import type { MethodName } from './methods.ts'

/** How long a command may wait anywhere on its way to the device. */
export const COMMAND_LIFE_MS = 5000
/** It brings a whole project along, and a slow line needs its time for that. */
const DEPLOY_LIFE_MS = 120_000

/**
 * What an operator gives for this moment: carried out later, it could start a machine that nobody expects to. A command
 * that the engine has not taken after so many milliseconds is dropped.
 */
export const COMMANDS: ReadonlyMap<string, number> = new Map<MethodName, number>([
  ['tags.write', COMMAND_LIFE_MS],
  ['tags.hold', COMMAND_LIFE_MS],
  ['tags.pulse', COMMAND_LIFE_MS],
  ['alarms.ack', COMMAND_LIFE_MS],
  ['scripts.run', COMMAND_LIFE_MS],
  ['scripts.test', COMMAND_LIFE_MS],
  ['recipes.load', COMMAND_LIFE_MS],
  ['project.deploy', DEPLOY_LIFE_MS],
  ['project.rollback', COMMAND_LIFE_MS],
])
