/** What needs Node: files that survive a power cut, calls to devices, child processes, time, and the data folder. */

export * from './answer-timer.ts'
export * from './data-folder.ts'
export * from './device-call.ts'
export * from './disk-wait.ts'
export * from './durable-files.ts'
export * from './folder-lock.ts'
export * from './host-process.ts'
export * from './machine-time.ts'
export * from './private-files.ts'
export * from './time-zone.ts'
