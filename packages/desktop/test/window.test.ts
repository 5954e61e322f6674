import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest'
import { chooseOpenPath, chooseSavePath } from '../src/browser/dialogs.ts'
import { findBrowser, launchBrowser } from '../src/browser/launch.ts'
import { printHtml } from '../src/browser/pdf-printer.ts'
import { TestWindow } from '../test-support/test-window.ts'
import { VirtualScreen } from '../test-support/virtual-screen.ts'

let screen: VirtualScreen
let page: TestWindow | undefined

beforeAll(async () => {
  screen = await VirtualScreen.start()
  process.env.DISPLAY = screen.display
})
afterEach(async () => {
  await page?.close()
  page = undefined
})
afterAll(() => screen.stop())

async function open(options?: ConstructorParameters<typeof TestWindow>[0]): Promise<TestWindow> {
  page = new TestWindow(options)
  await page.open()
  return page
}

const eventually = <Result>(check: () => Result | Promise<Result>) =>
  vi.waitFor(check, { timeout: 40_000, interval: 50 })

/** Keys reach a page only once it has been drawn. */
const DRAWN = `await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))`

const browserWindows = () => screen.windowTitles().filter((title) => title !== 'Openbox')

test('a page asks, is answered, and cannot reach the channel itself', async () => {
  const { run, handlers } = bound(await open())
  const bytes = Buffer.alloc(2_500_000, 'Ünïcode ')
  handlers.set('echo', (payload) => ({ payload, bytes }))
  handlers.set('refuse', () => {
    throw new Error('forbidden: not you')
  })
  expect(await run(`return (await host.invoke('echo', { text: 'é😀' })).payload`)).toEqual({ text: 'é😀' })
  expect(await run(`return (await host.invoke('echo')).bytes`)).toBe(bytes.toString('base64'))
  expect(await run(`return host.invoke('refuse').catch((error) => error.message)`)).toBe('forbidden: not you')
  expect(await run(`return Object.getOwnPropertyNames(window).filter((name) => /^__/.test(name))`)).toEqual(
    [],
  )
})

test('each end of a port hears that the other has closed', async () => {
  const { run, messages, window } = bound(await open())
  const peer = { receive: () => {}, close: vi.fn() }
  window.openPort('port', peer)
  await run('port.postMessage(null)')
  await eventually(() => expect(peer.close).toHaveBeenCalledOnce())

  const end = window.openPort('port', peer)
  await run(`port.onmessage = ({ data }) => host.send('heard', data)`)
  end!.close()
  await eventually(() => expect(messages).toEqual([['heard', null]]))
})

test('the page stays where it is, and no other window opens', async () => {
  const { run, newWindows, events } = bound(await open())
  const loads = () => events.filter(([event]) => event === 'load-start')
  await eventually(async () => expect(await run('return history.length')).toBe(1))
  await run(`history.back()`)
  await run(`location.href = 'https://example.com/'`)
  await run(`location.href = 'file:///etc/passwd'`)
  await run(
    `document.body.innerHTML = '<a href="https://example.com/help" style="font-size: 300px">link</a>'`,
  )
  await run(`window.open('https://example.com/opened')`)
  await run(`window.open('/')`)
  await eventually(() => expect(newWindows).toContain('https://example.com/opened'))
  screen.click(300, 300)
  await run(
    `document.querySelector('a').dispatchEvent(new MouseEvent('click', { ctrlKey: true, bubbles: true }))`,
  )
  const dropFile = `const drop = new DragEvent('drop', { bubbles: true, cancelable: true })
    return document.body.dispatchEvent(drop)`
  expect(await run(dropFile), 'the browser opens what is dropped').toBe(false)
  await eventually(() => expect(browserWindows()).toEqual(['Test page']))
  expect(await run('return location.href')).toBe('https://application.internal/')
  expect(loads()).toHaveLength(1)
})

test('no key reaches the browser under the page, not even from a frame in it', async () => {
  const { run, messages } = bound(await open())
  page!.swallowed = [{ key: 'q', mod: true }]
  page!.window.refreshGuard()
  await run(`addEventListener('keydown', (event) => host.send('key', event.key))`)
  await run(DRAWN)
  const keys = [
    'ctrl+n',
    'ctrl+t',
    'ctrl+s',
    'ctrl+p',
    'ctrl+o',
    'F1',
    'F12',
    'ctrl+w',
    'ctrl+q',
    'shift+Escape',
    'ctrl+shift+Delete',
  ]
  screen.press(...keys, 'a')
  await eventually(() => expect(messages).toContainEqual(['key', 'a']))
  expect(messages).toContainEqual(['key', 'n'])
  expect(messages).not.toContainEqual(['key', 'q'])

  await run(`document.body.innerHTML =
    '<iframe sandbox srcdoc="report" style="position: fixed; inset: 0; width: 100%; height: 100%"></iframe>'`)
  await run(`addEventListener('blur', () => host.send('blur'))`)
  screen.click(400, 300)
  await eventually(() => expect(messages).toContainEqual(['blur', undefined]))
  await eventually(async () => expect(await run('return document.activeElement.tagName')).toBe('BODY'))
  screen.press(...keys, 'b')
  await eventually(() => expect(messages).toContainEqual(['key', 'b']))
  expect(browserWindows()).toEqual(['Test page'])
})

test('a page that nobody has touched yet can be heard', async () => {
  const { run } = bound(await open())
  await run('window.sound = new AudioContext()')
  await eventually(async () => expect(await run('return window.sound.state')).toBe('running'))
})

test.each([
  [
    'a kiosk fills a screen that no window manager looks after',
    { bare: true },
    { kiosk: true },
    'innerHeight >= 800',
  ],
  [
    'a window too large for its screen stands on it whole',
    { size: '640x480' },
    {},
    'screenY + outerHeight <= 480',
  ],
])('%s', async (_, screenOptions, options, fits) => {
  const other = await VirtualScreen.start(screenOptions)
  process.env.DISPLAY = other.display
  try {
    const { run } = bound(await open(options))
    const isWhole = `return screenX === 0 && outerWidth >= screen.width && ${fits}`
    await eventually(async () => expect(await run(isWhole)).toBe(true))
  } finally {
    process.env.DISPLAY = screen.display
    await page?.close()
    page = undefined
    await other.stop()
  }
})

describe('keys pressed too early', () => {
  test('neither keep the first page away nor open windows', async () => {
    page = new TestWindow({ kiosk: true })
    const opened = page.open()
    const press = () => screen.press('Escape', 'shift+Escape', 'ctrl+shift+Delete')
    await eventually(() => {
      press()
      expect(page!.events).not.toEqual([])
    })
    press()
    await opened
    expect(browserWindows()).toEqual(['Test page'])
  })

  test('do not stop a page half-way', async () => {
    const { run, folder, window } = bound(await open())
    const script = join(folder, 'pages', 'slow.js')
    execFileSync('mkfifo', [script])
    writeFileSync(
      join(folder, 'pages', 'slow.html'),
      '<title>Slow</title><p>text<script src="/page.js"></script><script src="/slow.js"></script>',
    )
    page!.expectPage()
    await window.load('https://application.internal/slow.html')
    await run(DRAWN)
    screen.press('Escape')
    writeFileSync(script, 'document.title = "Complete"')
    await eventually(() => expect(screen.activeTitle()).toBe('Complete'))
  })
})

test('a page whose process crashed can be loaded again', async () => {
  const { run, events, window } = bound(await open())
  page!.crashPage()
  await eventually(() => expect(events).toContainEqual(['crashed', expect.any(String), expect.any(Number)]))
  await page!.open()
  expect(await run('return document.title')).toBe('Test page')
  await window.load('https://application.internal/missing.html')
  expect(events).toContainEqual([
    'load-failed',
    'ERR_FILE_NOT_FOUND',
    -6,
    'https://application.internal/missing.html',
  ])
})

describe('a closed window', () => {
  test('opens again on a kiosk, with its page', async () => {
    const { run, events, window } = bound(await open({ kiosk: true }))
    page!.expectPage()
    screen.press('alt+F4')
    expect(await run('return innerWidth')).toBe(1280)
    expect(events.filter(([event]) => event === 'closed')).toEqual([])
    window.setKiosk(false)
    await eventually(async () => expect(await run('return innerWidth')).toBe(800))
  })

  test('is closed elsewhere', async () => {
    const { events } = bound(await open())
    screen.press('alt+F4')
    await eventually(() => expect(events.at(-1)).toEqual(['closed']))
    expect(page!.window.destroyed).toBe(true)
  })
})

test('a download goes where the application says', async () => {
  const { run, folder } = bound(await open())
  await run(`const link = document.createElement('a')
    link.href = URL.createObjectURL(new Blob(['a;b']))
    link.download = 'trend.csv'
    link.click()`)
  await eventually(() => expect(readFileSync(join(folder, 'trend.csv'), 'utf8')).toBe('a;b'))
})

test('the system dialog answers the path of the chosen file', async () => {
  const { folder, window } = bound(await open())
  const file = join(folder, 'pages', 'page.js')
  const chosen = window.chooseFile(['js'])
  await eventually(() => expect(screen.activeTitle()).toBe('Open File'))
  screen.type(file)
  screen.press('alt+o')
  expect(await chosen).toBe(file)
})

test('an open dialog answers the path, and closes when it has to', async () => {
  const { folder } = bound(await open({ kiosk: true }))
  const filters = [{ name: 'Kit', extensions: ['js'] }]
  const ask = async (end: AbortController) => {
    const chosen = chooseOpenPath({ title: 'Open a kit', filters }, end.signal)
    await eventually(() => expect(screen.activeTitle()).toBe('Open a kit'))
    return { chosen }
  }
  const file = join(folder, 'pages', 'page.js')
  const { chosen } = await ask(new AbortController())
  screen.type(file)
  await eventually(() => {
    screen.press('Return')
    expect(screen.activeTitle()).toBe('Test page')
  })
  expect(await chosen).toBe(file)

  const end = new AbortController()
  const left = await ask(end)
  end.abort()
  expect(await left.chosen).toBeNull()
  await eventually(() => expect(browserWindows()).toEqual(['Test page']))
})

test('a save dialog answers the path, and closes with the application and with a press on the page', async () => {
  const { window } = bound(await open({ kiosk: true }))
  const options = { title: 'Save the trend', defaultName: '../trend.csv' }
  const ask = async (end: AbortController) => {
    const chosen = chooseSavePath(options, end.signal)
    await eventually(() => expect(screen.activeTitle()).toBe('Save the trend'))
    return { chosen }
  }
  const { chosen } = await ask(new AbortController())
  await eventually(() => {
    screen.press('Return')
    expect(screen.activeTitle()).toBe('Test page')
  })
  expect(await chosen).toMatch(/^\/.*[^.]\/trend\.csv$/)

  const end = new AbortController()
  void window.pressed().then(() => end.abort())
  const left = await ask(end)
  screen.click(5, 790)
  expect(await left.chosen).toBeNull()
  await eventually(() => expect(browserWindows()).toEqual(['Test page']))
})

test('prints pages without running their scripts', async () => {
  const html = `<p>one page</p><script>document.body.innerHTML += '<p style="break-before: page">two'</script>`
  const a4 = { paperWidth: 8.27, paperHeight: 11.69, margin: 0.4, printBackground: true }
  const pdf = Buffer.from(await printHtml(findBrowser()!, html, a4)).toString('latin1')
  expect(pdf.slice(0, 5)).toBe('%PDF-')
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(1)
  expect(pdf).toMatch(/\/MediaBox \[0 0 59[45]\S* 84[12]/)
})

/** The parts of a window that tests use most. */
function bound(page: TestWindow) {
  const { handlers, newWindows, events, messages, window, folder } = page
  return { run: (code: string) => page.run(code), handlers, newWindows, events, messages, window, folder }
}

test('the browser keeps nothing that users type, and forgets what an earlier one kept', async () => {
  const { run, folder, window } = bound(await open())
  await run(`document.body.innerHTML = '<form action="/"><input name="username"><button>'
    document.querySelector('input').focus()`)
  await run(DRAWN)
  screen.type('mistypedSecret')
  await eventually(async () =>
    expect(await run(`return document.querySelector('input').value`)).toBe('mistypedSecret'),
  )
  page!.expectPage()
  screen.press('Return')
  await run('')
  await window.close()
  const profile = join(folder, 'profile', 'Default')
  const typed = join(profile, 'Web Data')
  expect(readFileSync(typed).includes('mistypedSecret')).toBe(false)

  const preferences = () => JSON.parse(readFileSync(join(profile, 'Preferences'), 'utf8'))
  writeFileSync(join(profile, 'Preferences'), '{"autofill":{"profile_enabled":true},"kept":1}')
  writeFileSync(typed, 'typed before')
  await launchBrowser(findBrowser()!, join(folder, 'profile'), ['--headless']).close()
  expect(existsSync(typed) && readFileSync(typed).includes('typed before')).toBe(false)
  expect(preferences()).toMatchObject({
    kept: 1,
    autofill: { profile_enabled: false },
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
  })
})

test('a profile that cannot be written keeps no browser from starting', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-test-'))
  mkdirSync(join(profile, 'Default', 'Preferences'), { recursive: true })
  const browser = launchBrowser(findBrowser()!, profile, ['--headless'])
  expect(await browser.pipe.send('Browser.getVersion')).toHaveProperty('product')
  await browser.close()
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
})
