import { createRequire } from 'node:module'
import variant from '@jitl/quickjs-ng-wasmfile-release-sync'
import { EXPR_CAPS, Sandbox } from '@zelmora/engine'
import { newQuickJSWASMModuleFromVariant, newVariant } from 'quickjs-emscripten-core'
import { compareTimes } from './measure.ts'

/** A two-tag expression in a sandbox, with its time limit, against the same function called in the bare library. */
const EVALUATIONS = 20_000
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
if ('error' in result) throw new Error(result.error)

const wasmLocation = createRequire(import.meta.url).resolve('@jitl/quickjs-ng-wasmfile-release-sync/wasm')
const library = await newQuickJSWASMModuleFromVariant(newVariant(variant, { wasmLocation }))
const context = library.newContext()
context
  .newFunction('tag', (name) => context.newNumber(values.get(context.getString(name)) ?? 0))
  .consume((tag) => context.setProp(context.global, 'tag', tag))
const bareFunction = context.unwrapResult(context.evalCode(EXPRESSION))

const { milliseconds } = compareTimes(
  `${EVALUATIONS} evaluations in a sandbox`,
  () => {
    for (let i = 0; i < EVALUATIONS; i++) box.call(result.compiled, 50)
  },
  () => {
    for (let i = 0; i < EVALUATIONS; i++) {
      context.unwrapResult(context.callFunction(bareFunction, context.undefined)).consume(context.getNumber)
    }
  },
)
console.log(
  JSON.stringify({
    name: 'sandbox evaluations per second',
    value: Math.round((EVALUATIONS / milliseconds) * 1000),
  }),
)
