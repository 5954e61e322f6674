/*
 * Follows one view from its first values through a tag change and a new sign-in to the loss of the
 * connection, reading the state that the page writes out as text.
 */
import { engineer, plant } from '@zelmora/engine/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

test('a view follows the engine, and tells old values from live ones', async () => {
  const { page, engine, devices, signIn, disconnect } = await openLivePage(
    new URL('pages/values.tsx', import.meta.url),
    plant,
    { users: [{ ...engineer, username: 'ada' }], user: 'eve' },
  )
  const shown = async (id: string) => (await page.locator(`#${id}`).textContent()) ?? ''
  const value = async (tag: string) => JSON.parse(await shown(tag))
  await expect.poll(() => value('Level')).toMatchObject({ v: 40, q: 'good' })
  // A tag that does not exist still gets an answer, only without value or quality.
  expect(await value('Nowhere')).toEqual({ answered: true })
  await expect.poll(() => shown('connections')).toBe('connected')
  engine.parts.tags.set('Level', { v: 41, q: 'good', ts: Date.now() })
  await expect.poll(() => value('Level')).toMatchObject({ v: 41 })
  expect(await shown('user')).toBe('eve')
  signIn('ada')
  await expect.poll(() => shown('user')).toBe('ada')
  expect(devices).toHaveLength(1)
  await disconnect()
  // The last value, 41, stays on display, and only its quality tells that it is old.
  await expect.poll(() => value('Level')).toMatchObject({ v: 41, q: 'bad', sub: 'CommFailure' })
})
