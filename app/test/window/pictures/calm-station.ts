/*
 * Describes the demo plant on a quiet day, and the same plant with texts at one and a half times
 * the size. A scene is a function that takes the open window to one view and stops there, and
 * small wrappers put a sign-in or the choice of a recipe in front of it. The large station borrows
 * seven scenes by name from the calm one, so changing one of those changes both sets of pictures.
 * The devices stand still, and eight hours of history are recorded before the scenes run.
 */
import { demoProject } from '@zelmora/project-schema/demo'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { restoredNotice } from '../../../src/main/restored-notice.ts'
import { quietPlant, recordHistory } from './demo-plant.ts'
import { at, button, inConsole, inSystem, type PicturedStation, type Scene, signedIn } from './scene.ts'

/**
 * Wraps a scene so that it starts with the Storm recipe open. The order counts: the wrapped scene
 * looks for fields and buttons that belong to the opened recipe.
 */
const storm =
  (then: Scene): Scene =>
  async (window) => {
    await at('Recipes', 'Storm')(window)
    await then(window)
  }

/** A quiet day at the demo plant: short names, empty lists. */
export const calmStation: PicturedStation = {
  project: demoProject() as ProjectDocument,
  // No array is passed, so the devices cannot be reached from here and stay at their quiet values.
  options: () => quietPlant(),
  prepare: recordHistory,
  scenes: {
    overview: async ({ page }) => page.locator('[data-el] canvas').first().waitFor(),
    pumps: at('Pumps'),
    restored: async ({ page }) => {
      const now = { file: 'a', name: 'Demo pump station', deployedAt: '2026-03-02T09:00:00Z' }
      // Copies the name and changes the file and the time. The project before the restore is ten
      // days newer than the one running now, as happens when an older backup comes back.
      const before = { ...now, file: 'b', deployedAt: '2026-03-12T12:00:00Z' }
      const notice = restoredNotice({ backup: 'runtime-20260310-030000.db', before, now })
      // The notice is built here by the function from the main process and handed over as an
      // argument, because the callback runs in the browser and cannot see variables of this file.
      await page.evaluate((notice) => window.played.tell('lastingNotice', notice), notice)
      await page.getByText('Backup restored').waitFor()
    },
    water: at('Water quality'),
    operator: signedIn('olga'),
    faceplate: signedIn('olga', async ({ page }) => page.locator('[data-el^="pump-1"]').first().click()),
    keypad: signedIn('olga', async ({ page }) => {
      await page.getByText('Start level').click()
      // No Enter follows, so the keypad stays open with the typed number and nothing is written.
      await page.keyboard.type('140')
    }),
    'keypad-touch': signedIn('olga', async ({ page }) => page.getByText('Start level').click()),
    confirmation: signedIn('olga', at('Pumps', 'Reset faults')),
    'user-menu': signedIn('eve', async ({ page }) => page.locator('.hmi-user .badge').click()),
    'sign-in': async ({ page }) => button(page, 'Sign in').click(),
    'sign-in-refused': async ({ page, enter }) => {
      await button(page, 'Sign in').click()
      await enter('nobody')
      // The refusal comes from the engine, so the picture has to wait for its text.
      await page.getByText('Invalid username or password').waitFor()
    },
    'sign-in-touch': async ({ page }) => {
      await button(page, 'Sign in').click()
      // Clicking the label focuses the field, which is the difference from the plain sign-in
      // scene.
      await page.getByLabel('Username').click()
    },
    alarms: signedIn('olga', at('Alarms')),
    'alarms-shelved': at('Alarms', 'Shelved & suppressed'),
    trends: at('Trends'),
    'trends-paused-in-another-theme': async (window) => {
      // Live is pressed before the theme changes, so the picture shows whether a trend that no
      // longer moves is drawn again in the new colours.
      await at('Trends', 'Live')(window)
      await window.page.locator('[data-el*="hdr-theme"] button').click()
    },
    recipes: signedIn('eve', at('Recipes')),
    'recipes-viewer': at('Recipes', 'Storm'),
    recipe: signedIn(
      'eve',
      storm(async ({ page }) => {
        // The changed value comes before both comparisons, so that they have an edited recipe to
        // compare.
        await page.locator('.fields input').first().fill('61')
        await button(page, 'Compare to process').click()
        await button(page, 'Compare version 1').click()
        await page.locator('.result').first().waitFor()
      }),
    ),
    'recipe-touch': signedIn(
      'eve',
      storm(async ({ page }) => page.locator('.fields input').first().click()),
    ),
    'recipe-rename': signedIn('eve', at('Recipes', 'Storm', 'Rename')),
    'recipe-versions': signedIn('eve', at('Recipes', 'Storm', 'Versions')),
    reports: signedIn('eve', at('Reports')),
    report: signedIn('eve', async (window) => {
      await at('Reports', 'Run report')(window)
      await window.page.frameLocator('iframe').getByText('Process values').waitFor()
    }),
    audit: signedIn('eve', at('Audit')),
    'audit-opened': signedIn('eve', async (window) => {
      await at('Audit')(window)
      // Several entries can contain the word, and Playwright refuses to click when a locator
      // matches more than one, so the last is taken.
      await window.page.getByText('deploy', { exact: false }).last().click()
    }),
    console: inSystem(),
    'console-whole': inSystem(),
    'console-touch': inSystem(),
    users: inConsole('Users'),
    notices: inConsole('Notifications'),
  },
}

/** The same plant with larger texts. */
export const largeStation: PicturedStation = {
  ...calmStation,
  project: {
    ...calmStation.project!,
    styles: { ...demoProject().styles, typography: { scale: 1.5 } },
  } as ProjectDocument,
  scenes: Object.fromEntries(
    ['overview', 'pumps', 'water', 'operator', 'faceplate', 'keypad', 'user-menu'].map((name) => [
      name,
      calmStation.scenes[name]!,
    ]),
  ),
}
