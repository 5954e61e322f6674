/*
 * Puts several `SingleInstance` objects on one temporary folder within a single process and checks
 * which one gets the lock, which launches reach it and which are refused. A launch travels from
 * `handOver` through a local socket, found with the address and token in `instance.json`, to the
 * callback that the lock holder gave to `lock`.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { SingleInstance } from './single-instance.ts'

function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'instance-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

// The repeated name adds 140 characters, which takes the socket path over the limit of 100 bytes,
// so that the socket moves to a temporary folder of its own.
test.each([
  ['a short', ''],
  ['a long', 'folder/'.repeat(20)],
])('later instances hand over to the one that runs, on %s path', async (_length, inside) => {
  const folder = join(temporaryFolder(), inside)
  mkdirSync(folder, { recursive: true })
  // This file was left by a run that was killed.
  writeFileSync(join(folder, 'instance.json'), '{"address":"/nowhere","token":"old"}')
  const launches: unknown[] = []
  const first = new SingleInstance(folder)
  expect(first.lock((launch) => launches.push(launch))).toBe(true)
  const others = Array.from({ length: 5 }, (_, number) => ({
    argv: ['app', `${number}.zmproj`],
    cwd: '/kits',
  }))
  // The address file appears only once the first instance listens. Earlier tries fail on the
  // missing file and are repeated after 50 ms.
  await Promise.all(
    others.map((launch) => {
      const later = new SingleInstance(folder)
      expect(later.lock(() => {})).toBe(false)
      return later.handOver(launch)
    }),
  )
  // `handOver` also completes quietly when its time is up, so only the count proves that each
  // launch arrived.
  expect(launches).toHaveLength(5)
  expect(launches).toEqual(expect.arrayContaining(others))
  first.release()
  const next = new SingleInstance(folder)
  expect(next.lock(() => {})).toBe(true)
  next.release()
})

test('a folder that cannot be written is named', () => {
  const folder = temporaryFolder()
  // A directory in the place of the lock file makes opening the database fail, whatever rights the
  // user has.
  mkdirSync(join(folder, 'instance.lock'))
  expect(() => new SingleInstance(folder).lock(() => {})).toThrow(`The folder ${folder} cannot be written: `)
})

test('takes nothing from whoever does not know the token', async () => {
  const folder = temporaryFolder()
  const launches: unknown[] = []
  const first = new SingleInstance(folder)
  first.lock((launch) => launches.push(launch))
  await new SingleInstance(folder).handOver({ argv: ['real'], cwd: '/' })
  const file = join(folder, 'instance.json')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  // A wrong token, a missing one and text that is not JSON each end before the callback.
  for (const text of [
    '{"argv":["x"],"cwd":"/","token":"guess"}\n',
    '{"argv":["x"],"cwd":"/"}\n',
    'nonsense\n',
  ]) {
    await new Promise((resolve) => {
      const socket = connect(JSON.parse(readFileSync(file, 'utf8')).address, () => socket.write(text))
      // Without `resume` the answer would stay unread, and the socket would not come to its
      // `close`.
      socket.on('close', resolve).resume()
    })
  }
  expect(launches).toEqual([{ argv: ['real'], cwd: '/' }])
  first.release()
})
