/**
 * A text in the form in which searches compare it. Capitals and accents do not count, since the on-screen keyboard
 * lacks some letters with accents. The result is in capitals, since several small letters share one: "i" and "ı", "ß"
 * and "ss", "σ" and "ς".
 */
export function searchable(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().toUpperCase()
}
