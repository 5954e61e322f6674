/**
 * As a search compares it: nobody minds capitals, and the keyboard on the screen lacks some letters with accents. It ends
 * in capitals, which several small letters share: "i" and "ı", "ß" and "ss", "σ" and "ς".
 */
export function searchable(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase().toUpperCase()
}
