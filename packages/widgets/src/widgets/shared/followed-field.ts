import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'

/**
 * For the `ref` of a field that shows a tag until somebody types. A new value in a field that has the focus would leave
 * the cursor behind it, and "80" typed into 50.2 would write 50.28. So the new text is selected: what is typed takes its
 * place. With `isEntered`, as numbers want it, the same goes for the text that stands there when the focus comes, and
 * after each press into it.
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
    // In a selected text the browser places the cursor only after the click.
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
