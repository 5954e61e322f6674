export * from './alarms/alarm-engine.ts'
export * from './audit/audit-log.ts'
export * from './historian/historian.ts'
export * from './runtime-database/runtime-database.ts'
