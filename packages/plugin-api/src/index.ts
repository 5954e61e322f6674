/** Types and limits shared by the engine, its clients and its hosts. */

export type * from './accounts.ts'
export type * from './alarms.ts'
export type * from './audit.ts'
export type * from './databases.ts'
export type * from './history.ts'
export type * from './keys.ts'
export type * from './rpc.ts'
export type * from './scripts.ts'
export type * from './session.ts'
export type * from './values.ts'
