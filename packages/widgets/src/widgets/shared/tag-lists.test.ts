import { expect, it } from 'vitest'
import { parseTagList, trendPens } from './tag-lists.ts'

it('reads the pens of both axes once', () => {
  expect(trendPens({ tags: ['A', 1, 'B'], y2: [' B ', 'C', 'C', ''] })).toEqual(['A', 'B', 'C'])
  expect(trendPens({ tags: 'A', y2: [], y2tags: ['D'] })).toEqual(['D'])
})

it('reads tag names from lists and from texts', () => {
  expect(parseTagList('A, B\r\nC,,A')).toEqual(['A', 'B', 'C', 'A'])
  expect(parseTagList([' A ', 7, ''])).toEqual(['A', '7'])
  expect(parseTagList({ A: 1 })).toEqual([])
})
