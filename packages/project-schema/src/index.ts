/** What may run anywhere: engine, hosts, main process and window. */

export * from './basics/base64.ts'
export * from './basics/rounding.ts'
export * from './basics/stable-hash.ts'
export * from './basics/value-text.ts'
export * from './basics/versions.ts'
export * from './records/vocabulary.ts'
export * from './shared/json.ts'
