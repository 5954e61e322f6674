import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

const lamp = (id: string, x: number, tag: string, states: object[]) =>
  element(id, 'core.multistate', {
    x,
    w: 150,
    h: 48,
    props: { mode: 'button', states },
    bindings: { value: { tag } },
  })

const panel: ProjectDocument = {
  id: 'panel',
  name: 'Panel',
  settings: { startScreen: 'main' },
  tags: [
    memoryTag('Pump', { dataType: 'bool' }),
    memoryTag('Duty', { dataType: 'int16' }),
    memoryTag('Area', { dataType: 'int16' }),
    memoryTag('Flow', { source: { type: 'memory', initial: 12.34 }, units: 'l/s' }),
  ],
  components: [
    {
      id: 'card',
      name: 'Card',
      width: 400,
      height: 200,
      elements: [
        lamp('pump', 0, 'Pump', [{ value: 'Off' }, { value: 'On' }]),
        lamp('duty', 200, 'Duty', [{ value: '0' }, { value: '1' }, { value: '2' }]),
      ],
    },
  ] as unknown as ProjectDocument['components'],
  screens: [
    screen(
      'main',
      [
        element('card', 'core.component', {
          w: 400,
          h: 200,
          component: 'card',
          events: {
            click: [{ type: 'write', tag: 'Area', value: 1 }],
            press: [{ type: 'write', tag: 'Area', value: 2 }],
          },
        }),
        element('flow', 'core.value', { y: 200, w: 180, h: 76, bindings: { value: { tag: 'Flow' } } }),
        element('tank', 'core.level', {
          x: 500,
          w: 100,
          h: 200,
          props: { look: 'vessel' },
          bindings: { value: { tag: 'Flow' } },
        }),
        element('nowhere', 'core.navButton', { y: 300, w: 180, h: 48, props: { label: 'Nowhere' } }),
      ],
      { width: 800, height: 400 },
    ),
  ] as ProjectDocument['screens'],
}

test('a lamp that is a button writes its next state, and nothing around it acts', async () => {
  const { page, tag } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), panel)
  const pump = page.locator('[data-el="card/pump"] button')
  await pump.click()
  await expect.poll(() => pump.innerText()).toBe('On')
  expect(tag('Pump')).toBe(true)
  await pump.click()
  await expect.poll(() => tag('Pump')).toBe(false)

  const duty = page.locator('[data-el="card/duty"] button')
  await duty.focus()
  for (let repeat = 0; repeat < 5; repeat++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await expect.poll(() => duty.innerText()).toBe('1')
  await duty.press('Enter')
  await expect.poll(() => tag('Duty')).toBe(2)
  expect(tag('Area')).toBe(0)
})

test('a value follows its tag, and a navigation button without a target is no button', async () => {
  const { page, engine } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), panel)
  const flow = page.locator('[data-el="flow"]')
  await expect.poll(() => flow.innerText()).toMatch(/^Value\s+12\.3\s*l\/s$/)
  engine.parts.tags.set('Flow', { v: 1234.5, q: 'bad', ts: Date.now() })
  await expect.poll(() => flow.locator('.q-bad').innerText()).toContain('1,234.5')
  // A bad value can be read on the colour of an alarm, too.
  const fill = (part: string) =>
    page.locator(`[data-el="tank"] ${part}`).evaluate((shape) => getComputedStyle(shape).fill)
  expect([await fill('.ground'), await fill('.value')]).toEqual(['rgb(214, 64, 159)', 'rgb(255, 255, 255)'])
  expect(await page.getByRole('button', { name: 'Nowhere' }).count()).toBe(0)
})

test('a text in Arabic reads from right to left, names in other letters from left to right', async () => {
  const text = 'شغل Pump P-101 الآن'
  const types = ['core.button', 'core.navButton', 'core.text', 'core.toggle', 'core.value']
  const screens = [
    screen(
      'main',
      types.map((type, index) =>
        element(type, type, { y: 80 * index, w: 300, h: 70, props: { text, label: text } }),
      ),
      { width: 800, height: 400 },
    ),
  ] as ProjectDocument['screens']
  const { page } = await openLivePage(new URL('pages/screens.tsx', import.meta.url), { ...panel, screens })
  await page
    .getByText('شغل')
    .nth(types.length - 1)
    .waitFor()
  const orders = await page.evaluate(
    (types) =>
      types.map((type) => {
        const texts = document.createTreeWalker(
          document.querySelector(`[data-el="${type}"]`)!,
          NodeFilter.SHOW_TEXT,
        )
        const words: { word: string; x: number }[] = []
        while (texts.nextNode()) {
          const node = texts.currentNode as Text
          for (const { 0: word, index } of node.data.matchAll(/شغل|Pump|P-101|الآن/g)) {
            const range = document.createRange()
            range.setStart(node, index)
            range.setEnd(node, index + word.length)
            words.push({ word, x: range.getBoundingClientRect().x })
          }
        }
        return words.sort((a, b) => a.x - b.x).map(({ word }) => word)
      }),
    types,
  )
  expect(orders).toEqual(types.map(() => ['الآن', 'Pump', 'P-101', 'شغل']))
})
