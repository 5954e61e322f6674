/** Starts servers and breaks networks for tests. */
export * from './cable.ts'
export * from './database-server.ts'
export * from './distant-place.ts'
export * from './mariadb-server.ts'
export * from './postgres-server.ts'
export * from './seeded-random.ts'
export * from './silent-link.ts'
export * from './time-zones.ts'
