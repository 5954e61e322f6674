import { Inflate } from 'fflate'

/** One entry of a ZIP archive; nothing is unpacked before `read`. */
interface ZipEntry {
  /** A path with "/" between its segments; a folder's ends in "/". */
  name: string
  /** Bytes when unpacked. */
  size: number
  /** Bytes in the archive. */
  packedSize: number
  read: (inflate?: InflateData) => Uint8Array
}

/**
 * Unpacks deflated data. Data that does not give `size` bytes makes it throw, or return another length. It never
 * unpacks far beyond `size`.
 */
type InflateData = (packed: Uint8Array, size: number) => Uint8Array

interface ZipLimits {
  /** The largest entry, in bytes when unpacked. */
  entryBytes: number
  /** All entries together. */
  totalBytes: number
  /** The error when one of them is passed. */
  tooLarge: string
}

const END_RECORD = 0x06054b50
const END_RECORD_BYTES = 22
const LONGEST_COMMENT = 0xffff
const END_RECORD_64 = 0x06064b50
const END_LOCATOR_64 = 0x07064b50
const FILE_ENTRY = 0x04034b50
const DIRECTORY_ENTRY = 0x02014b50
/** A 32-bit size or offset that stands in the entry's ZIP64 field instead. */
const IN_ZIP64_FIELD = 0xffffffff

const STORED = 0
const DEFLATED = 8

/** Deflated data is unpacked in pieces of this many bytes, which give at most about a thousand times as much. */
const PIECE_BYTES = 16_384

/** The files of an archive by name, in its order. Nothing is unpacked when the entries pass the limits. */
export function unpackZip(
  bytes: Uint8Array,
  limits: ZipLimits,
  inflate?: InflateData,
): Map<string, Uint8Array> {
  const entries = listZip(bytes)
  let totalBytes = 0
  let packedBytes = 0
  for (const { size, packedSize } of entries) {
    totalBytes += size
    packedBytes += packedSize
    if (size > limits.entryBytes || totalBytes > limits.totalBytes) throw new Error(limits.tooLarge)
  }
  // Several entries could share the same data, and have it unpacked any number of times.
  if (packedBytes > bytes.length) throw damaged()
  const files = entries.filter((entry) => !entry.name.endsWith('/'))
  return new Map(files.map((entry) => [entry.name, entry.read(inflate)]))
}

/** Reads the directory at the end of an archive. Throws when there is none or it is damaged. */
export function listZip(bytes: Uint8Array): ZipEntry[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  try {
    return directoryEntries(bytes, view)
  } catch (cause) {
    if (cause instanceof RangeError) throw damaged(cause)
    throw cause
  }
}

function damaged(cause?: unknown): Error {
  return new Error('the ZIP archive is damaged', { cause })
}

function directoryEntries(bytes: Uint8Array, view: DataView): ZipEntry[] {
  const directory = findDirectory(view)
  const names = new TextDecoder()
  const entries: ZipEntry[] = []
  let at = directory.offset
  for (let index = 0; index < directory.count; index += 1) {
    if (view.getUint32(at, true) !== DIRECTORY_ENTRY) throw damaged()
    const method = view.getUint16(at + 10, true)
    const nameEnd = at + 46 + view.getUint16(at + 28, true)
    const extraEnd = nameEnd + view.getUint16(at + 30, true)
    const { packedBytes, declaredBytes, offset } = sizesAndOffset(view, at, nameEnd, extraEnd)
    entries.push({
      name: names.decode(bytes.subarray(at + 46, nameEnd)),
      // A stored entry is as large as its data, whatever size the archive declares.
      size: method === STORED ? Math.max(declaredBytes, packedBytes) : declaredBytes,
      packedSize: packedBytes,
      read: (inflate = inflateInPieces) =>
        unpack(packedData(bytes, view, offset, packedBytes), method, declaredBytes, inflate),
    })
    at = extraEnd + view.getUint16(at + 32, true)
  }
  return entries
}

function findDirectory(view: DataView): { count: number; offset: number } {
  const last = view.byteLength - END_RECORD_BYTES
  for (let at = last; at >= 0 && at >= last - LONGEST_COMMENT; at -= 1) {
    if (view.getUint32(at, true) !== END_RECORD) continue
    if (at >= 20 && view.getUint32(at - 20, true) === END_LOCATOR_64) {
      const record = uint64(view, at - 12)
      if (view.getUint32(record, true) !== END_RECORD_64) throw damaged()
      return { count: uint64(view, record + 32), offset: uint64(view, record + 48) }
    }
    return { count: view.getUint16(at + 10, true), offset: view.getUint32(at + 16, true) }
  }
  // The directory is the last that is copied.
  const isCutOff = view.byteLength >= 4 && view.getUint32(0, true) === FILE_ENTRY
  throw new Error(isCutOff ? 'the ZIP archive is incomplete; copy the file again' : 'not a ZIP archive')
}

function sizesAndOffset(view: DataView, at: number, extraStart: number, extraEnd: number) {
  const short = [24, 20, 42].map((field) => view.getUint32(at + field, true))
  let long = short.includes(IN_ZIP64_FIELD) ? zip64Field(view, extraStart, extraEnd) : 0
  // The ZIP64 field holds only the numbers that did not fit into 32 bits, in this order.
  const [declaredBytes, packedBytes, offset] = short.map((value) => {
    if (value !== IN_ZIP64_FIELD) return value
    long += 8
    return uint64(view, long - 8)
  })
  return { declaredBytes: declaredBytes!, packedBytes: packedBytes!, offset: offset! }
}

function zip64Field(view: DataView, extraStart: number, extraEnd: number): number {
  for (let at = extraStart; at + 4 <= extraEnd; at += 4 + view.getUint16(at + 2, true)) {
    if (view.getUint16(at, true) === 1) return at + 4
  }
  throw damaged()
}

function uint64(view: DataView, at: number): number {
  return Number(view.getBigUint64(at, true))
}

/**
 * The data of an entry. It follows the entry's own header, whose name and extra field may differ in length from those
 * in the directory.
 */
function packedData(bytes: Uint8Array, view: DataView, offset: number, length: number): Uint8Array {
  if (offset + 30 > bytes.length) throw damaged()
  const start = offset + 30 + view.getUint16(offset + 26, true) + view.getUint16(offset + 28, true)
  if (start + length > bytes.length) throw damaged()
  return bytes.subarray(start, start + length)
}

function unpack(packed: Uint8Array, method: number, size: number, inflate: InflateData): Uint8Array {
  if (method === STORED) return packed
  if (method !== DEFLATED) throw new Error(`the ZIP archive uses the unknown compression ${method}`)
  let unpacked: Uint8Array
  try {
    unpacked = inflate(packed, size)
  } catch (cause) {
    throw damaged(cause)
  }
  if (unpacked.length !== size) throw damaged()
  return unpacked
}

/**
 * Unpacks piece by piece, and stops at the first piece beyond the declared size: a small file could otherwise keep the
 * process busy for minutes.
 */
function inflateInPieces(packed: Uint8Array, size: number): Uint8Array {
  const unpacked = new Uint8Array(size)
  let length = 0
  const inflate = new Inflate((piece) => {
    // This throws when the piece does not fit.
    unpacked.set(piece, length)
    length += piece.length
  })
  for (let start = 0; start < packed.length; start += PIECE_BYTES) {
    const end = start + PIECE_BYTES
    inflate.push(packed.subarray(start, end), end >= packed.length)
  }
  return unpacked.subarray(0, length)
}
