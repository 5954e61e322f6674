/** Builds what a station only reads: signed packages, deploy kits and passwords files. */
export * from './packer.ts'
export * from './passwords-sealer.ts'
