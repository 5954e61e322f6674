/** Builds what a station only reads: signed packages, deploy kits and passwords files. Starts database servers. */
export * from './database-server.ts'
export * from './mariadb-server.ts'
export * from './packer.ts'
export * from './passwords-sealer.ts'
export * from './postgres-server.ts'
export * from './seeded-random.ts'
export * from './silent-link.ts'
