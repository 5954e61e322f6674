import { messageOf } from './message-of.ts'

/**
 * Ties a host process to the engine that started it: it ends with the engine, and reports every fault that nobody
 * caught. Answers how the host speaks and ends.
 */
export function hostProcess(describe: (fault: unknown) => string = messageOf) {
  /** Lost when the engine has gone away. */
  const send = (report: object, sent = () => {}) => {
    if (process.connected) process.send?.(report, undefined, undefined, sent)
    else sent()
  }
  const logError = (msg: string, sent?: () => void) => send({ t: 'log', level: 'error', msg }, sent)

  process.on('uncaughtException', (error) => logError(`uncaught: ${describe(error)}`, () => process.exit(70)))
  process.on('unhandledRejection', (reason) => logError(`unhandled rejection: ${messageOf(reason)}`))
  process.on('disconnect', () => process.exit(0))
  return { send: (report: object) => send(report), exit: (code: number) => process.exit(code), logError }
}
