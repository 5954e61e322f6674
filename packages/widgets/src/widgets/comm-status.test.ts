/*
 * Checks the two steps from settings to display: `watchedConnections` picks the connections and
 * joins them with their states, and `commFace` sums them up as one text or as a row for each.
 */
import type { ConnectionState, DriverStatus } from '@zelmora/plugin-api'
import { expect, test } from 'vitest'
import { commFace, watchedConnections } from './comm-status.tsx'

const project = {
  connections: [
    { id: 'plc', name: 'Pump controller', enabled: true },
    { id: 'water', name: 'Water', enabled: true },
  ],
} as Parameters<typeof watchedConnections>[1]

/**
 * Casts a partial object, with just the fields these tests set.
 */
const state = (id: string, status: DriverStatus, lastError?: string) =>
  ({ id, name: id === 'plc' ? 'Pump controller' : 'Water', diag: { status, lastError } }) as ConnectionState

/**
 * The spaces around the error check that it is trimmed; the fault of Water has no error text, so
 * its name stands alone.
 */
const faults = [state('plc', 'error', ' timeout '), state('water', 'backoff')]

// No rows means all connections: in the third case Water has no state yet, so the whole is still
// pending. In the fourth only the pump is watched, found by its name despite the spaces, and the
// blank row does not count. 'PLC1' matches nothing.
test.each([
  [[], faults, {}, 'bad', 'Pump controller: timeout, Water'],
  [[], faults, { namesFaults: false }, 'bad', '2 comm fault'],
  [[], [state('plc', 'connected')], {}, 'pending', 'Connecting…'],
  [[{ id: ' Pump controller ' }, ''], [state('plc', 'connected')], {}, 'ok', 'Comms OK'],
  [['plc'], [state('plc', 'connected')], { isHeard: false }, 'pending', 'Connecting…'],
  [['PLC1'], [state('plc', 'connected')], {}, 'pending', 'No connections'],
])('of the connections %j with the states %j it tells', (rows, states, options, health, text) => {
  const watched = watchedConnections(rows, project, states)
  expect(commFace(watched, { isList: false, namesFaults: true, ...options })).toMatchObject({
    state: health,
    text,
  })
})

test('disabled connections that are stopped are as they should be', () => {
  const disabled = {
    connections: project.connections.map((connection) => ({ ...connection, enabled: false })),
  }
  // Water has no state at all, which for a disabled connection is not pending either.
  const watched = watchedConnections([], disabled, [state('plc', 'stopped')])
  expect(commFace(watched, { isList: false, namesFaults: true }).text).toBe('Comms OK')
})

test('the list tells the state of each connection', () => {
  const options = { isList: true, namesFaults: true }
  expect(commFace(watchedConnections([], project, faults), options).rows).toEqual([
    { state: 'bad', text: 'Pump controller: timeout' },
    { state: 'bad', text: 'Water' },
  ])
  // Without any state the rows still come from the project, in its order.
  expect(commFace(watchedConnections([], project, []), options).rows).toEqual([
    { state: 'pending', text: 'Pump controller' },
    { state: 'pending', text: 'Water' },
  ])
})
