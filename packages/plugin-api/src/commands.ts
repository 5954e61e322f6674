import type { MethodName } from './methods.ts'

/** What an operator gives for this moment: carried out later, it could start a machine that nobody expects to. */
export const COMMANDS: ReadonlySet<string> = new Set<MethodName>([
  'tags.write',
  'tags.hold',
  'tags.pulse',
  'alarms.ack',
  'scripts.run',
  'scripts.test',
  'recipes.load',
  'project.deploy',
  'project.rollback',
])

/** A command that the engine has not taken by then is dropped. */
export const COMMAND_LIFE_MS = 5000
