/*
 * Tests the ZIP reader with two kinds of archive: real ones from fflate, and ones that madeZip
 * writes byte by byte so that the directory can declare sizes that are not true. The error text
 * tells how far the reader got: "too large" comes from the limits, which are checked on the
 * directory first, and "damaged" from the entries themselves. The inflating tests run with the
 * reader's own inflater and with the platform's, as both must refuse the same data.
 */
import { randomBytes } from 'node:crypto'
import { deflateRawSync } from 'node:zlib'
import { zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { inflateNatively } from './native-inflate.ts'
import { listZip, unpackZip } from './zip-reader.ts'

/**
 * One entry may reach 1,000,000 bytes and all together 1,500,000, so two entries can break the
 * total while each is allowed. The text becomes the error message.
 */
const limits = { entryBytes: 1_000_000, totalBytes: 1_500_000, tooLarge: 'too large' }
const bytesOf = (text: string) => new TextEncoder().encode(text)

interface MadeEntry {
  name: string
  data: Uint8Array
  method?: number
  /** The unpacked size that the directory declares. */
  size: number
}

/** An archive with these declarations, true or not. With `shared`, all entries point to the data of the first. */
function madeZip(entries: MadeEntry[], shared = false): Uint8Array {
  const body: Buffer[] = []
  const directory: Buffer[] = []
  let offset = 0
  for (const [index, { name, data, method = 8, size }] of entries.entries()) {
    const local = Buffer.alloc(30 + name.length)
    // Sizes and checksum in the local header stay zero; the sizes stand only in the directory
    // record below.
    local.writeUInt32LE(0x04034b50, 0)
    local.writeUInt16LE(name.length, 26)
    local.write(name, 30)
    const entry = Buffer.alloc(46 + name.length)
    entry.writeUInt32LE(0x02014b50, 0)
    entry.writeUInt16LE(method, 10)
    entry.writeUInt32LE(data.length, 20)
    entry.writeUInt32LE(size, 24)
    entry.writeUInt16LE(name.length, 28)
    // With shared data each record points to offset 0, where the first entry lies.
    entry.writeUInt32LE(shared ? 0 : offset, 42)
    entry.write(name, 46)
    directory.push(entry)
    // Later entries then add a directory record but no data, so the archive stays small.
    if (shared && index > 0) continue
    body.push(local, Buffer.from(data))
    offset += local.length + data.length
  }
  const end = Buffer.alloc(22)
  end.writeUInt32LE(0x06054b50, 0)
  end.writeUInt16LE(entries.length, 10)
  // The directory starts right after the data, so the final offset is its position.
  end.writeUInt32LE(offset, 16)
  return Buffer.concat([...body, ...directory, end])
}

test('files come in archive order, folders left out', () => {
  // 500,000 bytes whose pattern shifts every 128 bytes, so a block that is lost or misplaced would
  // show. Both copies together stay within the total limit.
  const large = bytesOf('0123456789'.repeat(50_000)).map((byte, index) => byte ^ (index >> 7))
  const archive = zipSync({
    'b/': new Uint8Array(),
    'b/é.txt': bytesOf('é'),
    'a.bin': [large, { level: 0 }],
    'c.bin': large,
    empty: new Uint8Array(),
  })
  const files = unpackZip(archive, limits)
  expect([...files.keys()]).toEqual(['b/é.txt', 'a.bin', 'c.bin', 'empty'])
  expect(files.get('b/é.txt')).toEqual(bytesOf('é'))
  expect(Buffer.compare(files.get('a.bin')!, large)).toBe(0)
  expect(Buffer.compare(files.get('c.bin')!, large)).toBe(0)
})

test('an archive beyond its limits is refused before anything is unpacked', () => {
  // These bytes are no deflate stream, so "too large" proves that the refusal came before any
  // inflating.
  const notDeflated = bytesOf('this would fail to unpack')
  const archive = (...sizes: number[]) =>
    madeZip(sizes.map((size, index) => ({ name: `${index}`, data: notDeflated, size })))
  for (const sizes of [[1_000_001], [900_000, 900_000]]) {
    expect(() => unpackZip(archive(...sizes), limits)).toThrow('too large')
  }
  // Exactly at both limits: 1,000,000 + 500,000 = 1,500,000 is allowed, and the failure comes only
  // from unpacking.
  expect(() => unpackZip(archive(1_000_000, 500_000), limits)).toThrow('damaged')
})

test('a stored entry counts as large as its data, whatever it declares', () => {
  const stored = { data: new Uint8Array(100_000), method: 0, size: 0 }
  const entries = Array.from({ length: 50 }, (_, index) => ({ name: `${index}`, ...stored }))
  // Fifty entries of 100,000 bytes count as 5,000,000, although the archive holds the data once
  // and declares sizes of 0.
  expect(() => unpackZip(madeZip(entries, true), limits)).toThrow('too large')
  // Five make 500,000 and pass the limits, but entries that share their data are refused all the
  // same.
  expect(() => unpackZip(madeZip(entries.slice(0, 5), true), limits)).toThrow('damaged')
  expect(unpackZip(madeZip(entries.slice(0, 1)), limits).get('0')).toHaveLength(100_000)
})

// Given undefined, unpackZip falls back to its own inflater.
test.each([
  ['reader', undefined],
  ['platform', inflateNatively],
])('an entry that unpacks to another size than it declares is damaged: inflated by the %s', (_, inflate) => {
  const small = deflateRawSync(Buffer.alloc(1000))
  const large = deflateRawSync(randomBytes(50_000))
  // Thirty million zeros shrink to a small stream. It declares 0 bytes and so passes the limits;
  // only the inflater can notice the excess.
  const bomb = deflateRawSync(Buffer.alloc(30_000_000))
  for (const [data, size] of [
    [small, 999],
    [small, 1001],
    [large, 49_999],
    [large, 50_001],
    [bomb, 0],
    [small.subarray(0, -3), 1000],
  ] as const) {
    expect(() => unpackZip(madeZip([{ name: 'a', data, size }]), limits, inflate)).toThrow('damaged')
  }
  // Zero bytes are fine when the stream really is empty, unlike the entry above that only claims
  // it.
  const empty = madeZip([{ name: 'a', data: deflateRawSync(''), size: 0 }])
  expect(unpackZip(empty, limits, inflate).get('a')).toHaveLength(0)
})

test('an archive with 64-bit sizes is read', () => {
  const plain = madeZip([{ name: 'a', data: bytesOf('hello'), method: 0, size: 5 }])
  // The directory follows 30 bytes of local header, 1 of name and 5 of data.
  const directoryAt = 36
  const end = plain.length - 22
  const entry = Buffer.from(plain.subarray(directoryAt, end))
  // All ones mean that the true value stands in the 64-bit extra field. Size and offset are marked
  // so, the packed size is not and therefore has no place in that field.
  entry.writeUInt32LE(0xffffffff, 24)
  entry.writeUInt32LE(0xffffffff, 42)
  // The extra field takes 20 bytes: a header of 4 and two numbers of 8.
  entry.writeUInt16LE(20, 30)
  const extra = Buffer.alloc(20)
  extra.writeUInt16LE(1, 0)
  extra.writeUInt16LE(16, 2)
  // The size comes first. The offset after it stays 0, which is where the entry begins.
  extra.writeBigUInt64LE(5n, 4)
  const record = Buffer.alloc(56)
  record.writeUInt32LE(0x06064b50, 0)
  record.writeBigUInt64LE(1n, 32)
  record.writeBigUInt64LE(BigInt(directoryAt), 48)
  const locator = Buffer.alloc(20)
  locator.writeUInt32LE(0x07064b50, 0)
  // Points to the 64-bit end record, at 36 + 47 + 20 = 103.
  locator.writeBigUInt64LE(BigInt(directoryAt + entry.length + extra.length), 8)
  // Fills the counts, the directory's size and its offset with ones, so the reader has to go to
  // the 64-bit record. The signature and the comment length are kept.
  const oldEnd = Buffer.from(plain.subarray(end)).fill(0xff, 8, 20)
  const archive = Buffer.concat([plain.subarray(0, directoryAt), entry, extra, record, locator, oldEnd])
  expect(unpackZip(archive, limits)).toEqual(new Map([['a', Buffer.from('hello')]]))
})

test('any cut or change of an archive is read or refused, never a fault of the reader', () => {
  const archive = zipSync({ 'a.txt': bytesOf('hello '.repeat(20)), 'b/c.txt': [bytesOf('x'), { level: 0 }] })
  const tryRead = (bytes: Uint8Array) => {
    try {
      unpackZip(bytes, limits)
    } catch (error) {
      // An error of the language, such as a RangeError from reading past the end, does not match
      // this and fails the test.
      expect((error as Error).message).toMatch(/ZIP archive|too large/)
    }
  }
  // Tries each shorter length, and three values in each position, so every header field is hit.
  for (let at = 0; at < archive.length; at += 1) {
    tryRead(archive.subarray(0, at))
    for (const value of [0, 0x7f, 0xff]) tryRead(archive.with(at, value))
  }
  expect(() => listZip(new Uint8Array(0))).toThrow('not a ZIP archive')
  // Cutting 30 bytes takes away the whole end record of 22. What is left gets advice to copy the
  // file again, while empty input is no archive at all.
  expect(() => listZip(archive.subarray(0, -30))).toThrow(
    'the ZIP archive is incomplete; copy the file again',
  )
})
