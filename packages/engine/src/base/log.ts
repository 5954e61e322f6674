export type LogLevel = 'debug' | 'info' | 'warn' | 'error'

/** Where a part of the engine writes its log lines. */
export type Log = (level: LogLevel, message: string) => void
