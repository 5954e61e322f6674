/*
 * Describes stations at the edge of use: one just installed, one with users but no project to
 * show, and one closed to visitors. Most scenes of the first either play a state into the page, as
 * the remote connection or the recovery would report it, or hand over a file made on the spot. The
 * kit built here also serves the deploy scenes of the busy station. The closed station replaces
 * the settings of the demo as a whole, so nothing else from them remains.
 */
import { packageOf, screen, signer } from '@zelmora/engine/test-support'
import { demoProject } from '@zelmora/project-schema/demo'
import { type ProjectDocument, packKit, sealPasswords } from '@zelmora/project-schema/test-support'
import { quietPlant } from './demo-plant.ts'
import { fileHandedOver, type PicturedStation, type Scene } from './scene.ts'

const PLATFORM = 'https://connect.zelmora.example'

/**
 * Makes a scene from a state of the remote connection. It waits for the first-run page, so that
 * the message finds something that can show it.
 */
const remote =
  (state: object): Scene =>
  async ({ page }) => {
    await page.getByTestId('first-run').waitFor()
    // The given state is spread last and can overrule the defaults: the scene named paired sets
    // paired to true. Everything is passed as an argument, since the callback cannot reach this
    // module from the browser.
    await page.evaluate((state) => window.played.tell('remoteState', state), {
      serverUrl: PLATFORM,
      paired: false,
      ...state,
    })
  }

/**
 * Shared by the kit and two stations. They spread it into new objects where they need changes, so
 * it must not be altered in place.
 */
const demo = demoProject() as ProjectDocument

/** The demo for one of two stations, with two passwords behind an unlock code. */
export function kit(): Uint8Array {
  const passwords = { a: '1', b: '2' }
  // The site number is index + 5, so Northfield gets 5 and Southfield 6 and the controllers differ
  // between the two. The passwords are sealed for demo.id, which is also the id of the packed
  // project, because only the version is replaced.
  return packKit({
    packageBytes: packageOf({ ...demo, version: '3.5.0' }),
    signer,
    sites: ['Northfield', 'Southfield'].map((site, index) => ({
      site,
      config: { site, variables: { CONTROLLER_HOST: `10.20.${index + 5}.11` } },
    })),
    secretsText: sealPasswords(passwords, { projectId: demo.id, unlockCode: 'K7QD2-9XFMA-00000-11111' }),
    members: { notes: 'Storm mode with two start levels' },
  })
}

/** A station that was just installed: no project, no users. */
export const freshStation: PicturedStation = {
  project: null,
  scenes: {
    'first-run': remote({}),
    'first-run-touch': remote({}),
    pairing: remote({
      pairing: {
        userCode: 'KFQ7-M2XD',
        verifyUrl: `${PLATFORM}/pair`,
        verifyUrlComplete: `${PLATFORM}/pair?code=KFQ7-M2XD`,
        expiresAt: '2026-03-12T14:47:10Z',
      },
    }),
    'pairing-refused': remote({
      lastPoll: { at: '2026-03-12T14:47:10Z', ok: false, error: 'Pairing: The code has expired' },
    }),
    paired: remote({
      paired: true,
      name: 'PS-Northfield',
      release: { version: '3.5.0', state: 'awaiting-confirmation' },
    }),
    package: fileHandedOver('pumps.zmproj', () =>
      packageOf({ screens: [screen('pumps')] as ProjectDocument['screens'] }),
    ),
    kit: fileHandedOver('demo-pump-station-3.5.0.zmdeploy', kit),
    'kit-touch': fileHandedOver('demo-pump-station-3.5.0.zmdeploy', kit, async ({ page }) =>
      page.getByLabel('Unlock code').click(),
    ),
    'broken-file': fileHandedOver('broken.zmproj', () => new TextEncoder().encode('nothing')),
    recovery: async ({ page }) => {
      await page.getByTestId('first-run').waitFor()
      await page.evaluate(() => {
        const error = 'The station database is damaged (SQLITE_CORRUPT).'
        // Months count from zero in Date.UTC, so 2 is March. The time serves both as the age of
        // the backup and as the time its project was deployed.
        const mtime = Date.UTC(2026, 2, 12, 12)
        const project = { file: '', name: 'Demo pump station', deployedAt: new Date(mtime).toISOString() }
        window.played.tell('fatal', { state: 'fatal', error, backups: [{ mtime, size: 2e6, project }] })
      })
    },
    'recovery-empty': async ({ page }) => {
      await page.getByTestId('first-run').waitFor()
      await page.evaluate(() => {
        const mtime = Date.UTC(2026, 2, 12, 12)
        // This backup names no project and the message carries no error text, so the page has to
        // manage with time and size alone.
        window.played.tell('fatal', { state: 'fatal', backups: [{ mtime, size: 2e5 }] })
      })
      await page.getByText('Restore last backup').click()
      // Stops at the question whether to restore and does not confirm it.
      await page.getByText('Confirm restore').waitFor()
    },
  },
}

/** A station with users, but without anything to show them. */
export const emptyStation: PicturedStation = {
  project: demo,
  options: () => quietPlant(),
  prepare({ engine }) {
    // Removes the project from the state of the running engine, after the station was opened with
    // it. The users stay, which a station opened with null would not have.
    delete engine.parts.state.project
  },
  scenes: { window: async ({ page }) => page.locator('.zm-shell > *').first().waitFor() },
}

/** A station where nobody sees the plant without a sign-in. */
export const closedStation: PicturedStation = {
  project: { ...demo, settings: { startScreen: 'overview', anonymousRole: 'none' } },
  // The plant runs as usual behind the sign-in, with devices that stand still.
  options: () => quietPlant(),
  scenes: {
    'sign-in': async ({ page }) => page.getByLabel('Username').waitFor(),
    'sign-in-touch': async ({ page }) => page.getByLabel('Username').click(),
  },
}
