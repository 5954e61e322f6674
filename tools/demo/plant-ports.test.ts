/*
 * Checks which packages make a station need the simulated plant, by writing each to a file and
 * asking for its ports. Both the project's id and its controller host must be the demo's, and
 * bytes that are no package give undefined, not an error.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { demoProject } from '@zelmora/project-schema/demo'
import { newSigner, packProject } from '@zelmora/project-schema/test-support'
import { expect, onTestFinished, test } from 'vitest'
import { plantPortsOf } from './plant-ports.ts'

const ports = { modbusPort: 21_000, opcuaPort: 21_001 }
const packed = (project: ReturnType<typeof demoProject>) => packProject(project, [], newSigner())

test.each([
  ['the demo', packed(demoProject(ports)), ports],
  ['a project of its own', packed({ ...demoProject(ports), id: 'plant' }), undefined],
  ['a demo with real devices', packed(demoProject({ ...ports, host: '10.0.0.7' })), undefined],
  ['no package', new TextEncoder().encode('no archive'), undefined],
])('the plant is for the demo alone: %s', (_kind, bytes, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'plant-ports-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'given.zmproj')
  writeFileSync(file, bytes)
  expect(plantPortsOf(folder, file)).toEqual(expected)
  // Without a given package, the data folder's current deployment is read. This folder has none,
  // so the answer is undefined.
  expect(plantPortsOf(folder)).toBeUndefined()
})
