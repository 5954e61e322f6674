/*
 * Checks that secretUsers lists connections before databases, swaps ids for project names where
 * the project has them, and shows bare ids when an entry or the whole project is absent.
 */
import type { Project } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { secretUsers } from './key-cards.tsx'

test('names the readers of a password, and by id those that the project no longer has', () => {
  const project = {
    connections: [{ id: 'plc', name: 'Wet well' }],
    databases: [{ id: 'hist', name: 'Plant history' }],
  } as Project
  const status = { ref: 'x', set: true, usedBy: ['plc', 'gone'], usedByDatabases: ['hist', 'old'] }
  expect(secretUsers(status, project)).toEqual(['Wet well', 'gone', 'Database Plant history', 'Database old'])
  expect(secretUsers(status, null)).toEqual(['plc', 'gone', 'Database hist', 'Database old'])
})
