import { messageOf } from './message-of.ts'

/**
 * Calls back when the process should end: at Ctrl+C, at the end of the service or the machine, and with its terminal.
 * Each of these may reach all processes of a station at once.
 */
export function onEndSignal(end: () => void): void {
  // Where the terminal is gone, a line that is still written must not end the process before its time.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, end)
}

/**
 * Makes a host process report every fault that nobody caught to the engine that started it. Answers how the host speaks
 * and ends. It has to end by itself once the engine is gone ("disconnect").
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
  // The engine still has outputs to switch off, and ends this process afterwards.
  onEndSignal(() => {})
  return { send: (report: object) => send(report), exit: (code: number) => process.exit(code), logError }
}
