import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Engine, type EngineOptions, startWsServer } from '@zelmora/engine'
import { engineer, PlayedDevice, packageOf } from '@zelmora/engine/test-support'
import type { PackedUser, ProjectDocument } from '@zelmora/project-schema/test-support'
import { openTestPage, type TestPageOptions } from '@zelmora/ui/test-support'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'

type Session = ReturnType<Engine['attach']>

/**
 * A page of window code, in the installed browser, against a real engine in the test's own process.
 *
 *   const { page, tag, signIn } = await openLivePage(new URL('pages/pump.tsx', import.meta.url), plant)
 *
 * - The page is a `.tsx` file in the package's `test/pages`. It draws into the element "root" and gets its
 *   `EngineClient` from `connectPage()` (`page-client.ts`). It is bundled on the fly and has the window's content
 *   policy. What it throws fails the test.
 * - The project is a document as its author writes it; with `null` the station is fresh. Devices are played: they take what is written and report it.
 * - "eve", an administrator, is signed in. With `users`, the first of them is, or whom `user` names; `null` is nobody.
 *   Nobody needs a password.
 * - Engine, page and server end with the test; all tests of a file share one browser.
 * - `takeScreenshots` is for people: it writes a page in both themes and both sizes of panels.
 */
export async function openLivePage(
  entry: URL,
  project: ProjectDocument | null,
  { users = [], user = (users[0] ?? engineer).username, engineOptions, ...options }: LivePageOptions = {},
): Promise<LivePage> {
  const dataDir = mkdtempSync(join(tmpdir(), 'live-page-'))
  const devices: PlayedDevice[] = []
  const engine = new Engine({
    dataDir,
    tickMs: 20,
    log: () => {},
    driverFactory: (...given) => {
      const device = new PlayedDevice(...given)
      devices.push(device)
      return device
    },
    ...engineOptions,
  })
  onTestFinished(async () => {
    await engine.stop()
    rmSync(dataDir, { recursive: true, force: true })
  })
  await engine.start()
  if (project) await engine.deployPackage(packageOf(project, [engineer, ...users]), 'test')
  const { events, sessions, tags } = engine.parts
  const signInOn = (session: Session, username: string) =>
    sessions.signIn(session, { username, displayName: username })
  const server = await startWsServer({
    attach(link) {
      const session = engine.attach(link)
      if (user) signInOn(session, user)
      return session
    },
    detach: (session) => engine.detach(session),
    handle: (session, request) => engine.handle(session, request),
    isFresh: () => engine.isFresh(),
  })
  onTestFinished(() => server.close())

  const address = `ws://127.0.0.1:${server.port}`
  const page = await openTestPage(entry, {
    connect: address,
    query: `?engine=${encodeURIComponent(`${address}/?token=${server.token}`)}`,
    ...options,
  })
  return {
    page,
    engine,
    devices,
    tag: (name) => tags.get(name)?.v,
    signIn(username) {
      for (const session of sessions.all()) {
        signInOn(session, username)
        events.send(session, 'session', sessions.sessionInfo(session))
      }
    },
    disconnect: () => server.close(),
  }
}

export interface LivePageOptions extends Omit<TestPageOptions, 'connect' | 'query'> {
  /** Users of the station besides eve. */
  users?: PackedUser[]
  user?: string | null
  engineOptions?: Partial<EngineOptions>
}

export interface LivePage {
  page: Page
  engine: Engine
  /** The played devices, one for each connection of the project. */
  devices: PlayedDevice[]
  /** The present value of a tag in the engine. */
  tag(name: string): unknown
  /** Signs another user in on the open page. */
  signIn(username: string): void
  /** Cuts the page off from the engine. */
  disconnect(): Promise<void>
}

/** Writes "<name>-<theme>-<width>.png" into `node_modules/.cache/screenshots`. */
export async function takeScreenshots(page: Page, name: string): Promise<void> {
  const folder = 'node_modules/.cache/screenshots'
  mkdirSync(folder, { recursive: true })
  for (const theme of ['dark', 'light']) {
    await page.evaluate((theme) => {
      document.documentElement.dataset.theme = theme
      for (const themed of document.querySelectorAll<HTMLElement>('.hmi-stage, .hmi-screen')) {
        themed.dataset.theme = theme
      }
    }, theme)
    for (const [width, height] of [
      [1024, 640],
      [1920, 1080],
    ] as const) {
      await page.setViewportSize({ width, height })
      await page.screenshot({ path: join(folder, `${name}-${theme}-${width}.png`) })
    }
  }
}
