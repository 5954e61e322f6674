import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { checkNamespaces } from './known-namespaces.ts'

const item = (address: string, id = address) => ({ id, address, dataType: 'bool' as const })
const project = [item('i=2258'), item('ns=1;s=A'), item('ns=2;s=A'), item('ns=3;s=A')]

async function remembering(...first: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'namespaces-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const check = async (names: string[], items = project) =>
    Object.fromEntries(await checkNamespaces(join(folder, 'known', 'server.txt'), names, items))
  await check(first)
  return check
}

test.each<[string, string[], object]>([
  ['the same', ['ua', 'own', 'saw', 'press'], {}],
  ['another name of the server itself', ['ua', 'own 2', 'saw', 'press'], {}],
  ['more', ['ua', 'own', 'saw', 'press', 'mill'], {}],
  ['changed places', ['ua', 'own', 'press', 'saw'], { 2: 3, 3: 2 }],
  ['a new one in between', ['ua', 'own', 'mill', 'saw', 'press'], { 2: 3, 3: 4 }],
  ['one that is away', ['ua', 'own', 'press'], { 2: 0xffff, 3: 2 }],
])('addresses keep their meaning with %s', async (_name, names, renumbering) => {
  const check = await remembering('ua', 'own', 'saw', 'press')
  for (let start = 0; start < 2; start += 1) expect(await check(names)).toEqual(renumbering)
})

test.each<[string, string[], typeof project]>([
  ['tags were given other addresses', ['ua', 'own', 'press', 'saw'], [item('ns=2;s=A', 'ns=3;s=A')]],
  ['a namespace has a new name', ['ua', 'own', 'saw 2', 'press'], project],
  ['two have the same name', ['ua', 'own', 'press', 'saw', 'saw'], project],
])('new numbers are refused where %s', async (_name, names, items) => {
  const check = await remembering('ua', 'own', 'saw', 'press')
  await expect(check(names, items)).rejects.toThrow(/^BadNamespacesChanged: /)
  await expect(check(['ua', 'own', 'saw', 'press'], items)).resolves.toEqual({})
})

test('a server that does not tell its namespaces is taken as it is, unless it has told them before', async () => {
  const file = join(tmpdir(), 'no-namespaces.txt')
  expect((await checkNamespaces(file, [], project)).size).toBe(0)
  const check = await remembering('ua', 'own', 'saw', 'press')
  await expect(check([])).rejects.toThrow(/^NamespacesMissing: /)
})

test('a connection without tags of a namespace remembers nothing', async () => {
  const check = await remembering('ua', 'own', 'saw', 'press')
  expect(await check(['ua', 'own', 'press', 'saw'], [item('i=2258')])).toEqual({})
  expect(await check(['ua', 'own', 'press', 'saw'])).toEqual({ 2: 3, 3: 2 })
})
