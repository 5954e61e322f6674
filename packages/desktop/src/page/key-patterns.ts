/** A key with its modifiers. Ctrl and Meta count alike as `mod`; a modifier left out may be up or down. */
export interface KeyPattern {
  key: string
  mod?: boolean
  shift?: boolean
  alt?: boolean
}

/** The members of a browser's key event that are looked at. */
export interface KeyPress {
  key: string
  ctrlKey: boolean
  metaKey: boolean
  shiftKey: boolean
  altKey: boolean
}

export function matchesKey(press: KeyPress, { key, mod, shift, alt }: KeyPattern): boolean {
  return (
    press.key.toLowerCase() === key.toLowerCase() &&
    (mod === undefined || mod === (press.ctrlKey || press.metaKey)) &&
    (shift === undefined || shift === press.shiftKey) &&
    (alt === undefined || alt === press.altKey)
  )
}
