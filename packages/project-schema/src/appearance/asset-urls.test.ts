/*
 * Checks which assets assetResolver gives a data URL, covering missing bytes, a repeated id, a
 * missing asset list and a picture that repeats itself.
 */
import { expect, test } from 'vitest'
import type { Asset } from '../records/styles-and-assets.ts'
import { assetResolver } from './asset-urls.ts'

test('an asset without bytes or end has no address, and the later of two with one id counts', () => {
  const asset = (id: string, data?: string): Asset => ({
    id,
    name: id,
    mime: 'image/png',
    sha256: '0'.repeat(64),
    bytes: 2,
    data,
  })
  const url = assetResolver({
    assets: [asset('logo', 'YQ=='), asset('logo', 'aGk='), asset('bare'), asset('empty', '')],
  })
  expect(url('logo')).toBe('data:image/png;base64,aGk=')
  expect(['bare', 'empty', 'constructor'].map(url)).toEqual([undefined, undefined, undefined])
  // The group draws itself twice, so its counted size goes 3, 9, 21 and passes the limit in round
  // 17.
  const endless = btoa('<svg><g id="a"><use href="#a"/><use href="#a"/></g></svg>')
  const picture = { ...asset('endless', endless), mime: 'image/svg+xml' } as const
  expect(assetResolver({ assets: [picture] })('endless')).toBeUndefined()
  expect(assetResolver({ assets: undefined })('logo')).toBeUndefined()
})
