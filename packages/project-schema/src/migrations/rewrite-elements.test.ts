/*
 * Checks the shared walk over screens, masters, instances and variants with a small lamp step, and
 * then its running time with the real pipe and lamp steps. The lamp step marks overrides by the
 * type of the master's child, which shows whether a step sees that child as it was before the
 * conversion. Other tests check that unchanged parts keep their identity and that ids named like
 * built-in properties work.
 */
import { describe, expect, test } from 'vitest'
import { deepFreeze } from '../../test-support/migration-steps.ts'
import { migrate24to25 } from './lamps.ts'
import { migrate23to24 } from './pipes.ts'
import { type ElementStep, rewriteElements } from './rewrite-elements.ts'
import { withChanges } from './untyped-document.ts'

/** A step that turns lamps into lights, and marks the changes to children that were lamps. */
const lampsToLights: ElementStep = {
  element: (element) => (element.type === 'lamp' ? withChanges(element, { type: 'light' }) : element),
  override: (override, child) => (child.type === 'lamp' ? withChanges(override, { lit: true }) : override),
}

const master = {
  id: 'pump',
  elements: [{ id: 'box', type: 'core.group', children: [{ id: 'lamp', type: 'lamp' }] }],
}
/**
 * The overrides cover a child nested in a group, the group itself, and an id that the master does
 * not have.
 */
const instance = (component: string) => ({
  type: 'core.component',
  component,
  overrides: { lamp: { hidden: true }, box: { hidden: true }, gone: { hidden: true } },
})

test('overrides are converted by the type that the child of the master had', () => {
  // No master has the id `unknown`, so the overrides of the second instance must come back as they
  // were.
  const nested = { type: 'core.frame', children: [instance('pump'), instance('unknown')] }
  const variant = { values: {}, overrides: { lamp: {} } }
  const project = deepFreeze({
    screens: [{ elements: [nested] }],
    components: [{ ...master, variants: [variant, null] }],
  })
  const result = rewriteElements(project, lampsToLights)
  expect(result.screens).toEqual([
    {
      elements: [
        {
          type: 'core.frame',
          children: [
            {
              ...instance('pump'),
              overrides: { ...instance('pump').overrides, lamp: { hidden: true, lit: true } },
            },
            instance('unknown'),
          ],
        },
      ],
    },
  ])
  // The lamp is a light by now, yet the variant's override still gets `lit`, because it is matched
  // against the stored child. The null variant passes through.
  expect(result.components).toEqual([
    {
      id: 'pump',
      elements: [{ id: 'box', type: 'core.group', children: [{ id: 'lamp', type: 'light' }] }],
      variants: [{ values: {}, overrides: { lamp: { lit: true } } }, null],
    },
  ])
})

test('what did not change is shared with the input, up to the whole document', () => {
  const plain = { elements: [{ type: 'text' }, 'junk'], variants: 'junk' }
  const lit = { elements: [{ type: 'lamp' }] }
  const project = { screens: [plain, null, 7], components: { not: 'a list' } }
  // Strings, nulls and an object in place of a list must neither throw nor cause a copy.
  expect(rewriteElements(project, lampsToLights)).toBe(project)
  const changed = rewriteElements({ screens: [plain, lit] }, lampsToLights).screens as unknown[]
  // The second screen changes, but its neighbour stays the same object.
  expect(changed[0]).toBe(plain)
})

test('keys such as "__proto__" are ids like any other', () => {
  // `JSON.parse` makes `__proto__` an own key, whereas an object literal would set the prototype.
  const project = JSON.parse(`{
    "screens": [{ "elements": [{ "type": "core.component", "component": "constructor",
      "overrides": { "__proto__": { "hidden": true }, "toString": { "hidden": true } } }] }],
    "components": [{ "id": "constructor", "elements": [{ "id": "__proto__", "type": "lamp" }] }]
  }`)
  const result = rewriteElements(project, lampsToLights)
  const overrides = (result.screens as [{ elements: [{ overrides: object }] }])[0].elements[0].overrides
  // Plain assignment to `__proto__` while the overrides are rebuilt would replace the prototype
  // and lose the entry.
  expect(Object.getPrototypeOf(overrides)).toBe(Object.prototype)
  expect(JSON.stringify(overrides)).toBe(
    '{"__proto__":{"hidden":true,"lit":true},"toString":{"hidden":true}}',
  )
})

// Each takes minutes where the time grows with the product of two numbers of the file.
describe('a small project cannot keep the migration busy', () => {
  const many = 40_000
  const numbers = Array.from({ length: many }, (_, index) => index)

  test('with tees that share an id whose branches are taken', () => {
    const tees = numbers.map(() => ({ id: 't', type: 'core.pipeTee' }))
    // Indexes 0 and 1 both give `t-branch`, and the rest give `t-branch2` up to `t-branch39999`,
    // so the first free id is `t-branch40000`. Searching afresh for each tee would take about
    // 40,000 times 40,000 lookups.
    const taken = numbers.map((index) => ({ id: `t-branch${index < 2 ? '' : index}` }))
    const converted = migrate23to24({ screens: [{ elements: [...tees, ...taken] }] })
    expect(converted).toHaveProperty(`screens.0.elements.1.id`, `t-branch${many}`)
  })

  test.each([
    ['core.text', migrate24to25],
    ['core.digIO', migrate24to25],
    ['core.pipeTee', migrate23to24],
  ])('with variants that all change one %s of many properties', (type, step) => {
    const props = Object.fromEntries(numbers.map((index) => [`p${index}`, 0]))
    // All variants change the same child, so any work over its 40,000 properties must not be
    // repeated for each of them.
    const variants = numbers.map(() => ({
      overrides: { a: { props: { shape: 'square', orientation: 'up' } } },
    }))
    const project = { components: [{ elements: [{ id: 'a', type, props }], variants }] }
    // The last override only has to exist; what counts here is that the step finishes in time.
    expect(step(project)).toHaveProperty(`components.0.variants.${many - 1}.overrides.a`)
  })
})
