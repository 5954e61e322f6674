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
    Object.fromEntries(await checkNamespaces(join(folder, 'known', 'server.txt'), ['ua', ...names], items))
  await check(first)
  return check
}

test.each<[string, string[], object]>([
  ['the same', ['own', 'saw', 'press'], {}],
  ['another name of the server itself', ['own 2', 'saw', 'press'], {}],
  ['more', ['own', 'saw', 'press', 'mill'], {}],
  ['changed places', ['own', 'press', 'saw'], { 2: 3, 3: 2 }],
  ['a new one in between', ['own', 'mill', 'saw', 'press'], { 2: 3, 3: 4 }],
  ['one that is away', ['own', 'press'], { 2: 0xffff, 3: 2 }],
])('addresses keep their meaning with %s', async (_name, names, renumbering) => {
  const check = await remembering('own', 'saw', 'press')
  for (let start = 0; start < 2; start += 1) expect(await check(names)).toEqual(renumbering)
})

test.each<[string, string[], typeof project]>([
  ['tags were given other addresses', ['own', 'press', 'saw'], [item('ns=2;s=A', 'ns=3;s=A')]],
  ['a namespace has a new name', ['own', 'saw 2', 'press'], project],
  ['two have the same name', ['own', 'press', 'saw', 'saw'], project],
])('new numbers are refused where %s', async (_name, names, items) => {
  const check = await remembering('own', 'saw', 'press')
  await expect(check(names, items)).rejects.toThrow(/^BadNamespacesChanged: /)
  await expect(check(['own', 'saw', 'press'], items)).resolves.toEqual({})
})

test('a connection without tags of a namespace remembers nothing', async () => {
  const check = await remembering('own', 'saw', 'press')
  expect(await check(['own', 'press', 'saw'], [item('i=2258')])).toEqual({})
  expect(await check(['own', 'press', 'saw'])).toEqual({ 2: 3, 3: 2 })
})
