import { type RefObject, useLayoutEffect, useRef } from 'react'

/**
 * For the `ref` of a field that shows a tag until somebody types. A new value in a field that has the focus would leave
 * the cursor behind it, and "80" typed into 50.2 would write 50.28. So the new text is selected: what is typed takes its
 * place. With `isEntered`, as numbers want it, the same goes for the text that stands there when the focus comes.
 */
export function useFollowedField(
  text: string,
  isTyped: boolean,
  isEntered = false,
): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text and the focus are what end the old selection
  useLayoutEffect(() => {
    if (!isTyped && field.current === document.activeElement) field.current?.select()
  }, [text, isTyped, isEntered])
  return field
}
