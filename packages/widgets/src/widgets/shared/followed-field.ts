import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/**
 * For the `ref` of a field that shows a tag until somebody types. In a field with the focus, a new value would leave
 * the cursor at its end, and "80" typed into 50.2 would write 50.280. So a new text is selected, and typing replaces
 * it. With `isEntered`, which number fields set, the text is also selected when the field gets the focus, and after
 * each press into it.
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
  useEffect(() => {
    const box = field.current
    if (!box || !isEntered || isTyped) return
    // The browser places the cursor in a selected text only after the click.
    const deselect = () => box.setSelectionRange(0, 0)
    const select = () => box.selectionStart === box.selectionEnd && box.select()
    box.addEventListener('mousedown', deselect)
    box.addEventListener('click', select)
    return () => {
      box.removeEventListener('mousedown', deselect)
      box.removeEventListener('click', select)
    }
  }, [isTyped, isEntered])
  return field
}
