/*
 * Checks two independent migrations on frozen input, so that writing to the stored project would
 * throw, and checks that each returns the very same object when there is nothing to change.
 */
import { expect, test } from 'vitest'
import { deepFreeze } from '../../test-support/migration-steps.ts'
import { migrate14to15, migrate16to17 } from './confirm-modes-and-passwords.ts'

test('a tag that asked for a confirmation says when, and the project names its palette', () => {
  // Only the boolean true without a mode gains one: a stored 'none' stays, and the string 'true'
  // and the non-record entry pass through.
  const tags = [
    { confirmWrite: true },
    { confirmWrite: true, confirmMode: 'none' },
    { confirmWrite: 'true' },
    'junk',
  ]
  const migrated = migrate14to15(deepFreeze({ tags }))
  expect(migrated).toEqual({
    tags: [{ confirmWrite: true, confirmMode: 'afterEntry' }, ...tags.slice(1)],
    settings: { palette: { id: 'zelmora', source: 'preset' } },
  })
  // A second run must find the mode and palette already set and make no copy.
  expect(migrate14to15(migrated)).toBe(migrated)
})

test('connection passwords leave the project', () => {
  const others = [{ id: 'b', params: { host: 'h' } }, { id: 'c' }]
  const project = {
    connections: [{ params: { host: 'h', password: 'secret' } }, { params: { password: null } }],
  }
  expect(migrate16to17(deepFreeze(project))).toEqual({
    connections: [{ params: { host: 'h' } }, { params: {} }],
  })
  const clean = { connections: others }
  expect(migrate16to17(clean)).toBe(clean)
})
