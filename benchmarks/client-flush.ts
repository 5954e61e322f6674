/*
 * Sends changed tags to 20 real WebSocket clients in this process, and compares a flush with
 * turning the values into JSON a single time. `flush` stores new values, marks their tags as
 * changed and lets `ClientEvents` send them to the sessions, which the server adds as clients
 * connect. The number of subscribed tags varies between the two runs.
 */
import { once } from 'node:events'
import { ClientEvents, startWsServer, systemClock } from '@zelmora/engine'
import type { Vqt } from '@zelmora/plugin-api'
import { WebSocket } from 'ws'
import { compareTimes } from './measure.ts'

/** What a flush to the clients costs. The changes should be written as text only once, and not once for each client. */
const CHANGED = 5000
const CLIENTS = 20

const names = Array.from({ length: CHANGED }, (_, index) => `Line${index % 20}.Pump${index}.Speed`)
const values = new Map<string, Vqt>()
type Session = Parameters<ClientEvents['send']>[0]
const sessions: Session[] = []
/**
 * Alarms and overrides are empty, so that a flush has nothing but tag values to send.
 */
const events = new ClientEvents({
  clock: systemClock,
  state: {},
  sessions: { all: () => sessions },
  tags: { get: (name) => values.get(name) },
  stores: { alarms: { active: () => [], unknown: () => [] } },
  overrides: { takeGlobal: () => null, patchFor: () => undefined },
})
const server = await startWsServer({
  attach(link) {
    const perms = new Set(['view'])
    const session = { link, perms, subs: new Set<string>(), alarmsDirty: false } as unknown as Session
    sessions.push(session)
    return session
  },
  handle: async () => {},
  detach: () => {},
  isFresh: () => false,
})
const clients = Array.from(
  { length: CLIENTS },
  () => new WebSocket(`ws://127.0.0.1:${server.port}/?token=${server.token}`),
)
// The loop below subscribes the sessions that exist by then, so it has to wait for the
// connections.
await Promise.all(clients.map((client) => once(client, 'open')))

let value = 0
function flush(): void {
  value += 1
  for (const name of names) {
    // The value is stored before its change is told, because the events look it up by name.
    // Dividing by 3 mostly gives long decimals, which cost more to write than whole numbers.
    values.set(name, { v: value / 3, q: 'good', ts: 1_700_000_000_000 + value })
    events.tagChanged(name)
  }
  events.flushClients()
}
const writeOnce = () => JSON.stringify(Object.fromEntries(values))

for (const subscribed of [1000, CHANGED]) {
  for (const [index, session] of sessions.entries()) {
    // Clears the subscriptions of the previous run, which would otherwise add to the new ones.
    events.unsubscribe(session, names)
    // The clients watch different screens, which share some tags.
    const first = (index * 211) % CHANGED
    // The doubled list lets a range run past the end. Client 19 starts at 4009 and gets the last
    // 991 names and the first 9.
    events.subscribe(session, [...names, ...names].slice(first, first + subscribed))
  }
  compareTimes(
    `flushing ${CHANGED} changes to ${CLIENTS} clients that watch ${subscribed} tags each, against writing them as JSON once`,
    flush,
    writeOnce,
    20,
  )
}

// Drops the connections at once, without a closing handshake.
for (const client of clients) client.terminate()
await server.close()
