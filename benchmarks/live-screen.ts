/*
 * Measures the work behind a live screen: planning it, updating the states of its elements when
 * tags change, and evaluating an expression. A map holds the tag values, which the live screen
 * reads through a callback. A round writes new values to the map, reports the tags to the live
 * screen and asks it for the changed elements. The baselines do comparable work with plain
 * JavaScript or JSON.
 */
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { evalExpr } from '@zelmora/widgets/expression'
import { LiveScreen } from '@zelmora/widgets/live-screen'
import { planScreen } from '@zelmora/widgets/screen-plan'
import { compareTimes } from './measure.ts'

/**
 * What the window computes for a screen of 2,000 elements, without drawing it: each element shows one tag, and its fill
 * follows another by an expression.
 */
const ELEMENTS = 2000

/**
 * Element 1999 lies at x 1862 and y 1053, so 40 rows of 50 take up 1898 by 1078. Binding and
 * animation of an element read the same tag, so one changed tag concerns exactly one element.
 */
const project = Project.parse({
  schemaVersion: SCHEMA_VERSION,
  id: 'benchmark',
  name: 'Water works',
  screens: [
    {
      id: 'main',
      name: 'Main',
      elements: Array.from({ length: ELEMENTS }, (_, index) => ({
        id: `value${index}`,
        type: 'core.value',
        x: (index % 50) * 38,
        y: Math.floor(index / 50) * 27,
        w: 36,
        h: 25,
        style: {
          fills: [{ type: 'solid', color: 'token:face' }],
          strokes: [{ type: 'solid', color: '#888' }],
          radius: 4,
        },
        bindings: { value: { tag: `Tag${index}` } },
        animations: [
          {
            id: 'fill',
            kind: 'fill',
            input: { expr: `tag('Tag${index}') > 50` },
            states: [{ match: true, value: 'orange' }],
          },
        ],
      })),
    },
  ],
  styles: { colors: [{ name: 'face', value: '#eee' }] },
})
const screen = project.screens[0]!
const plan = () => planScreen({ project, screen, mode: 'live', definitionOf: () => undefined })

const values = new Map<string, number>()
const live = new LiveScreen(plan(), {
  value: (tag) => ({ v: values.get(tag) ?? 0, q: 'good', ts: 0 }),
  answered: () => true,
  overrides: new Map(),
  alarms: new Map(),
  permissions: new Set(),
  isRefused: () => false,
  now: () => 0,
})

let round = 0
/** Changes every n-th tag, and updates the screen once. */
function change(every: number): void {
  round += 1
  for (let index = 0; index < ELEMENTS; index += every) {
    const tag = `Tag${index}`
    // Values run from 1 to 100 and move by 7 each round: Tag0 gets 8 in round 1 and 15 in round 2.
    // They repeat after 100 rounds.
    values.set(tag, 1 + ((index + round * 7) % 100))
    live.tagChanged(tag)
  }
  const changed = live.update().length
  // The exact count, 100 elements for every = 20, also requires that every divides ELEMENTS.
  if (changed !== ELEMENTS / every) throw new Error(`${changed} elements have changed`)
}

/** The least that any update has to do: to read the value, decide on the colour and write the text. */
function bareChange(): void {
  round += 1
  for (let index = 0; index < ELEMENTS; index += 1) {
    const value = 1 + ((index + round * 7) % 100)
    values.set(`Tag${index}`, value)
    // The limit matches the animation's: 64 gives "64.0 orange", while exactly 50 still gives
    // "50.0 #eee".
    texts[index] = `${value.toFixed(1)} ${value > 50 ? 'orange' : '#eee'}`
  }
}
/**
 * The function above may use this list because its first call comes later, in a comparison below.
 */
const texts: string[] = []

compareTimes(
  'planning a screen of 2,000 elements against writing it as JSON',
  plan,
  () => JSON.stringify(screen),
  30,
)
compareTimes(
  'states of 2,000 elements, 5 % changed, against all changed',
  () => change(20),
  () => change(1),
  50,
)
compareTimes('states of 2,000 elements, all changed, against the bare texts', () => change(1), bareChange, 50)

const read = (tag: string) => values.get(tag)
const EXPRESSION = "tag('Tag1') * 2 + tag('Tag2') > 50 ? 1 : 0"
const bareExpression = () => (values.get('Tag1')! * 2 + values.get('Tag2')! > 50 ? 1 : 0)
/**
 * Collects the results of both sides, so that the engine cannot drop the loops as unused work. A
 * NaN once added stays, so one check at the end is enough.
 */
let sum = 0
compareTimes(
  '100,000 evaluations of an expression against the same function',
  () => {
    for (let index = 0; index < 100_000; index += 1) {
      const result = evalExpr(EXPRESSION, read)
      if (result.ok) sum += result.value as number
    }
  },
  () => {
    for (let index = 0; index < 100_000; index += 1) sum += bareExpression()
  },
)
if (Number.isNaN(sum)) throw new Error('An expression has no value')
