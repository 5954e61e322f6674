/** So many characters do journals and lists keep of a text from outside. Longer ones would make them unreadable. */
export const LONGEST_TEXT = 10_000
/** The same limit for names and for texts that are read as one line. */
export const LONGEST_LINE = 1000

/** The first `max` characters followed by "…", or the text itself when it is no longer than that. */
export function clip(text: string, max = 200): string {
  // The last call makes a new text. A mere part would keep the whole long text in memory.
  return text.length > max ? `${text.slice(0, max)}…`.toWellFormed() : text
}
