import type { LogLevel } from '@zelmora/plugin-api'

/** Where a part of the engine writes its log lines. */
export type Log = (level: LogLevel, message: string) => void
