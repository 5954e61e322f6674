import type { JsonRecord } from '../src/migrations/untyped-document.ts'

type Step = (project: JsonRecord) => JsonRecord

/** Any write to the document throws from now on. */
export function deepFreeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null) {
    for (const inner of Object.values(value)) deepFreeze(inner)
    Object.freeze(value)
  }
  return value
}

/** What a step makes of elements that stand on a screen. */
export function convert(step: Step, ...elements: JsonRecord[]): unknown[] {
  const project = step(deepFreeze({ screens: [{ id: 'main', elements }] }))
  return (project.screens as { elements: unknown[] }[])[0]!.elements
}

/** What a step makes of the changes that an instance makes to the only child of a component master. */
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
