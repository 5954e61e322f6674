/*
 * Compares three ways to evaluate the same expression: in the engine's sandbox, through expression
 * tags that react to a changed tag, and in the bare QuickJS library. The sandbox and the bare
 * function read fixed numbers from one map, while the stations built for the tags use just its
 * names. A last comparison sets a station whose tags stand still against evaluating all its
 * expressions once. Everything runs in order at module level, and a failed compilation or a wrong
 * final value stops the script.
 */
import { createRequire } from 'node:module'
import variant from '@jitl/quickjs-ng-wasmfile-release-sync'
import { EXPR_CAPS, ExpressionTags, Sandbox, ScriptHost, systemClock, TagDB } from '@zelmora/engine'
import { Tag } from '@zelmora/project-schema'
import { newQuickJSWASMModuleFromVariant, newVariant } from 'quickjs-emscripten-core'
import { compareTimes } from './measure.ts'

/**
 * A two-tag expression, in a sandbox with its time limit and as a tag that follows its tags, against the same function
 * called in the bare library.
 */
const EVALUATIONS = 5000
const EXPRESSION = '(() => tag("Tank.Level") + tag("Tank.Inflow") * 2)'
const values = new Map([
  ['Tank.Level', 4.5],
  ['Tank.Inflow', 0.25],
])

const box = await Sandbox.create({
  id: 'benchmark',
  host: { read: (name) => ({ v: values.get(name) ?? null, q: 'good', ts: 0 }) },
  caps: EXPR_CAPS,
  memoryLimitMb: 32,
})
box.harden()
const result = box.compile(EXPRESSION, 200)
// Besides stopping on a bad expression, this narrows the type, so that result.compiled can be used
// below.
if ('error' in result) throw new Error(result.error)

const wasmLocation = createRequire(import.meta.url).resolve('@jitl/quickjs-ng-wasmfile-release-sync/wasm')
const library = await newQuickJSWASMModuleFromVariant(newVariant(variant, { wasmLocation }))
const context = library.newContext()
// The library hands out handles that must be released by hand. consume disposes of the function's
// handle once the global object refers to it.
context
  .newFunction('tag', (name) => context.newNumber(values.get(context.getString(name)) ?? 0))
  .consume((tag) => context.setProp(context.global, 'tag', tag))
const bareFunction = context.unwrapResult(context.evalCode(EXPRESSION))

function evaluateBare(): void {
  for (let i = 0; i < EVALUATIONS; i++) {
    // unwrapResult throws if the call failed. Disposing of each result through consume keeps 5000
    // handles a run from piling up in the library's memory.
    context.unwrapResult(context.callFunction(bareFunction, context.undefined)).consume(context.getNumber)
  }
}

function compareEvaluations(name: string, evaluate: () => void): void {
  const { milliseconds } = compareTimes(`${EVALUATIONS} evaluations ${name}`, evaluate, evaluateBare)
  const value = Math.round((EVALUATIONS / milliseconds) * 1000)
  console.log(JSON.stringify({ name: `evaluations per second ${name}`, value }))
}

compareEvaluations('in a sandbox', () => {
  for (let i = 0; i < EVALUATIONS; i++) box.call(result.compiled, 50)
})

/** Tags with their values, and expression tags that are evaluated when those change. */
async function expressionStation(expressions: readonly string[]) {
  const log = { log: () => {} }
  const tags = new TagDB({ clock: systemClock, log })
  const host = new ScriptHost({ read: (name) => tags.get(name) })
  await host.load([], {})
  // Stands in for the alarm store: it runs the batched work directly and ignores values, so alarms
  // add no cost to the measurement.
  const stores = { alarms: { batch: (work: () => void) => work(), onValue() {} } }
  const expressionTags = new ExpressionTags({ clock: systemClock, log, tags, stores, scripts: host })
  const definitions = [
    ...Array.from(values.keys(), (name) => ({ name, source: { type: 'memory' } })),
    ...expressions.map((expr, index) => ({
      name: `Expression${index}`,
      source: { type: 'expression', expr },
    })),
  ].map((tag) => Tag.parse({ ...tag, dataType: 'float64' }))
  tags.configure(definitions)
  expressionTags.configure({ tags: definitions })
  tags.subscribe((name) => expressionTags.tagChanged(name), 'expressions')
  expressionTags.evalAll()
  return { expressionTags, tags, host }
}

const following = await expressionStation(['tag("Tank.Level") + tag("Tank.Inflow") * 2'])
let level = 0
compareEvaluations('through the tags', () => {
  for (let i = 0; i < EVALUATIONS; i++) {
    // The level rises with each set and is not reset between runs, so no set repeats the value
    // before it.
    level += 1
    following.tags.set('Tank.Level', { v: level, q: 'good', ts: 0 })
  }
})
// Tank.Inflow has no value set in this station, so its term has to add 0 for the result to equal
// the level itself.
if (following.tags.get('Expression0')?.v !== level) throw new Error('The expression tag did not follow')

const IDLE_EXPRESSIONS = 5000
/**
 * The index as factor makes each expression text different, so no two of them are the same source.
 */
const idle = await expressionStation(
  Array.from({ length: IDLE_EXPRESSIONS }, (_, index) => `tag("Tank.Level") + tag("Tank.Inflow") * ${index}`),
)
compareTimes(
  `a second of ${IDLE_EXPRESSIONS} expression tags while nothing changes, against evaluating them once`,
  () => {
    idle.expressionTags.evalChanging()
    idle.expressionTags.evalChanging()
  },
  () => idle.expressionTags.evalAll(),
)
following.host.dispose()
idle.host.dispose()
