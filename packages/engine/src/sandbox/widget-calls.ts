import type { ScriptUiAnswer, ScriptUiRequest, ScriptUiValue } from './host-operations.ts'
import type { Sandbox } from './sandbox.ts'
import type { ScriptArguments, ValueBridge } from './value-bridge.ts'

const MAX_PAIRS = 64
const MAX_CALLS_PER_RUN = 500

/** Carries out one call of the "ui" object; what it throws reaches the script. */
export function widgetCall(box: Sandbox, bridge: ValueBridge, args: ScriptArguments): unknown {
  box.uiOps += 1
  if (box.uiOps > MAX_CALLS_PER_RUN) {
    throw new Error(`ui_limit: more than ${MAX_CALLS_PER_RUN} ui operations in one run`)
  }
  const request = uiRequest(bridge, args)
  if (!box.host.ui) throw new Error('ui: not available here')
  const live = box.caps.write === 'live'
  const answer = box.host.ui(request, box.id, live ? 'live' : 'dryrun')
  if (!live) logDryRun(box, request, answer)
  return request.op === 'get' ? (answer ?? null) : undefined
}

function uiRequest(bridge: ValueBridge, args: ScriptArguments): ScriptUiRequest {
  const [operation, scopeName, screen, element, payload] = args
  const op = bridge.textOf(operation)
  const scope = textIf(bridge, scopeName) === 'session' ? 'session' : 'global'
  if (op === 'resetAll') return { op, scope, screenId: textIf(bridge, screen) }
  const target = {
    scope,
    screenId: textIf(bridge, screen) ?? '',
    elementId: textIf(bridge, element) ?? '',
  } as const
  switch (op) {
    case 'element':
      return { op, ...target }
    case 'get':
    case 'reset':
      return { op, ...target, key: textIf(bridge, payload) }
    case 'text':
      return { op, ...target, value: scalar(bridge, payload) }
    case 'set':
    case 'style':
      return { op, ...target, values: pairs(bridge, payload) }
    default:
      throw new Error(`ui: unknown operation ${op}`)
  }
}

/** Reads a list of pairs. The prelude has made it, so its elements are plain and no script code runs here. */
function pairs(bridge: ValueBridge, list: ScriptArguments[0]): [string, ScriptUiValue][] {
  const { context } = bridge
  const count = (list && context.getLength(list)) ?? 0
  if (count > MAX_PAIRS) throw new Error(`ui_limit: at most ${MAX_PAIRS} keys in one set`)
  return Array.from({ length: count }, (_, index) =>
    context
      .getProp(list!, index)
      .consume((pair) => [
        context.getProp(pair, 0).consume((key) => bridge.textOf(key)),
        context.getProp(pair, 1).consume((value) => scalar(bridge, value)),
      ]),
  )
}

function scalar(bridge: ValueBridge, value: ScriptArguments[0]): ScriptUiValue {
  if (!value) return undefined
  const type = bridge.context.typeof(value)
  if (type === 'string' || type === 'number' || type === 'boolean' || type === 'undefined') {
    return bridge.toHost(value) as ScriptUiValue
  }
  return { __zmNotScalar: type }
}

function textIf(bridge: ValueBridge, value: ScriptArguments[0]): string | undefined {
  return value && bridge.context.typeof(value) === 'string' ? bridge.textOf(value) : undefined
}

function logDryRun(box: Sandbox, request: ScriptUiRequest, answer: ScriptUiAnswer): void {
  const api = request.scope === 'session' ? 'ui.session' : 'ui'
  const log = (call: string) => box.pushLog(`[dry-run] ${api}.${call} (not applied)`)
  if (request.op === 'resetAll') {
    log(request.screenId === undefined ? 'reset' : `reset ${request.screenId}`)
    return
  }
  const target = `${request.screenId}/${request.elementId}`
  if (request.op === 'reset')
    log(request.key === undefined ? `reset ${target}` : `reset ${target} ${request.key}`)
  if (answer === null || typeof answer !== 'object' || !('values' in answer)) return
  for (const [key, value] of answer.values) log(`set ${target} ${key} = ${JSON.stringify(value)}`)
}
