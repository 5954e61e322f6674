/**
 * QR codes (ISO/IEC 18004) without any outside help: a station may have no network. Texts go in as UTF-8 bytes, into
 * versions 1 to 10. Positions are given as row, column.
 */

/** The error correction level. */
export type Ecl = 'L' | 'M' | 'Q' | 'H'

export interface QrCode {
  version: number
  ecl: Ecl
  /** The data mask, 0 to 7. */
  mask: number
  /** Modules on each side. */
  size: number
  /** Rows from the top; true is dark. */
  modules: boolean[][]
}

const MAX_VERSION = 10

const ECL_BITS: Record<Ecl, number> = { L: 1, M: 0, Q: 3, H: 2 }

/** Error correction codewords in each block, for versions 1 to 10, as in table 9 of the standard. */
const ECC_PER_BLOCK: Record<Ecl, number[]> = {
  L: [7, 10, 15, 20, 26, 18, 20, 24, 30, 18],
  M: [10, 16, 26, 18, 24, 16, 18, 22, 22, 26],
  Q: [13, 22, 18, 26, 18, 24, 18, 22, 20, 24],
  H: [17, 28, 22, 16, 22, 28, 26, 26, 24, 28],
}
const NUM_BLOCKS: Record<Ecl, number[]> = {
  L: [1, 1, 1, 1, 1, 2, 2, 2, 2, 4],
  M: [1, 1, 1, 2, 2, 4, 4, 4, 5, 5],
  Q: [1, 1, 2, 2, 4, 4, 6, 6, 8, 8],
  H: [1, 1, 2, 4, 4, 4, 5, 6, 8, 8],
}

const MASKS: ((row: number, column: number) => boolean)[] = [
  (i, j) => (i + j) % 2 === 0,
  (i) => i % 2 === 0,
  (_, j) => j % 3 === 0,
  (i, j) => (i + j) % 3 === 0,
  (i, j) => (Math.floor(i / 2) + Math.floor(j / 3)) % 2 === 0,
  (i, j) => ((i * j) % 2) + ((i * j) % 3) === 0,
  (i, j) => (((i * j) % 2) + ((i * j) % 3)) % 2 === 0,
  (i, j) => (((i + j) % 2) + ((i * j) % 3)) % 2 === 0,
]

const sizeOf = (version: number) => 4 * version + 17
const bitOf = (value: number, index: number) => ((value >> index) & 1) === 1

/** The number of modules for codewords. It may hold some bits more than whole codewords. */
function rawDataModules(version: number): number {
  const all = (16 * version + 128) * version + 64
  if (version < 2) return all
  const alignments = Math.floor(version / 7) + 2
  return all - ((25 * alignments - 10) * alignments - 55) - (version < 7 ? 0 : 36)
}

const totalCodewords = (version: number) => Math.floor(rawDataModules(version) / 8)

function dataCodewords(version: number, ecl: Ecl): number {
  return totalCodewords(version) - ECC_PER_BLOCK[ecl][version - 1]! * NUM_BLOCKS[ecl][version - 1]!
}

const countBits = (version: number) => (version < 10 ? 8 : 16)

/** The length in bytes of the longest text that fits. */
function byteCapacity(version: number, ecl: Ecl): number {
  return Math.floor((dataCodewords(version, ecl) * 8 - 4 - countBits(version)) / 8)
}

/** The rows, and likewise the columns, on which alignment patterns are centred. */
function alignmentPositions(version: number): number[] {
  if (version === 1) return []
  const count = Math.floor(version / 7) + 2
  const step = Math.ceil((4 * version + 4) / (2 * count - 2)) * 2
  const last = sizeOf(version) - 7
  const others = Array.from({ length: count - 1 }, (_, index) => last - (count - 2 - index) * step)
  return [6, ...others]
}

/** Makes the QR code of a text. Fails when the text does not fit. Without `mask`, the mask that reads best is taken. */
export function encodeQr(text: string, ecl: Ecl = 'M', mask?: number): QrCode {
  const bytes = new TextEncoder().encode(text)
  let version = 1
  while (version <= MAX_VERSION && byteCapacity(version, ecl) < bytes.length) version += 1
  if (version > MAX_VERSION) {
    const most = byteCapacity(MAX_VERSION, ecl)
    throw new Error(`Too long for a QR code here (${bytes.length} bytes; at most ${most} at level ${ecl})`)
  }
  const symbol = new SymbolDrawing(version)
  symbol.placeData(codewords(bytes, version, ecl))
  const masks = mask === undefined ? MASKS.keys() : [mask]
  let best: { mask: number; modules: boolean[][]; score: number } | undefined
  for (const mask of masks) {
    const modules = symbol.masked(ecl, mask)
    const score = penalty(modules)
    if (!best || score < best.score) best = { mask, modules, score }
  }
  return { version, ecl, mask: best!.mask, size: symbol.size, modules: best!.modules }
}

function codewords(bytes: Uint8Array, version: number, ecl: Ecl): number[] {
  const data = paddedData(bytes, version, dataCodewords(version, ecl))
  const blockCount = NUM_BLOCKS[ecl][version - 1]!
  const eccLength = ECC_PER_BLOCK[ecl][version - 1]!
  const total = totalCodewords(version)
  const shortLength = Math.floor(total / blockCount) - eccLength
  const shortBlocks = blockCount - (total % blockCount)
  let from = 0
  const blocks = Array.from({ length: blockCount }, (_, index) => {
    const block = data.slice(from, from + shortLength + (index < shortBlocks ? 0 : 1))
    from += block.length
    return block
  })
  const corrections = blocks.map((block) => rsRemainder(block, eccLength))
  return [...interleave(blocks), ...interleave(corrections)]
}

/** Mode, length and text, filled up to `length` codewords. */
function paddedData(bytes: Uint8Array, version: number, length: number): number[] {
  const bits: number[] = []
  const push = (value: number, width: number) => {
    for (let index = width - 1; index >= 0; index--) bits.push((value >> index) & 1)
  }
  push(0b0100, 4)
  push(bytes.length, countBits(version))
  for (const byte of bytes) push(byte, 8)
  push(0, Math.min(4, length * 8 - bits.length))
  const data = Array.from({ length: Math.ceil(bits.length / 8) }, (_, index) =>
    Number.parseInt(
      bits
        .slice(index * 8, index * 8 + 8)
        .join('')
        .padEnd(8, '0'),
      2,
    ),
  )
  for (let pad = 0xec; data.length < length; pad ^= 0xec ^ 0x11) data.push(pad)
  return data
}

/** The first codeword of each block, then the second of each, and so on. The last blocks may be longer. */
function interleave(blocks: number[][]): number[] {
  return blocks.at(-1)!.flatMap((_, index) => blocks.flatMap((block) => block.slice(index, index + 1)))
}

/** The Reed-Solomon codewords for a block. */
export function rsRemainder(data: readonly number[], degree: number): number[] {
  const divisor = rsDivisor(degree)
  let remainder: number[] = Array(degree).fill(0)
  for (const codeword of data) {
    const factor = codeword ^ remainder[0]!
    remainder = [...remainder.slice(1), 0].map((value, index) => value ^ gfMul(divisor[index]!, factor))
  }
  return remainder
}

/** The product of (x - 2^i), without its leading 1. */
function rsDivisor(degree: number): number[] {
  let divisor: number[] = [...Array(degree - 1).fill(0), 1]
  let root = 1
  for (let index = 0; index < degree; index++) {
    divisor = divisor.map((value, at) => gfMul(value, root) ^ (divisor[at + 1] ?? 0))
    root = gfMul(root, 2)
  }
  return divisor
}

/** The product of two numbers in GF(256), modulo x^8 + x^4 + x^3 + x^2 + 1. */
function gfMul(first: number, second: number): number {
  let product = 0
  for (let index = 7; index >= 0; index--) {
    product = (product << 1) ^ (product >> 7 ? 0x11d : 0)
    if (bitOf(second, index)) product ^= first
  }
  return product
}

export function formatBits(ecl: Ecl, mask: number): number {
  const data = ECL_BITS[ecl] * 8 + mask
  return ((data << 10) | bchRemainder(data, 10, 0x537)) ^ 0x5412
}

export function versionBits(version: number): number {
  return (version << 12) | bchRemainder(version, 12, 0x1f25)
}

function bchRemainder(data: number, degree: number, generator: number): number {
  let remainder = data
  for (let step = 0; step < degree; step++) {
    remainder = (remainder << 1) ^ (bitOf(remainder, degree - 1) ? generator : 0)
  }
  return remainder
}

class SymbolDrawing {
  readonly size: number
  readonly #modules: boolean[][]
  /** Whether a module belongs to a pattern, which neither data nor masks touch. */
  readonly #isFunction: boolean[][]

  constructor(version: number) {
    this.size = sizeOf(version)
    const empty = () => Array.from({ length: this.size }, () => Array<boolean>(this.size).fill(false))
    this.#modules = empty()
    this.#isFunction = empty()
    this.#drawPatterns(version)
  }

  #draw(row: number, column: number, dark: boolean): void {
    this.#modules[row]![column] = dark
    this.#isFunction[row]![column] = true
  }

  #drawPatterns(version: number): void {
    const { size } = this
    for (let index = 0; index < size; index++) {
      this.#draw(6, index, index % 2 === 0)
      this.#draw(index, 6, index % 2 === 0)
    }
    // The light ring around a finder separates it from the rest.
    this.#drawRings(3, 3, 4, [2, 4])
    this.#drawRings(3, size - 4, 4, [2, 4])
    this.#drawRings(size - 4, 3, 4, [2, 4])
    const centres = alignmentPositions(version)
    const last = centres.length - 1
    for (const [i, row] of centres.entries()) {
      for (const [j, column] of centres.entries()) {
        const isOnFinder = (i === 0 && (j === 0 || j === last)) || (i === last && j === 0)
        if (!isOnFinder) this.#drawRings(row, column, 2, [1])
      }
    }
    this.#drawFormat('M', 0)
    if (version < 7) return
    const bits = versionBits(version)
    for (let index = 0; index < 18; index++) {
      const [along, across] = [Math.floor(index / 3), size - 11 + (index % 3)]
      this.#draw(along, across, bitOf(bits, index))
      this.#draw(across, along, bitOf(bits, index))
    }
  }

  /** Square rings around a centre, as far as they lie in the symbol. */
  #drawRings(row: number, column: number, radius: number, light: number[]): void {
    for (let i = Math.max(row - radius, 0); i <= Math.min(row + radius, this.size - 1); i++) {
      for (let j = Math.max(column - radius, 0); j <= Math.min(column + radius, this.size - 1); j++) {
        this.#draw(i, j, !light.includes(Math.max(Math.abs(i - row), Math.abs(j - column))))
      }
    }
  }

  /** Draws the format twice: around the first finder, and shared between the other two. */
  #drawFormat(ecl: Ecl, mask: number): void {
    const { size } = this
    const bits = formatBits(ecl, mask)
    for (let index = 0; index < 15; index++) {
      const dark = bitOf(bits, index)
      // Both copies leave out the timing pattern.
      if (index < 8) this.#draw(index < 6 ? index : index + 1, 8, dark)
      else this.#draw(8, index === 8 ? 7 : 14 - index, dark)
      if (index < 8) this.#draw(8, size - 1 - index, dark)
      else this.#draw(size - 15 + index, 8, dark)
    }
    this.#draw(size - 8, 8, true)
  }

  /** Places the data in strips of two columns from the right, up and down in turn. */
  placeData(data: readonly number[]): void {
    let placed = 0
    for (let right = this.size - 1; right > 0; right -= right === 8 ? 3 : 2) {
      const runsUp = ((right + 1) & 2) === 0
      for (let step = 0; step < this.size; step++) {
        const row = runsUp ? this.size - 1 - step : step
        for (const column of [right, right - 1]) {
          if (this.#isFunction[row]![column]) continue
          this.#modules[row]![column] = bitOf(data[placed >> 3] ?? 0, 7 - (placed & 7))
          placed += 1
        }
      }
    }
  }

  masked(ecl: Ecl, mask: number): boolean[][] {
    this.#drawFormat(ecl, mask)
    const turns = MASKS[mask]!
    return this.#modules.map((row, i) =>
      row.map((dark, j) => (!this.#isFunction[i]![j] && turns(i, j) ? !dark : dark)),
    )
  }
}

const FINDER_LIKE = '1011101'

/** How hard the code is to read: the lower, the better. */
export function penalty(modules: readonly (readonly boolean[])[]): number {
  const columns = modules.map((_, index) => modules.map((row) => row[index]!))
  let score = 0
  for (const line of [...modules, ...columns]) {
    const text = line.map(Number).join('')
    for (const [run] of text.matchAll(/0{5,}|1{5,}/g)) score += run.length - 2
    for (let at = text.indexOf(FINDER_LIKE); at >= 0; at = text.indexOf(FINDER_LIKE, at + 1)) {
      const sides = [text.slice(Math.max(at - 4, 0), at), text.slice(at + 7, at + 11)]
      if (sides.some((side) => !side.includes('1'))) score += 40
    }
  }
  let dark = 0
  for (const [i, row] of modules.entries()) {
    for (const [j, module] of row.entries()) {
      if (module) dark += 1
      const isBlock =
        i > 0 &&
        j > 0 &&
        row[j - 1] === module &&
        modules[i - 1]![j] === module &&
        modules[i - 1]![j - 1] === module
      if (isBlock) score += 3
    }
  }
  return score + 10 * Math.floor(Math.abs((dark * 100) / modules.length ** 2 - 50) / 5)
}

/** The dark modules as the path of an SVG image, one unit each, inside a margin of `quiet` units. */
export function qrPath({ modules }: Pick<QrCode, 'modules'>, quiet = 4): string {
  return modules
    .flatMap((row, i) => row.map((dark, j) => (dark ? `M${j + quiet} ${i + quiet}h1v1h-1z` : '')))
    .join('')
}
