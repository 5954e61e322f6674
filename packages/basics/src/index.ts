/** Small tools that every process shares, and that may run anywhere. */

export * from './base64.ts'
export * from './csv.ts'
export * from './growing-pause.ts'
export * from './json.ts'
export * from './message-of.ts'
export * from './not-answered.ts'
export * from './rounding.ts'
export * from './silence-watch.ts'
export * from './stable-hash.ts'
export * from './value-text.ts'
export * from './within.ts'
