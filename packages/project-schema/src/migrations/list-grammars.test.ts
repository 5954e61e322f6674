/*
 * Feeds old list texts to their readers and compares the complete rows that come back. Readers
 * that need nothing but the text share one table. The menu reader also takes screen names, and the
 * comma splitter a flag, so they are tested apart.
 */
import { expect, test } from 'vitest'
import {
  commaParts,
  legacyColorRows,
  legacyFaceplateParams,
  legacyLevelRows,
  legacyNavItems,
  legacyOptionRows,
  legacyPipePoints,
  legacyStateRows,
  legacySymbolParts,
  legacyTagList,
} from './list-grammars.ts'

// Good entries stand beside ones that must drop out. "007" stays text because a number may not
// start with a spare zero, and "1,2,9" loses only its 9.
test.each<[(text: string) => unknown[], string, unknown[]]>([
  [
    legacyOptionRows,
    'A | B || ',
    [
      { value: 'A', label: 'A' },
      { value: 'B', label: 'B' },
    ],
  ],
  [
    legacyStateRows,
    '0|Off|#888\r\n1|On|#0c0|<path d="M0 0"/>|<g/>\n|x|y\n2',
    [
      { value: '0', label: 'Off', color: '#888' },
      { value: '1', label: 'On', color: '#0c0', svg: '<path d="M0 0"/>|<g/>' },
      { value: '2', label: '2', color: '' },
    ],
  ],
  [
    legacySymbolParts,
    '# comment\nvalve|{fill}; |x',
    [{ id: 'valve', fill: '{fill}', visible: '', text: '', rotate: '' }],
  ],
  [
    legacyFaceplateParams,
    'index=2; tagBase={Pump1}; mode=auto; on=true; x=007; e=; =5; 2x=1; alone',
    [
      { name: 'index', value: 2 },
      { name: 'tagBase', tag: 'Pump1' },
      { name: 'mode', value: 'auto' },
      { name: 'on', value: true },
      { name: 'x', value: '007' },
      { name: 'e', value: '' },
    ],
  ],
  [legacyLevelRows, '1, 2 2 5 x 3', [{ level: 1 }, { level: 2 }, { level: 3 }]],
  [legacyColorRows, 'red,,blue', [{ color: 'red' }, { color: '' }, { color: 'blue' }]],
  [legacyColorRows, '  ', []],
  [legacyTagList, 'a, b, a', ['a', 'b']],
  [
    legacyPipePoints,
    '0,0 10,5 bad 20 3, 1,2,9',
    [
      { x: 0, y: 0 },
      { x: 10, y: 5 },
      { x: 1, y: 2 },
    ],
  ],
])('%o reads %j', (read, text, rows) => {
  expect(read(text)).toEqual(rows)
})

// "Home" is the name of screen main and "plant" repeats its id, so both labels go; "a=" names no
// screen and gives no item.
test('a navigation item keeps a label only where it differs from what the menu shows', () => {
  expect(
    legacyNavItems('Home=main, plant\nStart=main, a=, plant=plant', new Map([['main', 'Home']])),
  ).toEqual([
    { screenId: 'main' },
    { screenId: 'plant' },
    { label: 'Start', screenId: 'main' },
    { screenId: 'plant' },
  ])
})

test('commas in parentheses do not part a list', () => {
  expect(commaParts('rgb(1,2,3), #fff', true)).toEqual(['rgb(1,2,3)', '#fff'])
  // A closing parenthesis without an opening one leaves the depth at 0, so the comma after it
  // still separates.
  expect(commaParts('a),b', true)).toEqual(['a)', 'b'])
})
