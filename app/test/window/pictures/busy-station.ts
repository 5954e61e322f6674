/*
 * Describes a station for pictures on which much goes wrong: long names, full lists, refused
 * values, a lost connection and many alarms. The options supply played devices, prepare brings the
 * running station into its bad state, and each scene then leads the window to one view. The
 * devices array links the first two steps, because the factory fills it and prepare speaks through
 * its last entries. Updates, remote offers and notices are played into the page as messages and do
 * not come from a real server.
 */
import { buildHost, packageOf, signer } from '@zelmora/engine/test-support'
import { packKit } from '@zelmora/project-schema/test-support'
import { type QuietDevice, quietPlant, recordHistory, wordyProject } from './demo-plant.ts'
import { kit } from './fresh-station.ts'
import {
  at,
  button,
  fileHandedOver,
  inConsole,
  inSystem,
  type PicturedStation,
  type Scene,
  signedIn,
} from './scene.ts'

/**
 * Filled by the driver factory whenever the engine creates a device and never emptied here, so
 * after a second deployment it also holds the devices of the first.
 */
const devices: QuietDevice[] = []

/** The alarms as the next shift sees them. */
const oldAlarms: Scene = async (window) => {
  // Moves the clock of the page, not that of the engine, ahead by 86,400,000 ms, which is 24
  // hours. It has to happen before the alarms are opened, so that they are drawn with the later
  // time.
  await window.page.evaluate(() => {
    // The original function is kept first, since a replacement that called Date.now would call
    // itself without end. A plain new Date() in the page is not shifted by this.
    const { now } = Date
    Date.now = () => now() + 86_400_000
  })
  await at('Alarms')(window)
}

const notices: Scene = async ({ page }) => {
  await page.locator('.hmi-stage').first().waitFor()
  // The text is defined inside the callback because Playwright sends the function to the browser,
  // where variables of this module do not exist.
  await page.evaluate(() => {
    const desc =
      'The file /media/usb/Abwasserpumpstation-Langenfeld-Süd/alarm-history.csv could not be written.'
    for (const kind of ['ok', 'info', 'warn', 'err']) {
      window.played.tell('notice', { kind, title: `A message of the kind “${kind}”`, desc })
    }
  })
}

/** A bad day with long names: many things do not work, and every list is full. */
export const busyStation: PicturedStation = {
  project: wordyProject('3.3.0'),
  async options() {
    const dbHostPath = await buildHost('db-host')
    // Keeps the driver factory of the quiet plant and adds the path of the database host. Leaving
    // out the spread would lose the played devices.
    return { engineOptions: { ...quietPlant(devices).engineOptions, dbHostPath } }
  },
  async prepare(window) {
    const { engine, users } = window
    // Deployed first, so that there is a package to go back to.
    const packageBytes = packageOf(wordyProject('3.4.0'), users)
    // The name in config.site is used again for the list of sites and for the deployment below, so
    // that the engine finds in the kit the site it is asked for.
    const config = {
      site: 'Langenfeld',
      timezone: 'Europe/Berlin',
      historian: { retentionFloorDays: 3650 },
      runtime: { autoStart: { enabled: true }, remoteDeploy: 'auto' },
      variables: { CONTROLLER_HOST: '10.20.4.11' },
    }
    const sites = [{ site: config.site, config }]
    // Version 3.4.0 takes the place of 3.3.0, with which the window was opened. That leaves the
    // older one for the roll-back scene.
    await engine.deployKit(packKit({ packageBytes, signer, sites }), config.site, 'eve')
    recordHistory(window)
    // The last two devices belong to the latest deployment. This counts on two connections in the
    // demo, the controller first and the water server second.
    const [controller, waterServer] = devices.slice(-2)
    // Raw numbers, as a device sends them: the level goes from 4520 on the quiet plant to 8650.
    // Tags that are not named keep their values.
    controller!.show({ 'WetWell.Level': 8650, 'Pump1.Fault': true, 'Discharge.Pressure': 8.1 })
    // Replaces the starting value 110 of this motor with a very long number, which is also above
    // the limit of 80, so its alarm stays.
    const longNumber = { v: 1_234_567_890_123.4, q: 'good', ts: Date.now() } as const
    engine.parts.tags.set('Langenfeld.Pumpwerk20.Motortemperatur', longNumber)
    const refused = ['Pumps.RunHours', 'Energy.Total']
    // Emitted directly, because show takes bare values and has no way to pass a bad quality with a
    // reason. The filter leaves out names that this device does not serve.
    controller!.emit(
      'values',
      controller!.items
        .filter(({ id }) => refused.includes(id))
        .map(({ id }) => ({ id, v: 0, q: 'bad', ts: 1, sub: 'IllegalDataAddress' })),
    )
    waterServer!.report('backoff', 'BadCertificateUntrusted: opc.tcp://10.20.4.12:4840 is not trusted')
    // A function and not a list, so that each turn of the loop asks the store again.
    const alarms = () => engine.parts.stores.alarms.active()
    // The alarm arises some time after the value was shown. The scene named alarm opens exactly
    // this entry, so no picture may be taken before it is active.
    while (!alarms().some(({ tag }) => tag === 'WetWell.Level'))
      await new Promise((next) => setTimeout(next, 100))
  },
  scenes: {
    overview: async ({ page }) => page.locator('[data-el] canvas').first().waitFor(),
    operator: signedIn('olga'),
    alarms: signedIn('eve', at('Alarms')),
    'alarms-touch': signedIn('eve', at('Alarms')),
    'alarms-old': signedIn('eve', oldAlarms),
    'alarms-old-touch': signedIn('eve', oldAlarms),
    alarm: signedIn('eve', at('Alarms', 'WetWell.Level')),
    shelve: signedIn('eve', at('Alarms', 'Shelve')),
    'shelve-touch': signedIn('eve', async (window) => {
      await at('Alarms', 'Shelve')(window)
      // Puts the focus into the text field, so that the picture shows the dialog as it looks while
      // somebody writes in it.
      await window.page.getByRole('dialog').getByRole('textbox').click()
    }),
    'alarm-history': at('Alarms', 'History'),
    'alarm-performance': at('Alarms', 'Performance'),
    trends: at('Trends'),
    'trends-eight': async (window) => {
      await at('Trends')(window)
      const { page } = window
      // The boxes are ticked one after the other. all() does not wait for elements, so it takes
      // just the pens that exist at this moment.
      for (const pen of await page.locator('.zm-trends .pens input').all()) await pen.check()
      // nth counts from zero, so this waits for a ninth entry in the legend before the plot is
      // measured.
      await page.locator('.zm-trends .legend > span').nth(8).waitFor()
      const plot = (await page.locator('.zm-trends .plot').boundingBox())!
      // Leaves the pointer in the middle of the plot, so the picture shows the trend as it looks
      // under a pointer.
      await page.mouse.move(plot.x + plot.width / 2, plot.y + plot.height / 2)
    },
    recipe: signedIn('eve', async (window) => {
      await at('Recipes')(window)
      const { page } = window
      await page.locator('.zm-side-list button').first().click()
      await button(page, 'Load to process').click()
      await page.locator('.result').first().waitFor()
    }),
    report: signedIn('eve', async (window) => {
      await at('Reports', 'Run report')(window)
      // The report lives in a frame of its own, and its content can appear later than the frame.
      await window.page.frameLocator('iframe').getByText('Process values').waitFor()
    }),
    'console-whole': async (window) => {
      await inSystem()(window)
      // The parameter named window hides the global one from the type checker, which is why the
      // callback below goes through globalThis.
      await window.page.evaluate(() =>
        globalThis.window.played.tell('updateState', {
          state: 'available',
          version: '1.12.0',
          policy: 'window',
          feed: 'https://updates.wasserverband-langenfeld.example/zelmora/runtime/stable',
          error:
            'This version was installed before and taken back. It is installed again only when an engineer downloads it here.',
        }),
      )
    },
    'remote-offer-touch': async (window) => {
      await inSystem()(window)
      // One site value has both an old and a new side, the other only an old one, so both forms of
      // a change appear in the same offer.
      await window.page.evaluate(() =>
        globalThis.window.played.tell('remoteState', {
          serverUrl: 'https://connect.zelmora.example',
          paired: true,
          name: 'PS-Langenfeld',
          tokenStorage: 'os-keychain',
          release: {
            releaseId: 'r',
            version: '3.5.0',
            project: 'Abwasserpumpstation',
            site: 'Langenfeld',
            at: '2026-03-12T14:47:10Z',
            state: 'awaiting-confirmation',
            message:
              'Another deployment runs here than the platform knows of. Look at what this release would change, then install it.',
            siteValues: [
              { name: 'CONTROLLER_HOST', from: '10.20.4.11', to: '10.20.5.11' },
              { name: 'runtime.kiosk.enabled', from: 'true' },
            ],
          },
        }),
      )
      await window.page.getByTestId('remote-offer').scrollIntoViewIfNeeded()
    },
    password: inSystem('Set…'),
    query: inSystem('Run'),
    'roll-back': inSystem('Roll back'),
    audit: inConsole('Audit'),
    notices: inConsole('Notifications', notices),
    toasts: notices,
    deploy: signedIn('eve', fileHandedOver('demo-pump-station-3.5.0.zmdeploy', kit)),
    'deploy-chosen': signedIn(
      'eve',
      fileHandedOver('demo-pump-station-3.5.0.zmdeploy', kit, async ({ page }) => {
        // The station has to be chosen first, since the changes scrolled to next are those of the
        // chosen site.
        await page.getByTestId('deploy-station-select').selectOption({ label: 'Southfield' })
        await page.getByTestId('deploy-site-changes').scrollIntoViewIfNeeded()
      }),
    ),
    'users-locked': async (window) => {
      const { page } = window
      await button(page, 'Sign in').click()
      await page.getByLabel('Username').fill('olga')
      for (let attempt = 0; attempt < 5; attempt++) {
        await page.getByLabel('Password').fill('wrong')
        await page.keyboard.press('Enter')
        // Waits until the page has emptied the field after an attempt. Otherwise the next password
        // could be filled in too early and be wiped, and fewer than five attempts would count.
        await page.waitForFunction(() => !document.querySelector<HTMLInputElement>('[type=password]')!.value)
      }
      // Closes the sign-in sheet, which would otherwise still cover the page when the console is
      // opened.
      await page.keyboard.press('Escape')
      await inConsole('Users')(window)
    },
  },
}
