/** As a search compares it: nobody minds capitals, and the keyboard on the screen lacks some letters with accents. */
export function searchable(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()
}
