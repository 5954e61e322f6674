import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { EngineEvent } from '@zelmora/plugin-api'
import {
  newSigner,
  type PackedUser,
  type ProjectDocument,
  packProject,
} from '@zelmora/project-schema/test-support'
import { onTestFinished } from 'vitest'
import { Engine } from '../src/engine.ts'
import type { EngineOptions } from '../src/engine-options.ts'

export const signer = newSigner()

/** A hash that no password has: tests sign users in without one. */
export const anyPassword = `$argon2id$v=19$m=19456,t=2,p=1$${'a'.repeat(22)}$${'b'.repeat(43)}`

export const engineer: PackedUser = { username: 'eve', roles: ['admin'], password: anyPassword }

/** A signed package, of which an engineer can sign in. */
export function packageOf(document: Partial<ProjectDocument> = {}, users = [engineer]): Uint8Array {
  return packProject({ id: 'plant', name: 'Plant', ...document }, users, signer)
}

/** An engine on a data folder of its own, which goes with the test. */
export async function startTestStation(options: Partial<EngineOptions> = {}) {
  const dataDir = options.dataDir ?? mkdtempSync(join(tmpdir(), 'station-'))
  const lines: string[] = []
  const log = (level: string, message: string) => lines.push(`${level}: ${message}`)
  const engine = new Engine({ dataDir, log, ...options })
  onTestFinished(async () => {
    await engine.stop()
    if (!options.dataDir) rmSync(dataDir, { recursive: true, force: true })
  })
  await engine.start()
  return {
    engine,
    parts: engine.parts,
    dataDir,
    lines,
    /** A client, signed in when a user is named. */
    connect(username?: string) {
      const events: EngineEvent[] = []
      const send = (frame: object) => {
        if ('event' in frame) events.push(frame as EngineEvent)
      }
      const session = engine.attach({ station: 'panel', send })
      if (username) engine.parts.sessions.signIn(session, { username, displayName: username })
      const call = (method: string, params?: Record<string, unknown>) => engine.call(session, method, params)
      return { session, events, call }
    },
    /** The newest rows of the audit trail first. */
    audit: (action: string) => engine.parts.stores.audit.query({ action }),
  }
}
