import type { MethodName } from './methods.ts'

/** A command may be so old when it is sent to the device, wherever it has waited. */
export const COMMAND_LIFE_MS = 5000
/**
 * A write that has not begun after so long never will, whatever it has waited for: it may no longer fit the machine, and
 * the device's answer still has to come within the life of the command.
 */
export const WRITE_MUST_START_MS = 4500
/** A deployment brings a whole project along, for which a slow line needs its time. */
const DEPLOY_LIFE_MS = 120_000

/**
 * The methods by which an operator acts at this moment: carried out later, such a command could start a machine when
 * nobody expects it. A command that the engine has not taken after so many milliseconds is dropped.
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
