import type { JsonRecord } from '../src/migrations/untyped-document.ts'

type Step = (project: JsonRecord) => JsonRecord

/** Freezes a document, so that any later write to it throws. */
export function deepFreeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) {
    for (const inner of Object.values(value)) deepFreeze(inner)
    Object.freeze(value)
  }
  return value
}

/** The result of a step for elements on a screen. */
export function convert(step: Step, ...elements: JsonRecord[]): unknown[] {
  const project = step(deepFreeze({ screens: [{ id: 'main', elements }] }))
  return (project.screens as { elements: unknown[] }[])[0]!.elements
}

/** The result of a step for the changes that an instance makes to the only child of a component master. */
export function convertOverride(step: Step, child: JsonRecord, override: JsonRecord): JsonRecord {
  const instance = { type: 'core.component', component: 'master', overrides: { child: override } }
  const project = step(
    deepFreeze({
      screens: [{ elements: [instance] }],
      components: [{ id: 'master', elements: [{ id: 'child', ...child }] }],
    }),
  )
  return (project.screens as { elements: [{ overrides: JsonRecord }] }[])[0]!.elements[0].overrides
}
