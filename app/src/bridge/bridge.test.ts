/*
 * Calls the page's API over a hand-made bridge and checks what crosses it in both directions.
 * `open` builds a fresh API for each test; `calls` records what the page sends, `answers` sets the
 * reply for a channel, and `says` plays the main process. Since the API keeps the last announced
 * file in its closure, the order of the steps within a test matters.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import type { HostApi, IncomingAnnouncement } from '../shared/host-api.ts'

/**
 * A type query loads nothing. The module calls `openPageBridge` as it loads, so a static import
 * would run it before `window` is stubbed.
 */
let hostApi: typeof import('./bridge.ts').hostApi

beforeAll(async () => {
  // Without a page, the module only offers its functions.
  vi.stubGlobal('window', {})
  ;({ hostApi } = await import('./bridge.ts'))
})

function open() {
  const listeners = new Map<string, (payload: unknown) => void>()
  const calls: unknown[][] = []
  const answers: Record<string, () => Promise<unknown>> = {}
  const zm: HostApi = hostApi({
    invoke(channel, payload) {
      // A request without a payload is recorded as `[channel]`, so the tests can tell it from one
      // that carries an object.
      calls.push(payload === undefined ? [channel] : [channel, payload])
      return answers[channel]?.() ?? Promise.resolve(null)
    },
    send: (channel) => calls.push([channel]),
    on(channel, listener) {
      listeners.set(channel, listener)
      return () => listeners.delete(channel)
    },
    onPort: () => {},
  })
  return {
    zm,
    calls,
    answers,
    says: (channel: string, payload: unknown) => listeners.get(channel)?.(payload),
  }
}

test('a file that came early is announced to who subscribes late, until it is taken', async () => {
  const { zm, answers, says } = open()
  says('pkg:incoming', { name: 'old.zmproj', size: 1 })
  says('pkg:incoming', { name: 'new.zmproj', size: 2 })
  const heard: string[] = []
  const hear = ({ name }: IncomingAnnouncement) => heard.push(name)
  const end = zm.onIncoming(hear)
  // Both announcements came before anyone subscribed, and the second replaced the first, so the
  // late subscriber hears one name.
  expect(heard).toEqual(['new.zmproj'])

  answers['pkg:take-incoming'] = () => Promise.reject(new Error('forbidden: sign in'))
  await expect(zm.takeIncoming()).rejects.toThrow('forbidden: sign in')
  zm.onIncoming(hear)
  // The failed take kept the announcement, so subscribing again repeats it at once.
  expect(heard).toHaveLength(2)

  answers['pkg:take-incoming'] = async () => ({ name: 'new.zmproj', data: '' })
  await zm.takeIncoming()
  zm.onIncoming(() => heard.push('again'))
  expect(heard).toHaveLength(2)
  end()
  // `hear` was added twice but is held once in the set, so one call ends both subscriptions and a
  // second changes nothing. The `again` callback stays subscribed.
  end()
  says('pkg:incoming', { name: 'next.zmproj', size: 3 })
  expect(heard.slice(2)).toEqual(['again'])
})

test('names its requests as the main process knows them', () => {
  const { zm, calls } = open()
  zm.remote.pairStart()
  zm.remote.pairKey('KEY', 'Panel')
  zm.remote.setServer('https://a')
  zm.engine.recover('retry')
  zm.requestEnginePort()
  expect(calls).toEqual([
    ['remote:pair-start', { name: undefined }],
    ['remote:pair-key', { key: 'KEY', name: 'Panel' }],
    ['remote:set-server', { url: 'https://a' }],
    ['engine:recover', 'retry'],
    ['engine:port'],
  ])
  expect(Object.isFrozen(zm) && Object.isFrozen(zm.remote)).toBe(true)
})
