import type { TagValue } from '@zelmora/plugin-api'
import { type Action, decimalsOf, type TagMeaning, tagMeaning } from '@zelmora/project-schema'
import { confirmDialog, toast } from '@zelmora/ui'
import {
  BegunWork,
  type EngineClient,
  failureOf,
  fmtValue,
  heldRegistry,
  readCurrent,
  type SystemApi,
  stateName,
  toggledValue,
  UNKNOWN_TOGGLE,
} from '@zelmora/widgets'

/**
 * From an alarm to the point of the process behind it. The page is no screen, so actions that need a screen are only
 * explained.
 */

interface LoopInContext {
  sys: SystemApi | null
  client: EngineClient
}

interface BegunLoopIn extends LoopInContext {
  begun: BegunWork
}

/** Fails with the engine's reason where that refuses the action. */
export async function runLoopInAction(action: Action, context: LoopInContext): Promise<void> {
  const { sys, client } = context
  const loopIn: BegunLoopIn = { ...context, begun: new BegunWork(client) }
  switch (action.type) {
    case 'navigate':
    case 'home':
    case 'back':
    case 'forward':
    case 'login':
    case 'logout':
    case 'changePassword':
    case 'switchUser':
    case 'openStationConsole':
    case 'setTheme':
    case 'setLocale':
      sys?.run(action)
      return
    case 'write':
      return loopInWrite(loopIn, action.tag, action.value)
    case 'toggle': {
      const current = await readCurrent(client.call, [action.tag], loopIn.begun.options)
      const value = toggledValue(current.get(action.tag))
      if (value !== undefined) return loopInWrite(loopIn, action.tag, value)
      toast('err', `Toggle of ${action.tag} refused`, UNKNOWN_TOGGLE)
      return
    }
    case 'pulse':
      return loopInPulse(loopIn, action.tag, action.ms)
    case 'script': {
      const { ok, error } = await client.call('scripts.run', { scriptId: action.scriptId })
      if (!ok) toast('err', 'Script failed', error)
      return
    }
    case 'openPopup':
      toast(
        'info',
        'Loop-In openPopup',
        'Open this alarm from an HMI alarm list on a graphic for popup Loop-In.',
      )
      return
    case 'setpoint':
      toast('info', 'Loop-In setpoint', 'Use the HMI alarm list on a graphic for keypad Loop-In.')
      return
    default:
      toast('warn', 'Loop-In not supported here', action.type)
  }
}

/** What goes with a write: the operator's confirmation, where the engine wants one. */
interface Grant {
  meaning: TagMeaning | undefined
  confirm?: { token: string; expectedOld: TagValue }
}

/** Asks the operator where the engine wants a confirmation. Answers nothing when he declines. */
async function loopInConfirm(
  { client, sys, begun }: BegunLoopIn,
  name: string,
  value: TagValue,
): Promise<Grant | undefined> {
  const meaning = sys ? tagMeaning(sys.project, name, sys.locale) : undefined
  const request = client.call('confirm.request', { name, value, meaning }, begun.options)
  const asked = await request.catch((failure: unknown) => {
    // An older engine, which takes writes as they come.
    if (failureOf(failure).code === 'unknown_method') return undefined
    throw failure
  })
  if (!asked || asked.mode === 'none') return { meaning }
  const tag = sys?.project.tags.find((tag) => tag.name === name)
  const text = (shown: TagValue) =>
    stateName(shown, tag) ??
    fmtValue(
      { v: shown },
      { units: asked.units, decimals: typeof shown === 'number' ? decimalsOf(shown, 0) : 0 },
      undefined,
      undefined,
      sys?.locale,
    )
  const choice = await confirmDialog({
    title: `Change ${asked.description || name}?`,
    message: `${text(asked.old)} → ${text(asked.value)}`,
  })
  if (choice !== 'confirm') return undefined
  begun.confirmed()
  return { meaning, confirm: { token: asked.token, expectedOld: asked.expectedOld } }
}

async function loopInWrite(loopIn: BegunLoopIn, name: string, value: TagValue): Promise<void> {
  const { client, begun } = loopIn
  const grant = await loopInConfirm(loopIn, name, value)
  if (grant) await client.call('tags.write', { name, value, source: 'alarm', ...grant }, begun.options)
}

/** The engine ends the pulse after `ms`, and a long one earlier where the window does not show that it is alive. */
async function loopInPulse(loopIn: BegunLoopIn, name: string, ms: number): Promise<void> {
  const { client, begun } = loopIn
  const grant = await loopInConfirm(loopIn, name, true)
  if (!grant) return
  const { meaning, confirm } = grant
  const options = { source: 'alarm', confirm, request: begun.options } as const
  const outcome = await heldRegistry(client).pulse('alarms-page', name, ms, { meaning }, options)
  if (!outcome.ok) throw new Error(outcome.error)
}
