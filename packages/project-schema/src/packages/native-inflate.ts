import { inflateRawSync } from 'node:zlib'

/** Several times faster than what the archive reader brings along for the window. */
export function inflateNatively(packed: Uint8Array, size: number): Uint8Array {
  // One buffer for all of it, with room to notice data that goes on; Node takes no chunk below 64 bytes.
  return inflateRawSync(packed, { chunkSize: Math.max(size + 1, 64), maxOutputLength: Math.max(size, 1) })
}
