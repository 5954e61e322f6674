import { messageOf } from './message-of.ts'

/**
 * Calls back when the process should end: at Ctrl+C, at the end of the service or the machine, and when its terminal
 * closes. Each of these signals may reach all processes of a station at once.
 */
export function onEndSignal(end: () => void): void {
  // Once the terminal is closed, writing a line fails, which must not end the process too early.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, end)
}

/**
 * Makes a host process report every fault that nobody caught to the engine that started it. Answers the functions by
 * which the host sends, logs and ends. The host has to end by itself once the engine is gone ("disconnect").
 */
export function hostProcess(describe: (fault: unknown) => string = messageOf) {
  /** A report is lost when the engine is gone. */
  const send = (report: object, sent = () => {}) => {
    if (process.connected) process.send?.(report, undefined, undefined, sent)
    else sent()
  }
  const logError = (msg: string, sent?: () => void) => send({ t: 'log', level: 'error', msg }, sent)

  process.on('uncaughtException', (error) => logError(`uncaught: ${describe(error)}`, () => process.exit(70)))
  process.on('unhandledRejection', (reason) => logError(`unhandled rejection: ${messageOf(reason)}`))
  // The signal is ignored: the engine still has outputs to switch off, and ends this process afterwards.
  onEndSignal(() => {})
  return { send: (report: object) => send(report), exit: (code: number) => process.exit(code), logError }
}
