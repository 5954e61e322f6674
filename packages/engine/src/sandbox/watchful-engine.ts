/**
 * The script engine looks at the clock while it runs script code, but not inside its own functions. Some of those run
 * for minutes on a few characters of script: a search in a list of a billion gaps, a product of huge numbers. So the
 * loops of the compiled engine are changed here: they count their turns, and ask for the time whenever so many have
 * passed.
 *
 * This fits @jitl/quickjs-ng-wasmfile-release-sync 0.32.0. After an update of that package `hostile-scripts.test.ts`
 * must pass. If it fails, look for what the compiler now does otherwise in how it reads the clock and counts loops.
 */

/** Turns of loops between two looks at the clock: some hundred microseconds. */
const TURNS_PER_LOOK = 50_000

/** How many loop turns and calls of a script lie between two looks at the clock, as the engine was compiled. */
const COMPILED_LOOK_EVERY = 10_000
/** The changed engine looks as often as this, since a single call of a script may take long. */
export const LOOK_EVERY = 20

export interface WatchfulEngine {
  code: Uint8Array
  /** The imported function that tells the engine the time of day. The changed loops call it, too. */
  clock: { module: string; name: string }
}

/**
 * The name of an exported global. Its value is the number of loop turns and calls between two looks at a script's time.
 */
export const LOOK_EVERY_EXPORT = 'lookEvery'

const SECTION = { types: 1, imports: 2, globals: 6, exports: 7, code: 10 }
const I32 = 0x7f
const F64 = 0x7c

export function watchfulEngine(bytes: Uint8Array): WatchfulEngine {
  const reader = new CodeReader(bytes)
  reader.at = 8
  const parts: Uint8Array[] = [bytes.subarray(0, 8)]
  let clockType = -1
  let clock: (WatchfulEngine['clock'] & { index: number }) | undefined
  let turnsLeft = 0
  while (reader.at < bytes.length) {
    const start = reader.at
    const id = reader.byte()
    const size = reader.number()
    const content = reader.at
    const end = content + size
    let changed: number[] | undefined
    if (id === SECTION.types) clockType = clockTypeOf(reader)
    else if (id === SECTION.imports) clock = clockImport(reader, clockType)
    else if (id === SECTION.globals) {
      turnsLeft = reader.number()
      const added = [TURNS_PER_LOOK, LOOK_EVERY].flatMap((value) => [I32, 1, 0x41, ...signed(value), 0x0b])
      changed = [...unsigned(turnsLeft + 2), ...bytes.subarray(reader.at, end), ...added]
    } else if (id === SECTION.exports) {
      const count = reader.number()
      const name = [...Buffer.from(LOOK_EVERY_EXPORT)]
      const added = [name.length, ...name, 3, ...unsigned(turnsLeft + 1)]
      changed = [...unsigned(count + 1), ...bytes.subarray(reader.at, end), ...added]
    }
    if (id === SECTION.code) {
      if (!clock || turnsLeft === 0) throw new Error('The script engine is not compiled as expected')
      const functions = watchfulFunctions(reader, clock.index, turnsLeft)
      parts.push(Uint8Array.from([id, ...unsigned(functions.length)]), functions)
    } else if (changed) parts.push(Uint8Array.from([id, ...unsigned(changed.length), ...changed]))
    else parts.push(bytes.subarray(start, end))
    reader.at = end
  }
  if (!clock) throw new Error('The script engine reads no clock')
  return { code: Buffer.concat(parts), clock }
}

/** The number of the type "takes nothing, gives a floating-point number". */
function clockTypeOf(reader: CodeReader): number {
  const count = reader.number()
  for (let index = 0; index < count; index += 1) {
    reader.byte()
    const taken = reader.number()
    reader.at += taken
    const given = reader.number()
    if (taken === 0 && given === 1 && reader.bytes[reader.at] === F64) return index
    reader.at += given
  }
  return -1
}

function clockImport(reader: CodeReader, clockType: number) {
  const count = reader.number()
  let index = 0
  for (let left = count; left > 0; left -= 1) {
    const module = reader.text()
    const name = reader.text()
    const kind = reader.byte()
    // Only functions come before the memory, which is the last import.
    if (kind !== 0) return undefined
    if (reader.number() === clockType) return { module, name, index }
    index += 1
  }
  return undefined
}

function watchfulFunctions(reader: CodeReader, clock: number, turnsLeft: number): Uint8Array {
  const { bytes } = reader
  const atEachTurn = Uint8Array.from([
    ...[0x23, ...unsigned(turnsLeft), 0x41, 1, 0x6b, 0x24, ...unsigned(turnsLeft)],
    ...[0x23, ...unsigned(turnsLeft), 0x45, 0x04, 0x40],
    ...[0x41, ...signed(TURNS_PER_LOOK), 0x24, ...unsigned(turnsLeft), 0x10, ...unsigned(clock), 0x1a, 0x0b],
  ])
  const lookEvery = Uint8Array.from([0x23, ...unsigned(turnsLeft + 1)])
  const count = reader.number()
  // The largest function runs the scripts, and looks at the clock already.
  const largest = largestFunction(reader, count)
  let looksChanged = false
  const functions: Uint8Array[] = [Uint8Array.from(unsigned(count))]
  for (let left = count; left > 0; left -= 1) {
    const size = reader.number()
    const end = size + reader.at
    const pieces: Uint8Array[] = []
    let copied = reader.at
    const replace = (from: number, by: Uint8Array) => {
      pieces.push(bytes.subarray(copied, from), by)
      copied = reader.at
    }
    for (let locals = reader.number(); locals > 0; locals -= 1) {
      reader.number()
      reader.byte()
    }
    while (reader.at < end) {
      const from = reader.at
      const operation = reader.byte()
      if (operation === 0x41) {
        // This stores how many turns and calls lie before the next look.
        if (reader.number() === COMPILED_LOOK_EVERY && bytes[reader.at] === 0x36) {
          replace(from, lookEvery)
          looksChanged = true
        }
        continue
      }
      reader.skipOperands(operation)
      if (operation === 0x03 && size < largest) replace(reader.at, atEachTurn)
    }
    pieces.push(bytes.subarray(copied, end))
    const body = Buffer.concat(pieces)
    functions.push(Uint8Array.from(unsigned(body.length)), body)
  }
  if (!looksChanged) throw new Error('The script engine does not look at the clock as expected')
  return Buffer.concat(functions)
}

function largestFunction(reader: CodeReader, count: number): number {
  const start = reader.at
  let largest = 0
  for (let left = count; left > 0; left -= 1) {
    const size = reader.number()
    largest = Math.max(largest, size)
    reader.at += size
  }
  reader.at = start
  return largest
}

/** Reads compiled code operation by operation. */
class CodeReader {
  readonly bytes: Uint8Array
  at = 0

  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }

  byte(): number {
    return this.bytes[this.at++]!
  }

  /** Reads a number of up to 32 bits. A longer one is only passed over. */
  number(): number {
    let value = 0
    for (let shift = 0; ; shift += 7) {
      const byte = this.byte()
      if (shift < 32) value |= (byte & 0x7f) << shift
      if (byte < 0x80) return value >>> 0
    }
  }

  text(): string {
    const length = this.number()
    this.at += length
    return Buffer.from(this.bytes.subarray(this.at - length, this.at)).toString()
  }

  skipOperands(operation: number): void {
    const numbers = operandCount(operation)
    if (numbers !== undefined) {
      for (let left = numbers; left > 0; left -= 1) this.number()
    } else if (operation === 0x0e) {
      for (let left = this.number(); left >= 0; left -= 1) this.number()
    } else if (operation === 0x43) this.at += 4
    else if (operation === 0x44) this.at += 8
    else if (operation === 0xfc) {
      const further = this.number()
      // Conversions, then copying and filling memory.
      if (further > 11) throw new Error(`Unknown operation 0xfc ${further}`)
      this.at += [0, 0, 0, 0, 0, 0, 0, 0, 2, 1, 2, 1][further]!
    } else throw new Error(`Unknown operation 0x${operation.toString(16)}`)
  }
}

/** How many numbers follow an operation; `undefined` where something else follows. */
function operandCount(operation: number): number | undefined {
  if (operation >= 0x45 && operation <= 0xc4) return 0
  // Memory access: alignment and offset.
  if (operation >= 0x28 && operation <= 0x3e) return 2
  if (operation >= 0x20 && operation <= 0x24) return 1
  switch (operation) {
    case 0x00:
    case 0x01:
    case 0x05:
    case 0x0b:
    case 0x0f:
    case 0x1a:
    case 0x1b:
      return 0
    case 0x02:
    case 0x03:
    case 0x04:
    case 0x0c:
    case 0x0d:
    case 0x10:
    case 0x3f:
    case 0x40:
    case 0x42:
      return 1
    case 0x11:
      return 2
    default:
      return undefined
  }
}

function unsigned(value: number): number[] {
  const bytes: number[] = []
  for (let rest = value; ; rest >>>= 7) {
    if (rest < 0x80) return [...bytes, rest]
    bytes.push((rest & 0x7f) | 0x80)
  }
}

/** Encodes a number that is not negative as a signed one. */
function signed(value: number): number[] {
  const bytes: number[] = []
  for (let rest = value; ; rest >>= 7) {
    if (rest < 0x40) return [...bytes, rest]
    bytes.push((rest & 0x7f) | 0x80)
  }
}
