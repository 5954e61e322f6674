/*
 * Checks how the rows of a faceplate become parameter values, and how a screen is scaled and
 * centred in a box.
 */
import { expect, test } from 'vitest'
import { faceplateFit, faceplateParamValues, parseFaceplateParams } from './faceplate.tsx'

test('the parameters of a faceplate are literals or the values of tags', () => {
  const params = parseFaceplateParams([
    { name: '1st', value: 1 },
    { name: 'unit', value: 5, tag: ' Selected ' },
    { name: 'text', value: '', tag: ' ' },
    { name: 'list', value: [1] },
    { name: 'later', value: 2 },
    { name: 'later', tag: 'Unknown' },
    null,
  ])
  // The tag of the second later row has no value, so the 2 of the earlier row stays.
  const values = faceplateParamValues(params, (tag) => (tag === 'Selected' ? 'P102' : undefined))
  expect(values).toEqual({ unit: 'P102', text: '', later: 2 })
})

test.each([
  [
    { w: 360, h: 240 },
    { w: 1280, h: 720 },
    { scale: 0.28125, x: 0, y: 18.75 },
  ],
  [
    { w: 400, h: 400 },
    { w: 100, h: 50 },
    { scale: 4, x: 0, y: 100 },
  ],
])('in a box of %j, a screen of %j stands at %j', (box, screen, place) => {
  // In the first case the width decides: 360 / 1280 = 0.28125, so the 720 px of height become
  // 202.5, and (240 - 202.5) / 2 = 18.75 px stay free above.
  expect(faceplateFit(box, screen)).toEqual(place)
})
