import { expect, test } from 'vitest'
import { connectionStation } from '../../test-support/connection-station.ts'
import { deviceTag, opc, plc } from '../../test-support/test-project.ts'
import type { Session } from '../sessions/session.ts'
import { broadcastConnections, connectionProblems, connectionStates } from './connection-states.ts'

const source = { type: 'device', connectionId: 'plc', address: 'hr:1' } as const
const tags = Array.from({ length: 151 }, (_, index) => deviceTag(`T${index}`, { source }))
const bad = (id: string, sub?: string) => ({ id, v: null, q: 'bad' as const, ts: 5, ...(sub && { sub }) })

test('problems are what a device refuses, and connections that are down', () => {
  const station = connectionStation({ connections: [plc, opc, { ...plc, id: 'off', enabled: false }], tags })
  const { drivers, devices, state } = station
  drivers.startAll(state.running!)
  devices[0]!.report('connected')
  devices[1]!.report('connected')
  expect(connectionProblems(station)).toEqual([])

  devices[0]!.emit('values', [bad('T0', 'CommFailure'), bad('T1'), bad('T2', 'IllegalDataAddress')])
  const refused = { address: 'hr:1', reason: 'IllegalDataAddress', ts: 5 }
  const device = { id: 'plc', name: 'PLC', driver: 'modbus-tcp', status: 'connected' }
  expect(connectionProblems(station)).toEqual([{ ...device, items: [{ tag: 'T2', ...refused }], more: 0 }])

  devices[0]!.emit(
    'values',
    tags.slice(1).map(({ name }) => bad(name, 'IllegalDataAddress')),
  )
  expect(connectionProblems(station)[0]!.items).toHaveLength(100)
  expect(connectionProblems(station)[0]!.more).toBe(50)

  devices[0]!.report('backoff', 'retrying in 2 s: ETIMEDOUT: no answer')
  const cause = 'retrying in 2 s: ETIMEDOUT: no answer'
  expect(connectionProblems(station)).toEqual([{ ...device, status: 'backoff', cause, items: [], more: 0 }])

  state.running = undefined
  expect([connectionProblems(station), connectionStates(station)]).toEqual([[], []])
})

test('only engineers are told the whole cause', () => {
  const station = connectionStation({ connections: [plc] })
  station.drivers.startAll(station.state.running!)
  const [driver] = station.devices
  driver!.diag = { status: 'connecting', reads: 3, writes: 1, errors: 2, avgLatencyMs: 4.5 }
  driver!.restarts = 2
  driver!.report('error', 'ECONNREFUSED: connect 192.0.2.1')

  const sent: unknown[] = []
  const events = {
    send: (_session: Session, event: string, data: unknown) => sent.push({ event, data }),
  }
  const sessions = [new Set(['engineer']), new Set(['view'])].map(
    (perms) => ({ perms }) as unknown as Session,
  )
  broadcastConnections({ ...station, events, sessions: { all: () => sessions } })
  const diag = { status: 'error', reads: 3, writes: 1, errors: 2, avgLatencyMs: 4.5, restarts: 2 }
  const state = { id: 'plc', name: 'PLC', driver: 'modbus-tcp' }
  expect(sent).toEqual([
    {
      event: 'connections',
      data: [{ ...state, diag: { ...diag, lastError: 'ECONNREFUSED: connect 192.0.2.1' } }],
    },
    { event: 'connections', data: [{ ...state, diag: { ...diag, lastError: 'ECONNREFUSED' } }] },
  ])
})
