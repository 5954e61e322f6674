/** A single-colour paint as the `style` and `text` of an element hold it. */
export function solidPaint(color: string) {
  return { type: 'solid', color, opacity: 1, visible: true }
}

/** Whether a colour of an older document paints nothing. */
export function isNonePaint(color: unknown): boolean {
  return color === undefined || color === null || color === '' || color === 'transparent' || color === 'none'
}
