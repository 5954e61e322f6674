/*
 * Checks how variables fill a database's settings, which name its password is kept under, and
 * which host names count as this machine.
 */
import { expect, test } from 'vitest'
import { Database } from '../records/databases.ts'
import { databaseSecretRef, databaseWithVars, isLoopbackHost } from './database-settings.ts'

/**
 * The password mapping must have no effect, because password is not among the keys a variable may
 * set. The user stays 'station', since constructor is no value of the record's own.
 */
const plant = Database.parse({
  id: 'plant',
  name: 'Plant',
  kind: 'postgres',
  params: { host: 'db.${SITE}.local', port: 5432, database: 'plant', user: 'station' },
  vars: { port: 'PORT', password: 'SITE', user: 'constructor' },
})

// A port outside 1 to 65535, such as 70000, or one that is no number leaves the configured 5432 in
// place.
test.each([
  ['5433', 5433],
  [5433, 5433],
  ['70000', 5432],
  ['abc', 5432],
  ['', 5432],
])('a port variable of %j gives port %d', (value, port) => {
  const filled = databaseWithVars(plant, { PORT: value, SITE: 'north' })
  expect(filled.params).toEqual({ ...plant.params, host: 'db.north.local', port })
})

test('a password has a name of its own unless the project gives one', () => {
  expect(databaseSecretRef(plant)).toBe('database:plant')
  expect(databaseSecretRef(databaseWithVars({ ...plant, id: 'x' }, {}))).toBe('database:x')
  const file = { id: 'f', name: 'F', kind: 'sqlite', params: { file: 'a.db' } }
  expect(databaseSecretRef(Database.parse(file))).toBe(null)
})

test.each([' LOCALHOST. ', '[::1]', 'db.localhost', '127.0.0.1'])('%s is this machine', (host) => {
  expect(isLoopbackHost(host)).toBe(true)
})

// 127.1 lacks the four groups that the pattern needs, and 256 exceeds the limit of 255 for a
// group.
test.each(['127.0.0.256', '127.1', 'localhost.evil.com', '10.0.0.5', '', undefined])(
  '%s may be another machine',
  (host) => {
    expect(isLoopbackHost(host)).toBe(false)
  },
)
