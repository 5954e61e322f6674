/**
 * 16 hexadecimal digits, the same for the same text on every run and every station. Stored ids are made of it:
 * changing it would give the items of a saved project new identities.
 */
export function stableHash(text: string): string {
  let first = 2166136261
  let second = 16777619 ^ 1540483477
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index)
    first = Math.imul(first ^ unit, 16777619)
    second = Math.imul(second ^ unit, 1540483477)
    second ^= second >>> 15
  }
  return hexadecimal(first) + hexadecimal(second)
}

function hexadecimal(lane: number): string {
  return (lane >>> 0).toString(16).padStart(8, '0')
}
