import { element, memoryTag, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { noticed } from '@zelmora/ui/test-support'
import { expect, test } from 'vitest'
import { openLivePage } from '../test-support/live-page.ts'

const running = (name: string) => memoryTag(`${name}.Run`, { dataType: 'bool' })
const faceplate = (id: string, screenId: string, fields: object = {}) =>
  element(id, 'core.faceplate', { w: 400, h: 200, props: { screenId, ...fields } })

const plant = (screens: object[], fields: Partial<ProjectDocument> = {}): ProjectDocument => ({
  id: 'plant',
  name: 'Plant',
  settings: { startScreen: 'main' },
  screens: screens as ProjectDocument['screens'],
  ...fields,
})

test('the classic frame leads to every screen, and those without room are under "More"', async () => {
  const names = ['Main', 'Pumps and valves', 'Water quality', 'Energy and cost']
  const project = plant(
    names.map((name) => screen(name.toLowerCase().replaceAll(' ', '-'), [], { name })),
    { settings: { startScreen: 'main', legacyFrame: true, languages: ['en', 'de'] } },
  )
  const { page } = await openLivePage(new URL('pages/frame.tsx', import.meta.url), project)
  const menu = page.locator('[data-el="hdr-nav"]')
  const more = menu.getByRole('button', { name: 'More screens' })
  await expect.poll(() => menu.getByRole('button').allInnerTexts()).toEqual(['Main', 'More'])

  await more.click()
  await page.keyboard.press('Escape')
  expect(await page.getByRole('button', { name: 'Energy and cost' }).count()).toBe(0)
  await more.click()
  await page.getByRole('button', { name: 'Energy and cost' }).press('Enter')
  await expect.poll(() => more.getAttribute('aria-current')).toBe('page')
  // The focus is back at the button, so that whoever works by keyboard goes on from there.
  expect(await more.evaluate((button) => button === document.activeElement)).toBe(true)
  expect(await page.locator('.hmi-nav-more').count()).toBe(0)

  await page.setViewportSize({ width: 1920, height: 1080 })
  await expect.poll(() => menu.locator('[aria-current]:visible').innerText()).toBe('Energy and cost')
  expect(await more.count()).toBe(0)

  // The browser draws the open list from these colours alone.
  const listColors = () =>
    page
      .getByLabel('Language')
      .locator('option')
      .first()
      .evaluate((option) => [getComputedStyle(option).color, getComputedStyle(option).backgroundColor])
  expect(await listColors()).toEqual(['rgb(227, 228, 230)', 'rgb(43, 44, 48)'])
  const theme = page.locator('[data-el="hdr-theme"] button')
  await theme.click()
  await expect.poll(() => theme.getAttribute('data-theme')).toBe('light')
  expect(await listColors()).toEqual(['rgb(31, 33, 37)', 'rgb(246, 246, 247)'])
  await page.getByLabel('Language').selectOption({ label: 'Deutsch' })
  await expect.poll(() => page.getByLabel('Language').inputValue()).toBe('de')
})

test('a menu that has no room for a word leads everywhere from its own box', async () => {
  const menu = element('menu', 'core.navMenu', { w: 40, h: 40 })
  const project = plant([screen('main', [menu], { width: 400, height: 200 }), screen('pumps')])
  const { page } = await openLivePage(new URL('pages/frame.tsx', import.meta.url), project, {
    viewport: { width: 400, height: 200 },
  })
  const more = page.getByRole('button', { name: 'More screens' })
  await expect.poll(() => more.boundingBox()).toEqual({ x: 0, y: 0, width: 40, height: 40 })
  await more.click()
  await page.getByRole('button', { name: 'pumps' }).click()
  await page.locator('[data-el="menu"]').waitFor({ state: 'detached' })
})

test('a faceplate takes no input until it knows which machine it is for', async () => {
  const start = element('start', 'core.button', {
    w: 100,
    h: 50,
    events: { click: [{ type: 'write', tag: '{pump}.Run', value: true }] },
  })
  const { page, engine, tag } = await openLivePage(
    new URL('pages/screens.tsx', import.meta.url),
    plant(
      [
        screen('main', [faceplate('face', 'unit', { params: [{ name: 'pump', tag: 'Selected' }] })], {
          width: 400,
          height: 200,
        }),
        screen('unit', [start], { params: [{ name: 'pump', type: 'string', default: 'P101' }] }),
      ],
      { tags: [memoryTag('Selected', { dataType: 'string' }), running('P101'), running('P102')] },
    ),
  )
  const select = (v: string | null) =>
    engine.parts.tags.set('Selected', { v, q: v === null ? 'uncertain' : 'good', ts: Date.now() })
  select(null)
  const face = page.locator('[data-el="face"]')
  await face.locator('.waiting [data-el="start"]').waitFor()
  const { x, y } = (await face.locator('[data-el="start"]').boundingBox())!
  await page.mouse.click(x + 10, y + 10)

  select('P102')
  await expect.poll(() => face.locator('[inert]').count()).toBe(0)
  // A sooner press would be the second half of a double click on an element that did not take the first.
  await page.waitForTimeout(500)
  await page.mouse.click(x + 10, y + 10)
  await expect.poll(() => tag('P102.Run')).toBe(true)
  expect(tag('P101.Run')).toBe(false)
})

test('what was begun for one machine ends when the faceplate turns to another', async () => {
  const speed = (name: string) => memoryTag(`${name}.Speed`, { max: 100 })
  const value = { tag: '{pump}.Speed' }
  const { page, engine, tag } = await openLivePage(
    new URL('pages/screens.tsx', import.meta.url),
    plant(
      [
        screen('main', [faceplate('face', 'unit', { params: [{ name: 'pump', tag: 'Selected' }] })], {
          width: 400,
          height: 200,
        }),
        screen(
          'unit',
          [
            element('typed', 'core.numericInput', { w: 200, h: 64, bindings: { value } }),
            element('dragged', 'core.slider', { y: 100, w: 200, h: 60, bindings: { value } }),
            element('fast', 'core.checkbox', {
              ...{ x: 220, y: 100, w: 100, h: 60 },
              bindings: { value: { tag: '{pump}.Fast' } },
            }),
            element('loop', 'core.pidFaceplate', {
              ...{ y: 170, w: 200, h: 160 },
              bindings: { auto: { tag: '{pump}.Fast' } },
            }),
            element('jog', 'core.text', {
              ...{ x: 330, w: 60, h: 60, props: { text: 'Jog' } },
              events: { click: [{ type: 'momentary', tag: '{pump}.Jog' }] },
            }),
            element('name', 'core.text', { x: 330, y: 100, w: 60, h: 60, props: { text: '{pump}' } }),
            element('start', 'core.text', {
              ...{ x: 220, w: 100, h: 60, props: { text: 'Start' } },
              events: { click: [{ type: 'write', tag: '{pump}.Speed', value: 50 }] },
            }),
          ],
          { width: 400, height: 200, params: [{ name: 'pump', type: 'string', default: 'P101' }] },
        ),
      ],
      {
        tags: [
          memoryTag('Selected', { dataType: 'string' }),
          ...['P101', 'P102'].flatMap((pump) => [
            speed(pump),
            ...['Fast', 'Jog'].map((name) => memoryTag(`${pump}.${name}`, { dataType: 'bool' })),
          ]),
        ],
      },
    ),
  )
  const select = (v: string) => engine.parts.tags.set('Selected', { v, q: 'good', ts: Date.now() })
  const typed = page.locator('[data-el="typed"] input')
  select('P101')
  await expect.poll(() => typed.isEnabled()).toBe(true)
  await typed.fill('80')
  select('P102')
  await expect.poll(() => typed.inputValue()).toBe('0')
  await page.keyboard.press('Enter')

  const dragged = page.locator('[data-el="dragged"] input')
  const { x, y, width, height } = (await (await noticed(dragged)).boundingBox())!
  await page.mouse.move(x + 12, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + width / 2, y + height / 2)
  await expect.poll(() => dragged.inputValue()).not.toBe('0')
  select('P101')
  await expect.poll(() => dragged.inputValue()).toBe('0')
  await page.mouse.up()

  await (await noticed(page.locator('[data-el="fast"] label'))).hover()
  await page.mouse.down()
  await typed.fill('3')
  select('P102')
  await expect.poll(() => typed.inputValue()).toBe('0')
  await page.mouse.up()

  await (await noticed(page.locator('[data-el="loop"] .mode button'))).hover()
  await page.mouse.down()
  select('P101')
  await page.getByText('P101').waitFor()
  await typed.fill('3')
  select('P102')
  await expect.poll(() => typed.inputValue()).toBe('0')
  await page.mouse.up()
  expect(tag('P102.Fast')).toBe(false)

  // The value that was held up is written by now, so that there is nothing to warn of.
  await (await noticed(page.locator('[data-el="jog"]'))).hover()
  await page.mouse.down()
  await expect.poll(() => tag('P102.Jog')).toBe(true)
  await typed.fill('3')
  select('P101')
  await expect.poll(() => typed.inputValue()).toBe('0')
  await page.mouse.up()
  await expect.poll(() => tag('P102.Jog')).toBe(false)
  expect(await page.getByText('Nothing done').count()).toBe(0)

  await (await noticed(page.locator('[data-el="start"]'))).hover()
  await page.mouse.down()
  await typed.fill('3')
  select('P102')
  await expect.poll(() => typed.inputValue()).toBe('0')
  await page.mouse.up()
  await page.getByText('The button changed while it was pressed.').waitFor()

  // The engine carries out writes in their order, so that this one shows that no other came before.
  await typed.fill('7')
  await typed.press('Enter')
  await expect.poll(() => tag('P102.Speed')).toBe(7)
  expect([tag('P101.Speed'), tag('P101.Fast'), tag('P102.Fast')]).toEqual([0, false, false])
})

test('faceplates end where they would contain themselves, and six deep', async () => {
  const chain = Array.from({ length: 9 }, (_, level) =>
    screen(`s${level}`, [faceplate('next', `s${level + 1}`)]),
  )
  const { page } = await openLivePage(
    new URL('pages/screens.tsx', import.meta.url),
    plant([
      screen('main', [faceplate('one', 'other'), faceplate('two', 'other')]),
      screen('other', [faceplate('back', 'main')]),
      ...chain,
    ]),
  )
  const notes = page.getByText('cannot embed this screen')
  await expect.poll(() => notes.count()).toBe(2)
  await page.evaluate(() => window.showScreens('s0'))
  await expect.poll(() => notes.count()).toBe(1)
  expect(await page.locator('.hmi-faceplate').count()).toBe(6)
})
