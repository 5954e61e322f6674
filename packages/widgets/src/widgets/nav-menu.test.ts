/*
 * Checks which screens a navigation menu offers and how many of its items fit in a row, using the
 * two pure functions without rendering anything.
 */
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { navFit, navItems } from './nav-menu.tsx'

/**
 * Detail stands before Main although its level is higher, so the first case fails if the menu
 * keeps the document order instead of sorting by level.
 */
const project = Project.parse({
  schemaVersion: SCHEMA_VERSION,
  id: 'p',
  name: 'Plant',
  screens: [
    { id: 'detail', name: 'Detail', level: 2 },
    { id: 'main', name: 'Main', level: 1 },
    { id: 'pumps', name: 'Pumps', level: 1 },
    { id: 'popup', name: 'Popup', kind: 'popup' },
    { id: 'layout', name: 'Layout', kind: 'layout' },
    { id: 'setup', name: 'Setup', permission: 'engineer' },
  ],
})

// In the second case 2 and "2" are one level, while 5 and "all" are dropped, which leaves level 2
// alone.
test.each([
  [{}, 'Main, Pumps, Detail'],
  [{ levels: [2, { level: '2' }, 5, { level: 'all' }] }, 'Detail'],
  [{ source: 'manual', items: [{ screenId: '' }, { screenId: 'gone' }, { screenId: 'popup' }, 7] }, ''],
  [
    {
      source: 'manual',
      items: [{ screenId: 'pumps' }, { screenId: 'main', label: ' Home ' }, { screenId: 'setup' }],
    },
    'Pumps, Home',
  ],
])('a menu with %j offers "%s"', (props, labels) => {
  const items = navItems(project, props, (permission) => permission !== 'engineer')
  expect(items.map(({ label }) => label).join(', ')).toBe(labels)
})

// With 10 px gaps and an 84 px "More" button, the first case needs 320 px for everything. One item
// takes 84 + 110 = 194 of the 250 px, and a second would need 304.
test.each([
  [[100, 100, 100], 250, 1],
  [[100, 100], 210, 2],
  [[100, 100, 100], 90, 0],
  [[], 100, 0],
])('of items as wide as %j, in a menu of %i px there is room for %i', (widths, available, count) => {
  expect(navFit(widths, available, 10, 84)).toBe(count)
})
