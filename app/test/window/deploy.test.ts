import { element, packageOf, screen, signer } from '@zelmora/engine/test-support'
import {
  type PackedUser,
  type ProjectDocument,
  packFiles,
  packKit,
  projectPackageFiles,
  sealPasswords,
} from '@zelmora/project-schema/test-support'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openWindow, ROLES } from '../../test-support/open-window.ts'

const CODE = 'K7QD2-9XFMA-3BCDE-45678'

const SCREENS = {
  settings: { startScreen: 'pumps', anonymousRole: 'viewer' },
  screens: [
    screen('pumps', [element('user', 'core.userBadge', { w: 200, h: 48 })], { width: 800, height: 400 }),
  ] as ProjectDocument['screens'],
}

const plant = (name: string, users: PackedUser[]) =>
  packageOf({ id: 'plant', name, roles: ROLES, ...SCREENS }, users)

/** Drops files on the window as a file manager does. */
async function drop(page: Page, files: Record<string, string | Uint8Array>): Promise<void> {
  const contents = Object.entries(files).map(([name, content]) => [
    name,
    Buffer.from(content as string).toString('base64'),
  ])
  const dataTransfer = await page.evaluateHandle((contents) => {
    const transfer = new DataTransfer()
    for (const [name, data] of contents) {
      const bytes = Uint8Array.from(atob(data!), (character) => character.charCodeAt(0))
      transfer.items.add(new File([bytes], name!))
    }
    return transfer
  }, contents)
  await page.dispatchEvent('body', 'drop', { dataTransfer })
}

test('an empty station takes its first kit from anyone', async () => {
  const { page, engine, users } = await openWindow(null)
  const deploy = page.getByTestId('deploy-confirm')
  await page.getByTestId('first-run').waitFor()
  await drop(page, {
    'plant.zmdeploy': packKit({
      packageBytes: plant('Plant', users),
      signer,
      sites: ['North', 'Panel'].map((site) => ({ site, config: { site } })),
    }),
    'plant (1).zmsecrets': sealPasswords({ plc: 'x' }, { projectId: 'plant', unlockCode: CODE }),
  })
  await page.getByText('1 password, locked with an unlock code.').waitFor()
  expect(await page.getByTestId('deploy-station-select').inputValue()).toBe('sites/2.json')
  expect(await deploy.isDisabled()).toBe(true)
  await page.getByTestId('deploy-unlock-code').fill(CODE.replace('K', 'J'))
  await deploy.click()
  await page.getByTestId('deploy-secrets-error').waitFor()
  await page.getByTestId('deploy-unlock-code').fill(CODE)
  await deploy.click()
  await page.getByTestId('deploy-toast').getByText('Plant is running.').waitFor()
  await page.locator('.hmi-stage').waitFor()
  expect(engine.parts.state.site?.site).toBe('Panel')
})

test('later ones need an engineer, who does not stay signed in for them, and can go back', async () => {
  const { page, engine, enter, users } = await openWindow({ id: 'plant', name: 'First', ...SCREENS })
  const running = () => engine.parts.state.project?.name
  const signedIn = () => [...engine.parts.sessions.all()].map(({ user }) => user)
  await page.locator('.hmi-stage').waitFor()
  const second = { 'second.zmproj': plant('Second', users) }
  await drop(page, second)
  await page.getByText('Sign in as an engineer to deploy second.zmproj.').waitFor()
  await enter('eve')
  await page.getByTestId('deploy-cancel').click()
  await page.locator('[data-el="user"]').getByText('Sign in').waitFor()
  expect(signedIn()).toEqual([null])
  await drop(page, second)
  await enter('eve')
  await page.getByTestId('deploy-confirm').click()
  await page.getByText('Second is running.').waitFor()
  expect([running(), ...signedIn()]).toEqual(['Second', null])

  await page.keyboard.press('Control+Alt+Shift+F10')
  await enter('eve')
  await page.getByRole('button', { name: 'Roll back' }).click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Roll back' }).click()
  await expect.poll(running).toBe('First')
})

test('the dialog tells that another engineer was faster', async () => {
  const { page, engine, enter, users } = await openWindow({ id: 'plant', name: 'First', ...SCREENS })
  await page.locator('.hmi-stage').waitFor()
  await drop(page, { 'mine.zmproj': plant('Mine', users) })
  await enter('eve')
  await page.getByTestId('deploy-confirm').waitFor()
  await engine.deployPackage(plant('Theirs', users), 'bob')
  await page.getByTestId('deploy-compared-anew').waitFor()
  // A press that came at once would count for what the dialog showed before.
  await page.waitForTimeout(600)
  await page.getByTestId('deploy-confirm').click()
  await page.getByText('Mine is running.').waitFor()
})

test('what keeps a package from being deployed stands in sight', async () => {
  const { page, users } = await openWindow(null)
  await page.getByTestId('first-run').waitFor()
  const warned = Array.from({ length: 9 }, (_, index) => ({ ...screen(`s${index}`), layoutId: 'gone' }))
  const broken = {
    id: 'plant',
    name: 'Plant',
    screens: warned as ProjectDocument['screens'],
    dbQueries: [{ id: 'q', name: 'Q', databaseId: 'gone', sql: 'select 1' }],
  }
  await drop(page, { 'broken.zmproj': packageOf(broken, users) })
  const problems = page.getByTestId('deploy-problems').getByRole('listitem')
  expect(await problems.first().textContent()).toContain('error: ')
  expect(await problems.count()).toBe(8)
  expect(await page.getByTestId('deploy-confirm').isDisabled()).toBe(true)

  const files = projectPackageFiles({ id: 'plant', name: 'Plant', ...SCREENS, roles: ROLES }, users)
  await drop(page, { 'unsigned.zmproj': packFiles(files, null) })
  await page.getByText('The station does not take this package: it is not signed.').waitFor()
  expect(await page.getByTestId('deploy-confirm').isDisabled()).toBe(true)
})
