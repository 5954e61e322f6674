import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { fingerOn, openTestPage } from '../test-support/index.ts'

const openKit = (options = {}) => openTestPage(new URL('pages/kit.tsx', import.meta.url), options)
const level = (page: Page) => page.getByRole('textbox', { name: 'Start level' })
const focused = (page: Page) => page.evaluate(() => document.activeElement?.textContent)

test('a number box shows what its owner holds after every entry', async () => {
  const page = await openKit()
  const box = level(page)
  await box.fill('30*2+5')
  await box.press('Enter')
  expect(await box.inputValue()).toBe('65')
  await box.fill('500')
  await box.blur()
  expect(await box.inputValue()).toBe('90')
  await box.fill('nonsense')
  await box.blur()
  expect(await box.inputValue()).toBe('90')
  // The press that enters the box selects its text.
  await box.click()
  await page.keyboard.type('85')
  await box.blur()
  expect(await box.inputValue()).toBe('85')
  await box.press('Shift+ArrowDown')
  await box.press('Alt+ArrowDown')
  expect(await box.inputValue()).toBe('74.9')
  await box.fill('')
  await box.blur()
  expect(await box.inputValue()).toBe('')
})

test('dragging the label changes the number until the button is up, wherever that happens', async () => {
  const page = await openKit()
  const box = level(page)
  const handle = (await page.getByText('H', { exact: true }).boundingBox())!
  const [x, y] = [handle.x + 3, handle.y + 5]
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x + 10, y + 200)
  expect(await box.inputValue()).toBe('72')
  // The release outside the window never arrives; the next movement tells that no button is down.
  await page.getByText('H', { exact: true }).dispatchEvent('pointermove', { pointerId: 1, buttons: 0 })
  await page.mouse.move(x + 20, y)
  expect(await box.inputValue()).toBe('72')
  expect(await page.evaluate(() => document.body.className)).toBe('')
  await page.mouse.up()
})

test('a dialog gives the focus back, and leaves Escape to a field that uses it', async () => {
  const page = await openKit()
  const opener = page.getByRole('button', { name: 'Open dialog' })
  const dialog = page.getByRole('dialog')
  await opener.focus()
  await page.keyboard.press('Enter')
  await dialog.getByLabel('Reason').and(page.locator(':focus')).waitFor()
  const dose = dialog.getByRole('textbox', { name: 'Dose' })
  await dose.fill('7')
  await page.keyboard.press('Escape')
  expect(await dose.inputValue()).toBe('62')
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })
  await expect.poll(() => focused(page)).toBe('Open dialog')
})

test('on a touch panel a list has rows for fingers, and Escape closes it alone', async () => {
  const page = await openKit({ hasTouch: true })
  await page.getByRole('button', { name: 'Open dialog' }).tap()
  const dialog = page.getByRole('dialog')
  const mode = dialog.getByLabel('Mode')
  const off = dialog.getByRole('option', { name: 'Off' })
  await mode.tap()
  expect((await off.boundingBox())!.height).toBeGreaterThanOrEqual(44)
  const ground = () => off.evaluate((option) => getComputedStyle(option).backgroundColor)
  const before = await ground()
  await off.hover()
  expect(await ground()).not.toBe(before)
  await page.keyboard.press('Escape')
  await off.waitFor({ state: 'hidden' })
  expect(await dialog.count()).toBe(1)
  await mode.tap()
  await off.tap()
  expect(await mode.inputValue()).toBe('none')
  await mode.and(page.locator(':focus')).waitFor()
  const ring = () => mode.evaluate((list) => getComputedStyle(list).outlineStyle)
  expect(await ring()).toBe('none')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Shift+Tab')
  expect(await ring()).toBe('solid')
})

test('a finger that rests on a button or a list has pressed it', async () => {
  const page = await openKit({ hasTouch: true })
  const finger = await fingerOn(page)
  await finger.rest(page.getByRole('button', { name: 'Open dialog' }))
  const dialog = page.getByRole('dialog')
  await finger.rest(dialog.getByLabel('Mode'))
  await dialog.getByRole('option', { name: 'Off' }).waitFor()
})

test('a finger beside a number box ends the entry', async () => {
  const page = await openKit({ hasTouch: true })
  const box = level(page)
  await box.fill('500')
  await page.touchscreen.tap(900, 600)
  await expect.poll(() => box.inputValue()).toBe('90')
})

test.each(['a pen', 'a finger'])(
  'what %s has pressed is not pressed again by the next finger',
  async (by) => {
    const page = await openKit({ hasTouch: true })
    const pressed = await page.evaluateHandle(() => {
      document.body.innerHTML = '<button><b>First</b></button> <button><b>Second</b></button>'
      const texts: (string | null)[] = []
      addEventListener('click', ({ target }) => texts.push((target as Element).textContent))
      return texts
    })
    const [first, second] = [page.getByText('First'), page.getByText('Second')]
    const finger = await fingerOn(page)
    if (by === 'a pen') {
      const browser = await page.context().newCDPSession(page)
      const { x, y } = (await first.boundingBox())!
      await browser.send('Emulation.setEmitTouchEventsForMouse', { enabled: false })
      for (const type of ['mousePressed', 'mouseReleased'] as const) {
        const place = { x: x + 9, y: y + 9, button: 'left', clickCount: 1 } as const
        await browser.send('Input.dispatchMouseEvent', { type, ...place, pointerType: 'pen' })
      }
      await browser.send('Emulation.setEmitTouchEventsForMouse', { enabled: true })
    } else {
      await finger.down(first)
      await page.waitForTimeout(100)
      // The button is drawn anew, as by a new value.
      await first.evaluate((text) => text.replaceWith(text.cloneNode(true)))
      await finger.up()
    }
    await expect.poll(() => pressed.jsonValue()).toEqual(['First'])
    await finger.down(second)
    await finger.up()
    await expect.poll(() => pressed.jsonValue()).toContain('Second')
    expect(await pressed.jsonValue()).toEqual(['First', 'Second'])
  },
)

test('a question is answered once, and leaves nothing behind', async () => {
  const page = await openKit()
  const ask = page.getByRole('button', { name: 'Ask' })
  const answer = page.getByRole('status').or(page.locator('output')).first()
  const hosts = await page.locator('body > div').count()
  await ask.click()
  await page.getByRole('dialog', { name: 'Delete "Storm"?' }).getByText('Delete', { exact: true }).click()
  await expect.poll(() => answer.textContent()).toBe('confirm')
  await ask.click()
  await page.keyboard.press('Escape')
  await expect.poll(() => answer.textContent()).toBe('cancel')
  await expect.poll(() => page.locator('body > div').count()).toBe(hosts)
  await expect.poll(() => focused(page)).toBe('Ask')
})

test('a toast can be used while a dialog is open, and lets presses beside it through', async () => {
  const page = await openKit()
  await page.getByText('Show toasts').click()
  await page.getByText('Open dialog').click()
  await page.getByRole('button', { name: 'Log in', includeHidden: true }).click()
  expect(await page.getByRole('dialog').isVisible()).toBe(true)
  await expect.poll(() => page.locator('.zm-toast').count()).toBe(2)
  const beside = await page.evaluate(() => {
    const box = document.querySelector('.zm-toasts')!.getBoundingClientRect()
    return document.elementFromPoint(box.right - 10, box.top + 68)?.closest('.zm-toasts') === null
  })
  expect(beside).toBe(true)
})

test('where calm is asked for, nothing repeats', async () => {
  const page = await openKit({ reducedMotion: 'reduce' })
  const spinner = page.locator('.zm-spin')
  expect(await spinner.evaluate((node) => getComputedStyle(node).animationIterationCount)).toBe('1')
})

test('the theme follows the system while nobody chose one, and is kept', async () => {
  const page = await openKit({ colorScheme: 'light' })
  const theme = () => page.evaluate(() => document.documentElement.dataset.theme)
  expect(await theme()).toBe('dark')
  await page.evaluate(() => localStorage.setItem('zm-theme', 'system'))
  await page.reload()
  await expect.poll(theme).toBe('light')
  await page.emulateMedia({ colorScheme: 'dark' })
  await expect.poll(theme).toBe('dark')
})

test('a hidden window keeps nothing of what comes and goes in it', async () => {
  const page = await openKit()
  const browser = await page.context().newCDPSession(page)
  const countNodes = async () => {
    await browser.send('HeapProfiler.collectGarbage')
    return (await browser.send('Memory.getDOMCounters')).nodes
  }
  await page.evaluate(() => {
    Object.defineProperty(document, 'hidden', { value: true })
    window.requestAnimationFrame = () => 0
  })
  const before = await countNodes()
  await page.evaluate(async () => {
    for (let round = 0; round < 1000; round++) {
      const button = document.body.appendChild(document.createElement('button'))
      await Promise.resolve()
      button.remove()
      await Promise.resolve()
    }
  })
  expect(await countNodes()).toBeLessThan(before + 500)
})
