import { inflateRawSync } from 'node:zlib'

/**
 * Unpacks by Node's own function, several times faster than the one of the archive reader, which also runs in windows.
 */
export function inflateNatively(packed: Uint8Array, size: number): Uint8Array {
  // All data goes into one buffer, with room to notice data that goes on. Node takes no buffer below 64 bytes.
  return inflateRawSync(packed, { chunkSize: Math.max(size + 1, 64), maxOutputLength: Math.max(size, 1) })
}
