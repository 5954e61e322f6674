/*
 * Tests the station's keys together with real key files, while the audit log, sessions, drivers
 * and databases are small fakes that write into arrays. A test calls one operation and then reads
 * those arrays: what was recorded, what was restarted in which order, and what was logged. Opening
 * twice in one test stands for a restart on the same folder.
 */
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { KEYCHAIN_UNAVAILABLE } from '@zelmora/basics/node'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../test-support/temporary-folder.ts'
import { testProject } from '../../test-support/test-project.ts'
import type { AuditEntry } from '../audit/audit-log.ts'
import type { Session } from '../sessions/session.ts'
import { StationKeys, type StationKeysParts } from './station-keys.ts'

/**
 * Can stay empty, since the fake sessionUser answers "eva" without looking at it.
 */
const session = {} as Session

let dataDir: string
let lines: string[]
let rows: AuditEntry[]
let restarted: string[]

beforeEach(() => {
  // A subfolder that does not exist yet, so the preview test can show that nothing creates it.
  dataDir = join(temporaryFolder(), 'data')
  lines = []
  rows = []
  restarted = []
})

function open(options: Partial<StationKeysParts['options']> = {}) {
  const opc = (id: string, secretRef?: string) => ({
    id,
    name: id,
    driver: 'opcua',
    params: { endpointUrl: 'opc.tcp://192.0.2.2', auth: 'username', secretRef },
  })
  // Two connections share one password name. The third names none and falls back to a name made
  // from its id, "connection:c".
  const connections = [opc('a', 'shared'), opc('b', 'shared'), opc('c')]
  const keys = new StationKeys({
    options: { dataDir, ...options },
    log: { log: (level, message) => lines.push(`${level}: ${message}`) },
    state: { running: testProject({ connections }) },
    stores: { audit: { log: (entry) => rows.push(entry) } },
    sessions: { sessionUser: () => 'eva' },
    drivers: { restartUsing: async (refs) => void restarted.push(`drivers ${refs}`) },
    databases: {
      usedRefs: () => new Map([['shared', ['plant']]]),
      restartUsing: async (refs) => void restarted.push(`databases ${refs}`),
    },
  })
  // Needed before anything else, as the password store does not exist until then.
  keys.openKeys()
  return keys
}

test('a password is stored, recorded without its value and given to what reads it', async () => {
  const keys = open()
  await keys.setSecret(session, 'shared', 'hidden')
  await keys.setSecret(session, 'unused', 'hidden')
  expect(rows).toEqual([
    { user: 'eva', action: 'secret.set', target: 'shared' },
    { user: 'eva', action: 'secret.set', target: 'unused' },
  ])
  // Drivers come before databases. The slice leaves out the two further calls for "unused", which
  // are made although nothing reads that password.
  expect(restarted.slice(0, 2)).toEqual(['drivers shared', 'databases shared'])
  const at = expect.any(String)
  // The names are the sorted union of three sources: running connections, databases and stored
  // passwords. So "connection:c" appears without being set, and "unused" without being read.
  expect(keys.secretsStatus()).toEqual({
    available: true,
    storage: 'file (0600)',
    refs: [
      { ref: 'connection:c', set: false, usedBy: ['c'], usedByDatabases: [] },
      { ref: 'shared', set: true, at, usedBy: ['a', 'b'], usedByDatabases: ['plant'] },
      { ref: 'unused', set: true, at, usedBy: [], usedByDatabases: [] },
    ],
  })
})

test('what cannot be recorded happens all the same, and is told', async () => {
  const keys = open()
  // Replaces push on this one array, which makes the fake audit log throw. The next test gets a
  // new array and is not affected.
  rows.push = () => {
    throw new Error('database or disk is full')
  }
  await keys.setSecret(session, 'shared', 'hidden')
  expect(restarted).toEqual(['drivers shared', 'databases shared'])
  expect(lines.at(-1)).toMatch(/^error: secret.set of shared by eva .*: database or disk is full$/)
  expect(keys.resetSealKey('ann', undefined)).toMatchObject({ state: 'ok' })
  expect(lines.at(-1)).toMatch(/^error: station.seal_key_reset of .* by ann .*: database or disk is full$/)
})

// The first name is one character over the limit of 128. The second consists of permitted
// characters and is refused all the same.
test.each([
  ['x'.repeat(129), 'ok', 'A password name uses letters, numbers and _ . : - (at most 128 characters)'],
  ['__proto__', 'ok', 'A password name uses letters, numbers and _ . : - (at most 128 characters)'],
  ['fine', '', 'Enter a password'],
])('refuses %.10s with "%s"', async (ref, value, message) => {
  await expect(open().setSecret(session, ref, value)).rejects.toMatchObject({ code: 'invalid', message })
  // A refusal comes before the audit entry and before any restart.
  expect([rows, restarted]).toEqual([[], []])
})

test('a reset keeps the old files aside and makes new keys', async () => {
  const keys = open()
  await keys.setSecret(session, 'shared', 'hidden')
  const old = keys.sealIdentity().fingerprint
  const { fingerprint, state } = keys.resetSealKey('ann', undefined)
  expect(state).toBe('ok')
  expect(fingerprint).not.toBe(old)
  expect(rows.at(-1)).toEqual({ user: 'ann', action: 'station.seal_key_reset', target: fingerprint })
  // The name "shared" is still listed, because running connections read it, but it no longer
  // counts as set.
  expect(keys.secretsStatus().refs.filter(({ set }) => set)).toEqual([])
  const kept = readdirSync(dataDir).filter((name) => name.endsWith('.bak'))
  // Cuts the time stamp off: "seal-key.json.<time>.bak" split at the dots and limited to two parts
  // gives "seal-key.json".
  expect(kept.map((name) => name.split('.', 2).join('.'))).toEqual([
    'data.key',
    'seal-key.json',
    'secrets.json',
  ])
  expect(lines.filter((line) => line.startsWith('warn: seal key reset: kept '))).toHaveLength(3)
})

test('a reset while the keychain is locked leaves the station without keys', async () => {
  const keys = open()
  // Passing a host key, even a locked one, takes the place of data.key, so the reset does not fall
  // back to a key in the folder.
  const identity = keys.resetSealKey('ann', {
    state: 'key_unavailable',
    storage: 'os-keychain',
    warning: 'Locked',
  })
  expect(identity).toEqual({ state: 'key_unavailable', storage: 'os-keychain', warning: 'Locked' })
  // Without a new pair there is no fingerprint to name, yet the reset is recorded.
  expect(rows).toMatchObject([{ target: '(none)' }])
  expect(lines.at(-1)).toBe(`error: seal key unavailable: ${KEYCHAIN_UNAVAILABLE}`)
  expect(existsSync(join(dataDir, 'seal-key.json'))).toBe(false)
  const unavailable = { code: 'secrets_unavailable', message: KEYCHAIN_UNAVAILABLE }
  await expect(keys.setSecret(session, 'shared', 'hidden')).rejects.toMatchObject(unavailable)
})

test('a preview keeps passwords in memory and has no key to reset', async () => {
  const keys = open({ previewMode: true })
  expect(keys.sealIdentity()).toEqual({ state: 'none', storage: 'memory' })
  await keys.setSecret(session, 'shared', 'hidden')
  expect(keys.secrets.get('shared')).toBe('hidden')
  expect(() => keys.resetSealKey('ann', undefined)).toThrow('Studio preview has no seal key')
  expect(existsSync(dataDir)).toBe(false)
})

test('the station keeps its fingerprint, and runs on without one when the key file is damaged', () => {
  const keys = open()
  // Opening the other keys does not touch the signing key, which has its own step.
  expect(keys.stationFingerprint()).toBeUndefined()
  keys.openSigningKey()
  const again = open()
  again.openSigningKey()
  expect(again.stationFingerprint()).toBe(keys.stationFingerprint())
  // An empty file still exists, so no new key replaces it, and reading its fingerprint fails.
  writeFileSync(join(dataDir, 'station-signing.pem'), '')
  const damaged = open()
  damaged.openSigningKey()
  expect(damaged.stationFingerprint()).toBeUndefined()
  expect(lines.at(-1)).toMatch(/^error: station-signing\.pem cannot be read: /)
})
