/** In characters. Older documents had no limit, and one longer colour would keep the whole project from loading. */
const LONGEST_COLOR = 200

/** A single-colour paint as the `style` and `text` of an element hold it. */
export function solidPaint(color: string) {
  return { type: 'solid', color: color.slice(0, LONGEST_COLOR), opacity: 1, visible: true }
}

/** Whether a colour of an older document paints nothing. */
export function isNonePaint(color: unknown): boolean {
  return color === undefined || color === null || color === '' || color === 'transparent' || color === 'none'
}
