import { deviceTag, element, engineer, memoryTag, packageOf, plc, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { noticed } from '@zelmora/ui/test-support'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

/** A button of 100 by 60 pixels in rows of six. Only its events act, whatever widget is drawn. */
const button = (place: number, id: string, events: object, fields: object = {}) =>
  element(id, 'core.text', {
    x: 10 + (place % 6) * 120,
    y: 10 + Math.floor(place / 6) * 80,
    w: 100,
    h: 60,
    props: { text: id },
    events,
    ...fields,
  })
const hold = (tag: string) => ({ click: [{ type: 'momentary', tag }] })
const write = (tag: string, value: unknown) => ({ type: 'write', tag, value })

const SPEED = { dataType: 'uint16', source: { type: 'device', connectionId: 'plc', address: 'HR5' } } as const

const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  connections: [plc],
  tags: [
    ...['Left', 'Right', 'Pump', 'Fan', 'Open', 'Ready'].map((name) => memoryTag(name, { dataType: 'bool' })),
    memoryTag('Machine', { dataType: 'string', source: { type: 'memory', initial: 'Pump' } }),
    deviceTag('Valve'),
    deviceTag('Speed', SPEED),
    deviceTag('Jog', { source: { type: 'device', connectionId: 'plc', address: 'C2' } }),
  ] as ProjectDocument['tags'],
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
        button(0, 'left', hold('Left')),
        button(1, 'right', hold('Right')),
        button(2, 'pump', { click: [{ type: 'toggle', tag: 'Pump' }] }),
        button(3, 'jog', {
          press: [write('Valve', true), write('Jog', true)],
          release: [write('Jog', false)],
        }),
        button(4, 'lifted', { release: [write('Open', true)] }),
        button(
          6,
          'card',
          { click: [{ type: 'toggle', tag: 'Fan' }] },
          { type: 'core.component', component: 'card' },
        ),
        button(
          7,
          'hidden',
          { click: [{ type: 'toggle', tag: 'Fan' }] },
          { type: 'core.component', component: 'card', bindings: { visible: { tag: 'Open' } } },
        ),
        button(8, 'leave', {
          press: [write('Jog', true), { type: 'navigate', screenId: 'other' }],
          release: [write('Jog', false)],
        }),
        button(9, 'ready', hold('Left'), { bindings: { enabled: { tag: 'Ready' } } }),
        button(10, 'start', { click: [write('Valve', true), write('Jog', true)] }),
        button(12, 'ramp', { press: [write('Speed', 50)], release: [write('Speed', 0)] }),
        button(11, 'stop', { click: [write('Jog', false)] }),
      ],
      { width: 740, height: 400 },
    ),
    screen('other', [], { width: 740, height: 400 }),
    screen(
      'hall',
      [
        element('unit', 'core.faceplate', {
          ...{ w: 100, h: 60 },
          props: { screenId: 'unit', params: [{ name: 'machine', tag: 'Machine' }] },
        }),
      ],
      { width: 740, height: 400 },
    ),
    screen('unit', [button(0, 'run', { screenOpen: [write('{machine}', true)] })], {
      ...{ width: 120, height: 80 },
      params: [{ name: 'machine', type: 'string', default: 'Fan' }],
    }),
  ] as ProjectDocument['screens'],
}

async function openPanel(options = {}) {
  const live = await openLivePage(new URL('pages/screens.tsx', import.meta.url), panel, options)
  await live.page.locator('[data-el="pump"].clickable').waitFor()
  const values = (...tags: string[]) => tags.map(live.tag)
  return { ...live, values }
}

/** Several fingers on the page, through the browser's own input. */
async function fingersOn(page: Page) {
  const browser = await page.context().newCDPSession(page)
  const touch = async (
    type: 'touchStart' | 'touchMove' | 'touchEnd',
    finger: number,
    id?: string,
    right = 0,
  ) => {
    if (id !== undefined) {
      const { x, y } = await centre(id)
      places.set(finger, { x: x + right, y, id: finger })
    }
    await browser.send('Input.dispatchTouchEvent', {
      type,
      touchPoints: type === 'touchEnd' ? [places.get(finger)!] : [...places.values()],
    })
    if (type === 'touchEnd') places.delete(finger)
  }
  const places = new Map<number, { x: number; y: number; id: number }>()
  const centre = async (id: string) => {
    const { x, y, width, height } = (await page.locator(`[data-el="${id}"]`).boundingBox())!
    return { x: x + width / 2, y: y + height / 2 }
  }
  return {
    press: (finger: number, id: string) => touch('touchStart', finger, id),
    slide: (finger: number, id: string, right = 0) => touch('touchMove', finger, id, right),
    lift: (finger: number) => touch('touchEnd', finger),
  }
}

test('two hands hold two outputs, each until its own finger goes up or slides off', async () => {
  const { page, values } = await openPanel({ hasTouch: true })
  const fingers = await fingersOn(page)
  await fingers.press(1, 'left')
  await fingers.press(2, 'right')
  await expect.poll(() => values('Left', 'Right')).toEqual([true, true])
  // A finger is never quite still, which the browser must not take for scrolling.
  for (const right of [10, 20, 30, 40]) await fingers.slide(2, 'right', right)
  expect(await page.locator('.held').count()).toBe(2)
  await fingers.lift(1)
  await expect.poll(() => values('Left', 'Right')).toEqual([false, true])
  await fingers.slide(2, 'pump')
  await expect.poll(() => values('Left', 'Right')).toEqual([false, false])
  await fingers.lift(2)
  expect(values('Pump')).toEqual([false])
})

test('a finger taps while another one holds, which gives no click in the browser', async () => {
  const { page, values } = await openPanel({ hasTouch: true })
  const fingers = await fingersOn(page)
  await fingers.press(1, 'left')
  await fingers.press(2, 'pump')
  await fingers.lift(2)
  await expect.poll(() => values('Left', 'Pump')).toEqual([true, true])
  await fingers.lift(1)
  await expect.poll(() => values('Left', 'Pump')).toEqual([false, true])
})

test('what is pressed is what acts, and letting go elsewhere does nothing', async () => {
  const { page, values, engine } = await openPanel()
  const at = async (id: string) => {
    const box = await page.locator(`[data-el="${id}"]`).boundingBox()
    return [box!.x + 50, box!.y + 30] as const
  }
  const drag = async (from: string, to: string) => {
    await page.mouse.move(...(await at(from)))
    await page.mouse.down()
    await page.mouse.move(...(await at(to)))
    await page.mouse.up()
  }
  await drag('pump', 'card/face')
  await drag('card/face', 'pump')
  await page.mouse.click(...(await at('card/face')))
  await expect.poll(() => values('Pump', 'Fan')).toEqual([false, true])

  // Presses the click area of an instance that is not drawn, and then of one that is.
  const [x, y] = await at('card/face')
  await page.mouse.click(x + 120, y)
  engine.parts.tags.set('Open', { v: true, q: 'good', ts: Date.now() })
  await noticed(page.locator('[data-el="hidden/face"]'))
  expect(values('Fan')).toEqual([true])
  await page.mouse.click(x + 120, y)
  await expect.poll(() => values('Fan')).toEqual([false])
})

/** Lets the device keep the valve's command until the answered function is called. */
function holdValve([device]: Awaited<ReturnType<typeof openPanel>>['devices']): () => void {
  let answer = () => {}
  device!.respond = (tag) =>
    tag === 'Valve'
      ? new Promise((resolve) => {
          answer = () => resolve(undefined)
        })
      : undefined
  return () => answer()
}

test.each([
  ['a stop', 'Jog stays as it is'],
  ['the next user', 'Interrupted'],
])('a start that waits for a slow device switches nothing on after %s', async (what, told) => {
  const { page, devices, signIn } = await openPanel({
    users: ['ann', 'bob'].map((username) => ({ ...engineer, username })),
  })
  const answer = holdValve(devices)
  const [device] = devices
  await page.locator('[data-el="start"]').click()
  await expect.poll(() => device!.written).toEqual([['Valve', true]])
  if (what === 'a stop') {
    await page.locator('[data-el="stop"]').click()
    await expect.poll(() => device!.written.length).toBe(2)
  } else signIn('bob')
  answer()
  await page.getByText(told, { exact: true }).waitFor()
  expect(device!.written.slice(1)).toEqual(what === 'a stop' ? [['Jog', false]] : [])
})

test('"off" never overtakes "on", however slow the device and short the tap', async () => {
  const { page, devices } = await openPanel()
  const answer = holdValve(devices)
  const [device] = devices
  await page.locator('[data-el="jog"]').click()
  await expect.poll(() => device!.written).toEqual([['Valve', true]])
  answer()
  await expect
    .poll(() => device!.written)
    .toEqual([
      ['Valve', true],
      ['Jog', true],
      ['Jog', false],
    ])
})

test('what is pressed while the engine hangs is not done afterwards, but what ends an output is', async () => {
  const { page, devices, values } = await openPanel()
  await page.evaluate(() => {
    const element = (id: string) => document.querySelector(`[data-el="${id}"]`)!
    const press = () => {
      for (const id of ['lifted', 'jog']) {
        for (const type of ['keydown', 'keyup']) {
          element(id).dispatchEvent(new KeyboardEvent(type, { key: 'Enter', code: 'Enter', bubbles: true }))
        }
      }
      element('pump').dispatchEvent(new MouseEvent('click', { bubbles: true }))
    }
    setTimeout(press, 1000)
  })
  // This blocks the engine, which runs in this very thread.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 8000)
  await expect.poll(() => devices[0]!.written).toEqual([['Jog', false]])
  await page.getByText('Write to Open failed').waitFor()
  expect(values('Pump', 'Open')).toEqual([false, false])
})

test('a key holds until it goes up, whatever else is pressed, or until the focus leaves', async () => {
  const { page, values } = await openPanel()
  const left = page.locator('[data-el="left"]')
  await left.focus()
  for (const end of [() => page.keyboard.up('Space'), () => page.locator('[data-el="right"]').focus()]) {
    await left.focus()
    await page.keyboard.down('Space')
    await expect.poll(() => values('Left')).toEqual([true])
    await page.keyboard.down('Control')
    await end()
    await expect.poll(() => values('Left')).toEqual([false])
    await page.keyboard.up('Control')
    await page.keyboard.up('Space')
  }
})

test.each(['blur', 'pagehide', 'disabled', 'screen'])('"%s" ends what is held', async (end) => {
  const { page, engine, devices, values } = await openPanel()
  const setReady = (v: boolean) => engine.parts.tags.set('Ready', { v, q: 'good', ts: Date.now() })
  setReady(true)
  await page.locator('[data-el="ready"].clickable').hover()
  await page.mouse.down()
  await expect.poll(() => values('Left')).toEqual([true])
  if (end === 'disabled') setReady(false)
  else if (end === 'screen') await page.evaluate(() => window.showScreens('other'))
  else await page.evaluate((name) => window.dispatchEvent(new Event(name)), end)
  await expect.poll(() => values('Left')).toEqual([false])
  expect(devices[0]!.written).toEqual([])
})

test('what a button holds goes off though a deploy has changed its tag', async () => {
  const { page, devices, engine } = await openPanel()
  await page.locator('[data-el="ramp"]').hover()
  await page.mouse.down()
  const written = () => devices.flatMap((device) => device.written)
  await expect.poll(written).toEqual([['Speed', 50]])
  const tags = panel.tags!.map((tag) => (tag.name === 'Speed' ? { ...tag, min: 10, units: 'rpm' } : tag))
  await engine.deployPackage(packageOf({ ...panel, tags }, [engineer]), 'test')
  await page.mouse.up()
  await expect.poll(written).toEqual([
    ['Speed', 50],
    ['Speed', 0],
  ])
})

test('what a button holds goes off when somebody without any right takes over', async () => {
  const { page, devices, signIn } = await openPanel({
    users: [{ username: 'vic', roles: ['viewer'] }],
    user: 'eve',
  })
  const [device] = devices
  await page.locator('[data-el="jog"]').hover()
  await page.mouse.down()
  await expect.poll(() => device!.written.length).toBe(2)
  signIn('vic')
  await expect.poll(() => device!.written.slice(2)).toEqual([['Jog', false]])
})

test('the release actions of a button run although its own press has closed the screen', async () => {
  const { page, devices } = await openPanel()
  await page.locator('[data-el="leave"]').hover()
  await page.mouse.down()
  await expect
    .poll(() => devices[0]!.written)
    .toEqual([
      ['Jog', true],
      ['Jog', false],
    ])
})

test('a faceplate begins nothing before it knows its machine', async () => {
  const { page, values } = await openPanel()
  await page.evaluate(() => window.showScreens('hall'))
  await expect.poll(() => values('Pump', 'Fan')).toEqual([true, false])
})

test('of two copies of a screen only the pressed one looks held', async () => {
  const { page } = await openPanel()
  await page.evaluate(() => window.showScreens('main', 'main'))
  await page.locator('[data-el="left"]').first().hover()
  await page.mouse.down()
  await page.locator('.held').waitFor()
  expect(await page.locator('.held').count()).toBe(1)
})
