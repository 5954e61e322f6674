import { type Binding, fillExpr, type ResolvedElement, type VarValues } from '@zelmora/project-schema'
import { type ExpressionValue, evalExpr, exprTags } from '../values/expression.ts'

/** What the canvas of the project editor shows in place of live values. */

/** The element whose animations are tried out, and the value that all their inputs read. */
interface MotionPreview {
  id: string
  value: ExpressionValue
}

let preview: MotionPreview | undefined
const subscribers = new Set<() => void>()

export function getMotionPreview(): MotionPreview | undefined {
  return preview
}

export function setMotionPreview(next: MotionPreview | undefined): void {
  preview = next
  for (const changed of subscribers) changed()
}

export function subscribeMotionPreview(changed: () => void): () => void {
  subscribers.add(changed)
  return () => {
    subscribers.delete(changed)
  }
}

/** Whether the element is always hidden, whatever the tags say: its condition reads no tag and is false. */
export function isDesignHidden({ bindings, when = [] }: ResolvedElement, vars: VarValues): boolean {
  const { visible } = bindings
  return [...when, ...(visible ? [visible] : [])].some((condition) => isNever(condition, vars))
}

function isNever(condition: Binding, vars: VarValues): boolean {
  if ('tag' in condition) return false
  const text = fillExpr(condition.expr, { vars, params: vars })
  if (text.includes('${') || exprTags(text).length > 0) return false
  const result = evalExpr(text, () => undefined)
  return result.ok && !result.value
}
