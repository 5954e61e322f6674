import { execFileSync, spawnSync } from 'node:child_process'
import { opc, screen } from '@zelmora/engine/test-support'
import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openWindow } from '../../test-support/open-window.ts'

const hasReader = spawnSync('zbarimg', ['--version']).status === 0

const LINK = 'https://connect.zelmora.example/pair?code=KFQ7-M2XD'
const UNPAIRED = { serverUrl: 'https://connect.zelmora.example', paired: false }
const PAIRING = {
  userCode: 'KFQ7-M2XD',
  verifyUrl: 'https://connect.zelmora.example/pair',
  verifyUrlComplete: LINK,
  expiresAt: '2026-03-12T14:47:10Z',
}

test.skipIf(!hasReader)('a phone reads the pairing link of an empty station from its screen', async () => {
  const { page } = await openWindow(null)
  await page.evaluate(() => window.played.setPolicy({ site: { runtime: { kiosk: { enabled: true } } } }))
  await page.getByText('File dialogs are off on a kiosk station').waitFor()
  expect(await page.getByTestId('first-run-open').isDisabled()).toBe(true)
  await page.evaluate((state) => window.played.tell('remoteState', state), { ...UNPAIRED, pairing: PAIRING })
  const picture = await page.getByTestId('first-run-qr').screenshot()
  const text = execFileSync('zbarimg', ['--quiet', '--raw', '-'], { input: picture, encoding: 'utf8' })
  expect(text.trim()).toBe(LINK)
  // A browser would be a way out of the kiosk.
  expect(await page.getByTestId('first-run-pair-link').evaluate(({ tagName }) => tagName)).toBe('CODE')
})

const station: ProjectDocument = {
  id: 'station',
  name: 'Pump station',
  settings: { startScreen: 'pumps', anonymousRole: 'viewer' },
  connections: [{ ...opc, name: 'Wet well', params: { ...opc.params, secretRef: 'wet-well' } }],
  screens: [screen('pumps', [], { width: 800, height: 400 })] as ProjectDocument['screens'],
}

async function openConsole(page: Page, enter: (name: string) => Promise<void>): Promise<void> {
  await page.locator('.hmi-stage').waitFor()
  await page.keyboard.press('Control+Alt+Shift+F10')
  await enter('eve')
  await page.getByRole('dialog', { name: 'Station console' }).waitFor()
}

test('an engineer fills in a missing password, pairs with a key and installs what waits', async () => {
  const { page, enter } = await openWindow(station)
  await openConsole(page, enter)
  const row = page.getByRole('row', { name: 'wet-well' })
  await row.getByText('Not set').waitFor()
  await row.getByRole('button', { name: 'Set…' }).click()
  await page.keyboard.press('Enter')
  await page.keyboard.type('secret')
  await page.keyboard.press('Enter')
  await row.getByText(/^Set · /).waitFor()
  expect(await row.textContent()).toContain('Wet well')

  await page.evaluate((unpaired) => {
    const { played, zm } = window
    const release = { version: '3.5.0', project: 'Plant', state: 'failed', message: 'Disk full' }
    const paired = { ...unpaired, paired: true, name: 'PS-7', tokenStorage: 'os-keychain' }
    Object.assign(zm!.remote, {
      pairKey: async (key: string) => ({ ...paired, name: key.trim(), release }),
      install: () =>
        Promise.reject(new Error("Error invoking remote method 'install': Error: No release waiting")),
    })
    played.tell('remoteState', unpaired)
  }, UNPAIRED)
  await page.getByTestId('remote-mode-key').click()
  const pair = page.getByTestId('remote-pair-key')
  await page.getByLabel('Pairing key').fill('  ')
  expect(await pair.isDisabled()).toBe(true)
  await page.getByLabel('Pairing key').fill(' PS-7 ')
  await pair.click()
  await page.getByText('Paired as PS-7').waitFor()
  expect(await page.getByTestId('remote-release').textContent()).toBe(
    'Plant 3.5.0 · Install failed (Disk full)',
  )
  await page.getByTestId('remote-install').click()
  await page.getByText('No release waiting', { exact: true }).waitFor()
})
