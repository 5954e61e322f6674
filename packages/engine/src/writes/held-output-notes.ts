import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@zelmora/basics'
import { replaceDurably, writeDurably } from '@zelmora/basics/node'
import type { TagValue } from '@zelmora/plugin-api'
import type { Log } from '../base/log.ts'
import type { WriteSource } from './write-request.ts'

/** What it takes to switch off an output whose operator is gone. */
export interface HeldOutputNote {
  /** The tag's name when the output was switched on. */
  tag: string
  /** Where the on value was written to, whatever later projects make of the tag. */
  place: string
  holdId: string
  safeValue: TagValue
  user: string
  station?: string | undefined
  source: WriteSource
  /** What a reading shows while the output is on. Absent where readings do not follow what is written. */
  onReading?: number | undefined
  /**
   * The device took the safe value, but no reading proved it soon after. If a later reading shows the output on,
   * somebody may have switched it on since: an alarm tells of it, and nothing is written.
   */
  switchedOff?: boolean | undefined
  /** A deploy has left the output out. Once somebody has acknowledged the alarm, the next start raises none. */
  removed?: 'unseen' | 'acknowledged' | undefined
}

/** One of the two copies of the notes. */
export interface NotesCopy {
  /** Answers `undefined` where the copy does not exist. */
  read(): string | undefined
  /** The text must be safely on the disk when this returns. */
  write(text: string): void
}

interface Content {
  /** The copy with the higher number is the newer one. */
  number: number
  notes: readonly HeldOutputNote[]
}

/** Takes the place of notes that were lost with a damaged copy. */
const UNKNOWN_OUTPUTS: HeldOutputNote = {
  tag: 'unknown outputs',
  place: 'an unknown place',
  holdId: 'unknown',
  safeValue: false,
  user: 'system',
  source: { kind: 'ui' },
  removed: 'unseen',
}

/** Enough for some hundred outputs at once. */
const ROOM_BYTES = 64 * 2 ** 10

/**
 * The outputs that are on for an operator, noted on the disk: the engine may end before it has switched them off. They
 * lie beside the runtime database, which may be damaged, put back as it once was, or without room to grow. The two
 * copies are written in turn, so that one of them is whole at any time.
 */
export class HeldOutputNotes {
  readonly #log: Log
  readonly #copies: readonly NotesCopy[]
  /** The notes as they are on the disk. */
  notes: readonly HeldOutputNote[] = []
  #number = 0
  /** Notes whose change the disk did not take, and for which that is already in the log. */
  readonly #told = new Set<string>()
  #isClosed = false

  constructor(copies: readonly NotesCopy[], log: Log) {
    this.#copies = copies
    this.#log = log
  }

  open(): void {
    const texts = this.#copies.map((copy) => copy.read())
    const whole = texts.flatMap((text) => (text && contentOf(text)) || [])
    const newest = whole.sort((a, b) => b.number - a.number)[0]
    this.#number = newest?.number ?? 0
    this.notes = newest?.notes ?? []
    // One copy may be missing: the first start makes one after the other, and may have ended between them.
    const isDamaged = (text?: string) => (text === undefined ? this.#number > 1 : !contentOf(text))
    if (texts.some(isDamaged)) {
      const consequence = 'what was held when the engine ended may still be on. Check the devices.'
      this.#log('error', `notes on held outputs are damaged: ${consequence}`)
      // The damaged copy may have been the newer one.
      const known = this.notes.filter(({ holdId }) => holdId !== UNKNOWN_OUTPUTS.holdId)
      this.notes = [...known, UNKNOWN_OUTPUTS]
    }
    // Both copies reserve their room on the disk from the start.
    for (let missing = 2 - whole.length; missing > 0; missing -= 1) this.#write(this.notes)
  }

  /**
   * The notes survive a power cut right after this. When the disk does not take them, operators may still work the
   * machine: the next call tries again.
   */
  save(notes: readonly HeldOutputNote[]): void {
    if (this.#isClosed) return
    const hasRoom = this.#number >= this.#copies.length
    if (hasRoom && isDeepStrictEqual(notes, this.notes)) return
    const failure = this.#write(notes)
    if (failure === undefined) {
      this.#told.clear()
      return
    }
    const isIn = (list: readonly HeldOutputNote[], { holdId }: HeldOutputNote) =>
      list.some((note) => note.holdId === holdId)
    for (const note of notes.filter((added) => !isIn(this.notes, added))) {
      const consequence = 'it stays on if the engine ends before it is let go'
      this.#tell('error', note, `held output could not be noted: ${failure}; ${consequence}`)
    }
    for (const note of this.notes.filter((removed) => !isIn(notes, removed))) {
      const consequence = 'until it is removed, a start writes its safe value once more'
      this.#tell('warn', note, `held output still noted: ${failure}; ${consequence}`)
    }
  }

  /** Work that ends after the engine has stopped must not change the notes, which the next engine may already use. */
  close(): void {
    this.#isClosed = true
  }

  /** Answers why the disk has not taken the notes, or `undefined`. */
  #write(notes: readonly HeldOutputNote[]): string | undefined {
    const number = this.#number + 1
    try {
      this.#copies[number % 2]!.write(textOf({ number, notes }))
    } catch (error) {
      return messageOf(error)
    }
    this.#number = number
    this.notes = structuredClone(notes)
    return undefined
  }

  #tell(level: 'error' | 'warn', { holdId, tag }: HeldOutputNote, what: string): void {
    const key = `${level} ${holdId}`
    if (this.#told.has(key)) return
    this.#told.add(key)
    this.#log(level, `${tag}: ${what}`)
  }
}

/** Opens the notes of a station. The first start reserves their room on the disk, which may be full later. */
export function openHeldOutputNotes(dataDir: string, log: Log): HeldOutputNotes {
  const copies = [1, 2].map((copy) => fileCopy(join(dataDir, `held-outputs-${copy}.txt`)))
  const notes = new HeldOutputNotes(copies, log)
  notes.open()
  return notes
}

function fileCopy(path: string): NotesCopy {
  return {
    read() {
      if (!existsSync(path)) return undefined
      try {
        return readFileSync(path, 'utf8')
      } catch {
        return ''
      }
    },
    write(text) {
      if (existsSync(path)) writeDurably(path, text, 'r+')
      else replaceDurably(path, text.padEnd(ROOM_BYTES))
    },
  }
}

/**
 * Two lines: the checksum and the content. Whatever follows them in the file is reserved room, or left of a longer
 * text.
 */
function textOf(content: Content): string {
  const text = JSON.stringify(content)
  return `${checksum(text)}\n${text}\n`
}

function contentOf(text: string): Content | undefined {
  const [sum, content = ''] = text.split('\n', 2)
  return sum === checksum(content) ? JSON.parse(content) : undefined
}

function checksum(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}
