/*
 * Tests the rules for what a kiosk's user may do with dialogs, links and handed-over files, and
 * how exports are named and placed. The routes and names are pure functions and run from tables;
 * the export path needs a real folder, since it looks at what is already there.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  exportFileName,
  externalLinkRoute,
  fileDialogRoute,
  incomingRoute,
  kioskExportPath,
} from './kiosk-routes.ts'

// Just a kiosk without an engineer is restricted, and even there a fresh station takes the file.
test.each([
  [{ kiosk: false, engineer: false }, ['dialog', 'dialog', 'open', 'give', 'give']],
  [{ kiosk: true, engineer: true }, ['dialog', 'dialog', 'open', 'give', 'give']],
  [{ kiosk: true, engineer: false }, ['refuse', 'exports', 'refuse', 'login-first', 'give']],
])('%j opens, saves, browses, and takes a file on a used and on a fresh station', (who, routes) => {
  expect([
    fileDialogRoute({ ...who, kind: 'open' }),
    fileDialogRoute({ ...who, kind: 'save' }),
    externalLinkRoute(who),
    incomingRoute({ ...who, fresh: false }),
    incomingRoute({ ...who, fresh: true }),
  ]).toEqual(routes)
})

// In the row with 119 letters the name has 123 characters. The cut at 120 leaves a final dot,
// which is then removed, so 119 remain.
test.each([
  ['../../etc/passwd', 'passwd'],
  ['..\\..\\Windows\\system32\\evil.bat', 'evil.bat'],
  ['C:\\Users\\operator\\report.csv', 'report.csv'],
  ['C:evil.bat', 'C_evil.bat'],
  ['\\\\server\\share\\trend.csv', 'trend.csv'],
  ['folder/', 'folder'],
  ['.bashrc', 'bashrc'],
  ['a:b*c?.csv', 'a_b_c_.csv'],
  ['', 'export'],
  ['COM1.csv', '_COM1.csv'],
  ['nul', '_nul'],
  ['Lpt9.txt.gz', '_Lpt9.txt.gz'],
  ['con .csv', '_con .csv'],
  ['COM10.csv', 'COM10.csv'],
  ['console.csv', 'console.csv'],
  ['report.csv. . ', 'report.csv'],
  ['...', 'export'],
  [`${'a'.repeat(119)}.csv`, 'a'.repeat(119)],
  ['overview-table1-20261011-140501.csv', 'overview-table1-20261011-140501.csv'],
])('an export named %j is written as %j', (given, used) => {
  expect(exportFileName(given)).toBe(used)
})

test('an export takes the place of no file and follows no link', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'exports-test-'))
  try {
    const exported = (name: string) => join(dataDir, 'exports', name)
    expect(kioskExportPath(dataDir, '../alarms.csv')).toBe(exported('alarms.csv'))
    writeFileSync(exported('alarms.csv'), '')
    // The link's target does not exist, but the link itself makes the name count as taken.
    symlinkSync(join(dataDir, 'elsewhere'), exported('alarms (2).csv'))
    // The final dot is dropped first, so the name meets the existing alarms.csv, then the link at
    // (2), and ends at (3).
    expect(kioskExportPath(dataDir, 'alarms.csv.')).toBe(exported('alarms (3).csv'))
  } finally {
    rmSync(dataDir, { recursive: true })
  }
})
