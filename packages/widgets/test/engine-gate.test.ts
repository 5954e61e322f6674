/*
 * Drives the page that stands between the window and its engine, with a played host in place of
 * the real one. The tests decide when the host answers and when it sends a port, and check what
 * the recovery dialog and the clients make of it.
 */
import { openTestPage } from '@zelmora/ui/test-support'
import { expect, test } from 'vitest'
import type { EngineClient } from '../src/engine/engine-client.ts'
import { takeScreenshots } from '../test-support/live-page.ts'
import type { PlayedHost } from './pages/gate.tsx'

declare global {
  interface Window {
    host: PlayedHost
    connect(): Promise<EngineClient>
  }
}

const openGate = () => openTestPage(new URL('pages/gate.tsx', import.meta.url))

test('an engine that failed is recovered by one action at a time, until the window reaches it', async () => {
  const page = await openGate()
  const screen = page.getByRole('alertdialog', { name: 'Zelmora Runtime could not start its engine' })
  await screen.waitFor()
  await takeScreenshots(page, 'recovery')
  // The dialog must keep clicks from what lies below it. Playwright waits for the target to be
  // reachable, so the click fails when its 500 ms are over.
  await expect(page.getByText('Below').click({ timeout: 500 })).rejects.toThrow()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  // The second press is not meant for the button that the first one brings.
  await screen.getByText('Start fresh').dblclick()
  await screen.getByText(/Users, .*the station's own recipes start empty/).waitFor()
  await screen.getByText(/2026.* · 2 KB/).click()
  await page.getByText('Starting the engine…').waitFor()
  // Only the restore has reached the host: the double click on "Start fresh" led to a confirmation
  // and asked for nothing.
  expect(await page.evaluate(() => window.host.asked)).toEqual(['restoreBackup'])
  await page.evaluate(() => window.host.answer(false))
  await screen.getByText('No room on the disk').waitFor()
  await screen.getByText('Try again').click()
  await page.evaluate(() => {
    window.host.answer(true)
    window.host.health = { ...window.host.health, state: 'ready' }
    window.host.sendPort()
  })
  await page.getByText('session.ping').waitFor()
  await expect.poll(() => page.getByRole('alertdialog').count()).toBe(0)
})

test('the window takes ports from itself alone, and a new engine closes the client of the old one', async () => {
  const page = await openGate()
  const codes = await page.evaluate(async () => {
    window.host.sendPort('stranger')
    window.host.sendPort()
    const first = await window.connect()
    const pong = await first.call('session.ping')
    // This call comes before the new port is sent, yet it must yield the new client, the same one
    // as a later call. Clients are compared inside the page because identity is lost when a result
    // leaves it.
    const second = window.connect()
    window.host.sendPort()
    const [next, again] = await Promise.all([second, window.connect()])
    const refusal = await first.call('session.ping').catch(({ code }) => code)
    return [pong, refusal, next === again, next !== first]
  })
  expect(codes).toEqual(['session.ping', 'disconnected', true, true])
})

test('a port that closes ends the requests that wait', async () => {
  const page = await openGate()
  const code = await page.evaluate(async () => {
    const port = window.host.sendPort()
    // The request is met with null instead of an answer, and the waiting call must reject, not
    // hang.
    port.onmessage = () => port.postMessage(null)
    const client = await window.connect()
    return client.call('session.ping').catch(({ code }) => code)
  })
  expect(code).toBe('disconnected')
})
