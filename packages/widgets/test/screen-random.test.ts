import { seededRandom } from '@zelmora/basics/test-support'
import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import type { CDPSession, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** For a long run: SEEDS=50 npx vitest run packages/widgets/test/screen-random */
const SEEDS = Number(process.env.SEEDS ?? 1)
const ROUNDS = 2
const STEPS = 25

/** Outputs that are on only while a button of their own is held. */
const HELD = ['Hold1', 'Hold2', 'Hold3', 'Hold4', 'Hold5']
/** Outputs that are switched on and off by two lists of actions. When the engine is lost, they stay as they are. */
const SWITCHED = ['Jog1', 'Jog2', 'Jog3']
const OUTPUTS = [...HELD, ...SWITCHED]

let places = 0
const button = (id: string, events: object, fields: object = {}) => {
  const place = places++ % 12
  return element(id.replaceAll(' ', '-'), 'core.text', {
    x: 10 + (place % 4) * 120,
    y: 10 + Math.floor(place / 4) * 80,
    w: 100,
    h: 60,
    props: { text: id },
    events: { click: [], ...events },
    ...fields,
  })
}
const hold = (tag: string, ...more: object[]) => ({ click: [{ type: 'momentary', tag }, ...more] })
const jog = (tag: string, ...more: object[]) => ({
  press: [{ type: 'write', tag, value: true }, ...more],
  release: [{ type: 'write', tag, value: false }],
})
const card = { type: 'core.component', component: 'card' }
const size = { width: 500, height: 260 }
const popup = (id: string, mode: string, elements: object[]) =>
  screen(id, elements, { ...size, kind: 'popup', popup: { mode, chrome: 'system' } })
const open = (screenId: string) => ({ type: 'openPopup', screenId, params: {} })
const go = (screenId: string) => ({ type: 'navigate', screenId })

const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  tags: [...OUTPUTS, 'Ready', 'Asked'].map((name) =>
    memoryTag(name, {
      dataType: 'bool',
      source: { type: 'memory', initial: name === 'Ready' },
      ...(name === 'Asked' && { confirmMode: 'afterEntry' }),
    }),
  ),
  components: [
    {
      id: 'card',
      name: 'Card',
      width: 100,
      height: 60,
      elements: [element('face', 'core.text', { w: 100, h: 60, props: { text: 'Card' } })],
    },
  ] as unknown as ProjectDocument['components'],
  screens: [
    screen(
      'main',
      [
        button('one', hold('Hold1')),
        button('two', hold('Hold2'), card),
        button('ready', hold('Hold3'), { bindings: { enabled: { tag: 'Ready' } } }),
        button('jog', jog('Jog1')),
        button('jog and open', jog('Jog2', open('modal'))),
        button('hold and open', hold('Hold4', open('floating'))),
        button('jog and ask', jog('Jog3', { type: 'toggle', tag: 'Asked' })),
        button('leave', jog('Jog1', go('other'))),
        button('pulse', { click: [{ type: 'pulse', tag: 'Hold5', ms: 100 }] }),
        button('shown', jog('Jog2'), { ...card, bindings: { visible: { tag: 'Ready' } } }),
        button('ask', { click: [{ type: 'toggle', tag: 'Asked' }] }),
        button('open', { click: [open('floating')] }),
      ],
      size,
    ),
    screen(
      'other',
      [button('back', hold('Hold1', go('main'))), button('home', jog('Jog1', go('main')))],
      size,
    ),
    popup('modal', 'modal', [
      button('m hold', hold('Hold2')),
      button('m close', jog('Jog3', { type: 'closePopup' })),
    ]),
    popup('floating', 'floating', [
      button('f hold', hold('Hold3'), card),
      button('f close', hold('Hold4', { type: 'closePopup' })),
    ]),
  ] as ProjectDocument['screens'],
}

interface Place {
  x: number
  y: number
}

/** Several fingers and a mouse, whose moves go anywhere. */
class Hands {
  readonly #page: Page
  readonly #browser: CDPSession
  readonly #fingers = new Map<number, Place>()
  isMouseDown = false

  constructor(page: Page, browser: CDPSession) {
    this.#page = page
    this.#browser = browser
  }

  /** Puts a finger down, or moves it when it is down already. */
  async touch(id: number, place: Place): Promise<void> {
    const type = this.#fingers.has(id) ? 'touchMove' : 'touchStart'
    this.#fingers.set(id, place)
    await this.#send(
      type,
      [...this.#fingers].map(([id, place]) => ({ id, ...place })),
    )
  }

  async lift(id: number): Promise<void> {
    const place = this.#fingers.get(id)
    if (!place) return
    this.#fingers.delete(id)
    await this.#send('touchEnd', [{ id, ...place }])
  }

  async cancel(): Promise<void> {
    if (this.#fingers.size === 0) return
    this.#fingers.clear()
    await this.#send('touchCancel', [])
  }

  async mouse(place: Place): Promise<void> {
    await this.#page.mouse.move(place.x, place.y)
    await this.#page.mouse[this.isMouseDown ? 'up' : 'down']()
    this.isMouseDown = !this.isMouseDown
  }

  async letGo(): Promise<void> {
    for (const id of [...this.#fingers.keys()]) await this.lift(id)
    if (this.isMouseDown) await this.mouse({ x: 1, y: 1 })
  }

  async #send(type: string, touchPoints: (Place & { id: number })[]): Promise<void> {
    await this.#browser.send('Input.dispatchTouchEvent', { type: type as 'touchMove', touchPoints })
  }
}

test.each(Array.from({ length: SEEDS }, (_, index) => index + 1))(
  'whatever hands and keys do, nothing stays on once they let go (seed %i)',
  async (seed) => {
    const random = seededRandom(seed)
    const { page, engine, tag } = await openLivePage(new URL('pages/stage.tsx', import.meta.url), panel, {
      hasTouch: true,
      viewport: { width: 1000, height: 520 },
      // The engine must not end a hold by itself that the window has forgotten to release.
      engineOptions: { holdHeartbeatMs: 600_000 },
    })
    const hands = new Hands(page, await page.context().newCDPSession(page))
    const keys = new Set<string>()
    const done: string[] = []
    const setReady = (v: boolean) => engine.parts.tags.set('Ready', { v, q: 'good', ts: Date.now() })
    /** A place that is mostly on some button. */
    const somewhere = async (): Promise<Place> => {
      const boxes = await page
        .locator('[data-el], .hmi-popup button, [role=dialog] button')
        .evaluateAll((all) =>
          all.map((one) => {
            const { x, y, width, height } = one.getBoundingClientRect()
            return { x: x + width / 2, y: y + height / 2 }
          }),
        )
      const box = boxes[random(boxes.length + 1)]
      return box ?? { x: random(1000), y: random(520) }
    }

    const steps: Record<string, () => Promise<unknown>> = {
      touch: async () => hands.touch(random(3), await somewhere()),
      'touch again': async () => hands.touch(random(3), await somewhere()),
      lift: () => hands.lift(random(3)),
      cancel: () => hands.cancel(),
      mouse: async () => hands.mouse(await somewhere()),
      key: async () => {
        const key = ['Space', 'Enter', 'Control', 'Tab', 'Escape'][random(5)]!
        const isDown = keys.delete(key)
        if (!isDown) keys.add(key)
        await page.keyboard[isDown ? 'up' : 'down'](key)
      },
      focus: () =>
        page.evaluate((at) => {
          const all = document.querySelectorAll<HTMLElement>('[data-el][tabindex]')
          all[at % all.length]?.focus()
        }, random(12)),
      blur: () => page.evaluate(() => window.dispatchEvent(new Event('blur'))),
      hide: () => page.evaluate(() => window.dispatchEvent(new Event('pagehide'))),
      disable: async () => setReady(random(2) === 0),
      reconnect: () => page.evaluate(() => window.reconnect()),
      wait: () => page.waitForTimeout(random(150)),
    }
    const names = Object.keys(steps)

    await page.locator('[data-el="one"].clickable').waitFor()
    for (let round = 0; round < ROUNDS; round++) {
      let wasLost = false
      for (let step = 0; step < STEPS; step++) {
        const name = names[random(names.length)]!
        done.push(name)
        wasLost ||= name === 'reconnect'
        await steps[name]!()
      }
      await hands.letGo()
      for (const key of keys) await page.keyboard.up(key)
      keys.clear()
      // An open question of a list of actions holds up its "off".
      for (let open = 0; open < 5; open++) await page.keyboard.press('Escape')
      const on = () => (wasLost ? HELD : OUTPUTS).filter((name) => tag(name))
      await expect.poll(on, { message: done.join(', ') }).toEqual([])
      await expect.poll(() => page.locator('.held').count()).toBe(0)
      for (const name of SWITCHED) engine.parts.tags.set(name, { v: false, q: 'good', ts: Date.now() })
    }
  },
)
