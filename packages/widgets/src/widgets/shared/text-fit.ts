import { textWidth } from '../../screen/text-measure.ts'

/** How texts are fitted into their boxes. */

/** The text, shortened with "…" where needed; empty when not even one character fits. */
export function fitLabel(text: string, maxWidth: number, size: number): string {
  if (textWidth(text, size) <= maxWidth) return text
  const characters = Array.from(text)
  for (let count = characters.length - 1; count > 0; count--) {
    const start = characters.slice(0, count).join('')
    const short = `${start.replace(/[\s,;:.-]+$/, '')}…`
    if (textWidth(short, size) <= maxWidth) return short
  }
  return ''
}

/** The factor by which a text has to shrink to fit. */
export function fitScale(width: number, room: number): number {
  return width > room ? Math.max(0, room) / width : 1
}

/** Texts do not shrink below this size, in pixels. */
export const READABLE_SIZE = 10

/** In pixels. Font sizes are rounded, and a text that is wider than its room by a hundredth of a pixel would be cut. */
const SPARE = 0.2

/** The font size with which a text stays in one line, as far as it can be read. */
export function fitLine(text: string, size: number, room: number, least = READABLE_SIZE): number {
  return Math.max(Math.min(size, least), size * fitScale(textWidth(text, size), room - SPARE))
}

/** The gap between a value and its units, in pixels. */
export const UNITS_GAP = 3

interface NumberText {
  caption: string
  units: string
  /** The font sizes of the number and of its units. */
  size: number
  unitsSize: number
}

export interface FittedNumber extends NumberText {
  width: number
}

export const UNREADABLE = '###'

/**
 * Fits a number, which must never be cut: it would be another number. It shrinks as long as it can be read, then leaves
 * out its units, and at last says that it has no room.
 */
export function fitNumber(number: NumberText, room: number): FittedNumber {
  const fitted = shrunk(number, room)
  if (isReadable(fitted, number) || !/\d/.test(number.caption)) return fitted
  const bare = shrunk({ ...number, units: '' }, room)
  return isReadable(bare, number) ? bare : shrunk({ ...number, caption: UNREADABLE, units: '' }, room)
}

function shrunk(number: NumberText, room: number): FittedNumber {
  const { caption, units, size, unitsSize } = number
  // All digits have one width, and beside them a minus sign has the same.
  const digits = textWidth(caption.replace(/^-(?=\d)/, '0'), size)
  const besides = (unitsSize: number) => (units ? UNITS_GAP + textWidth(units, unitsSize) : 0)
  const scaled = unitsSize * fitScale(digits + besides(unitsSize), room)
  const readable = Math.max(scaled, Math.min(unitsSize, READABLE_SIZE))
  const scale = fitScale(digits, room - besides(readable))
  return { ...number, size: size * scale, unitsSize: readable, width: digits * scale + besides(readable) }
}

/** Whether the text can still be read. A text that was meant to be small from the start may stay so. */
function isReadable(fitted: NumberText, { size }: NumberText): boolean {
  return fitted.size >= Math.min(size, READABLE_SIZE)
}

/** In pixels. */
interface Box {
  w: number
  h: number
}

const LINE_HEIGHT = 1.2

/** The text scale with which lines of these font sizes fit into a height, as far as they do at scale 1. */
export function scaleOfLines(sizes: readonly number[], textScale: number, height: number): number {
  const lines = sizes.reduce((sum, size) => sum + LINE_HEIGHT * size, 0)
  return Math.min(textScale, Math.max(1, height / lines))
}

/** One line that is no smaller than this reads better than two lines. */
const SLIGHTLY_SMALLER = 0.85

/** Scripts that are written without blanks: a line may end after any character. */
const UNSPACED = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/u

/** The font size with which a text stays in a box without breaking its words, as far as it can be read. */
export function fitWords(text: string, wanted: number, { w, h }: Box): number {
  const [words, between] = UNSPACED.test(text) ? [Array.from(text), ''] : [text.split(/\s+/), ' ']
  const fits = (size: number, most: number) => {
    const widths = words.map((word) => textWidth(word, size))
    const lines = linesOf(widths, w, textWidth(between, size))
    return Math.max(...widths) <= w && lines <= most && lines * LINE_HEIGHT * size <= h
  }
  const least = Math.min(wanted, READABLE_SIZE)
  for (let size = wanted; size >= Math.max(SLIGHTLY_SMALLER * wanted, least); size -= 0.5) {
    if (fits(size, 1)) return size
  }
  let size = wanted
  while (size > least && !fits(size, Number.POSITIVE_INFINITY)) size -= 0.5
  return Math.max(size, least)
}

function linesOf(widths: readonly number[], room: number, space: number): number {
  let lines = 1
  let used = 0
  for (const width of widths) {
    if (used > 0 && used + space + width > room) {
      lines++
      used = width
    } else {
      used += (used > 0 ? space : 0) + width
    }
  }
  return lines
}

/**
 * The number of lines in which short texts stand in columns as large as possible, and their font size. `beside` is the
 * width of everything else in a column, in pixels.
 */
export function fitColumns(texts: readonly string[], wanted: number, { w, h }: Box, beside: number) {
  const most = Math.min(texts.length, Math.floor(h / (LINE_HEIGHT * READABLE_SIZE)))
  let best = { lines: 1, size: 0 }
  for (let lines = 1; lines <= most; lines++) {
    const size = Math.min(wanted, h / (LINE_HEIGHT * lines))
    const widths: number[] = []
    for (let first = 0; first < texts.length; first += lines) {
      widths.push(Math.max(...texts.slice(first, first + lines).map((text) => textWidth(text, size))))
    }
    const width = widths.reduce((sum, width) => sum + width, 0)
    const fitted = size * fitScale(width, w - widths.length * beside)
    if (fitted * SLIGHTLY_SMALLER > best.size) best = { lines, size: fitted }
  }
  return { ...best, size: Math.max(best.size, Math.min(wanted, READABLE_SIZE)) }
}
