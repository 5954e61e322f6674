/*
 * Checks the encoder of QR codes in two ways: by handing its codes as pictures to the program
 * zbarimg, and by comparing single steps with known numbers. A code goes through `picture` into a
 * file, and `read` returns the texts of all files as one string. The tests that need zbarimg are
 * skipped where it cannot be run; the others need no reader.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  type Ecl,
  encodeQr,
  formatBits,
  penalty,
  type QrCode,
  qrPath,
  rsRemainder,
  versionBits,
} from '../../src/renderer/src/deploy/qr-code.ts'

/**
 * Where the program is missing, spawnSync does not throw but gives the status null, which counts
 * as no reader.
 */
const hasReader = spawnSync('zbarimg', ['--version']).status === 0

/** The texts that an independent reader finds in the codes, one after another. */
function read(codes: readonly QrCode[]): string {
  const folder = mkdtempSync(join(tmpdir(), 'qr-'))
  try {
    const files = codes.map((code, index) => {
      const file = join(folder, `${index}.pgm`)
      writeFileSync(file, picture(code))
      return file
    })
    // Raw binary output puts nothing between the texts, so callers compare with texts that are
    // joined without a separator.
    const options = ['--quiet', '--raw', '-Sdisable', '-Sqrcode.enable', '-Sbinary']
    return execFileSync('zbarimg', [...options, ...files], { encoding: 'utf8' })
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** A grey picture with the quiet zone and 4 pixels for each module. */
function picture({ modules, size }: QrCode): Buffer {
  // The 8 is four light modules on each side: a code of 21 modules becomes (21 + 8) × 4 = 116
  // pixels wide.
  const pixels = (size + 8) * 4
  const bytes = Buffer.alloc(pixels ** 2, 255)
  for (let y = 0; y < pixels; y++) {
    for (let x = 0; x < pixels; x++) {
      // In the quiet zone the indexes lie outside the code, and the optional chaining leaves those
      // pixels white.
      if (modules[Math.floor(y / 4) - 4]?.[Math.floor(x / 4) - 4]) bytes[y * pixels + x] = 0
    }
  }
  return Buffer.concat([Buffer.from(`P5 ${pixels} ${pixels} 255\n`), bytes])
}

test.skipIf(!hasReader)('takes the smallest version, and every one reads back at every level', () => {
  const capacities: Record<Ecl, number[]> = {
    L: [17, 32, 53, 78, 106, 134, 154, 192, 230, 271],
    M: [14, 26, 42, 62, 84, 106, 122, 152, 180, 213],
    Q: [11, 20, 32, 46, 60, 74, 86, 108, 130, 151],
    H: [7, 14, 24, 34, 44, 58, 64, 84, 98, 119],
  }
  const link = 'https://platform.invalid/pair?code=KFQ7-M2XD&station='.padEnd(300, 'northfield-')
  // Each text fills its version to the last byte: at level M, 14 bytes still fit version 1, and a
  // 15th would need version 2.
  const full = Object.entries(capacities).flatMap(([ecl, lengths]) =>
    lengths.map((length, index) => ({ text: link.slice(0, length), ecl: ecl as Ecl, version: index + 1 })),
  )
  const codes = full.map(({ text, ecl }) => encodeQr(text, ecl))
  expect(codes.map(({ version }) => version)).toEqual(full.map(({ version }) => version))
  expect(read(codes)).toBe(full.map(({ text }) => text).join(''))
  expect(() => encodeQr(link.slice(0, 214))).toThrow(
    'Too long for a QR code here (214 bytes; at most 213 at level M)',
  )
})

test.skipIf(!hasReader)('reads back with each mask, and takes the one that reads best', () => {
  const text = 'Übergabe station 7'
  const masked = Array.from({ length: 8 }, (_, mask) => encodeQr(text, 'M', mask))
  expect(read(masked)).toBe(text.repeat(8))
  const scores = masked.map(({ modules }) => penalty(modules))
  // When two masks score the same, indexOf takes the lower one, and the encoder has to do so too.
  expect(encodeQr(text).mask).toBe(scores.indexOf(Math.min(...scores)))
})

test('scores what makes a code hard to read', () => {
  const rows = (...lines: string[]) => lines.map((line) => [...line].map((module) => module === '#'))
  // A chequered ground has neither runs nor blocks.
  const ground = Array.from({ length: 12 }, (_, row) => (row % 2 ? '.#' : '#.').repeat(6))
  const withRow = (line: string) => rows(...ground.slice(0, 11), line)
  // In the dark square, each of the 12 rows and columns has a run of six (3 + 1 = 4), the 25
  // overlapping blocks count 3 each, and a wholly dark code adds 100. In the last case, the 3 is
  // for the five light modules at the end.
  const cases: [string, boolean[][], number][] = [
    ['nothing', rows(...ground), 0],
    [
      'a run of six in each direction, and the blocks between',
      rows(...Array(6).fill('######')),
      12 * 4 + 25 * 3 + 100,
    ],
    ['a finder-like row with light on both sides counts once', withRow('#.###.#.....'), 40 + 3],
  ]
  for (const [name, modules, score] of cases) {
    expect(penalty(modules), name).toBe(score)
  }
})

test('computes the codewords and marks of the standard', () => {
  const data = [32, 91, 11, 120, 209, 114, 220, 77, 67, 64, 236, 17, 236, 17, 236, 17]
  expect(rsRemainder(data, 10)).toEqual([196, 35, 39, 119, 235, 215, 231, 226, 93, 23])
  expect([formatBits('M', 0), formatBits('L', 4), formatBits('H', 7)]).toEqual([0x5412, 0x662f, 0x083b])
  expect([7, 8, 9, 10].map(versionBits)).toEqual([0x07c94, 0x085bc, 0x09a99, 0x0a4d3])
})

test('draws one square for each dark module', () => {
  const code = encodeQr('a')
  const path = qrPath(code)
  // The quiet zone moves the first module to 4, 4.
  expect(path).toMatch(/^M4 4h1v1h-1zM5 4h1v1h-1z/)
  expect(path.match(/M/g)).toHaveLength(code.modules.flat().filter(Boolean).length)
})
