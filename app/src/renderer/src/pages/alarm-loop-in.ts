import type { TagValue } from '@zelmora/plugin-api'
import { type Action, decimalsOf, type TagMeaning, tagMeaning } from '@zelmora/project-schema'
import { confirmDialog, toast } from '@zelmora/ui'
import {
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

/** Fails with the engine's reason where that refuses the action. */
export async function runLoopInAction(action: Action, { sys, client }: LoopInContext): Promise<void> {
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
      return loopInWrite(client, action.tag, action.value, sys)
    case 'toggle': {
      const current = await readCurrent(client.call, [action.tag])
      const value = toggledValue(current.get(action.tag))
      if (value !== undefined) return loopInWrite(client, action.tag, value, sys)
      toast('err', `Toggle of ${action.tag} refused`, UNKNOWN_TOGGLE)
      return
    }
    case 'pulse':
      return loopInPulse(client, action.tag, action.ms, sys)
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
  client: EngineClient,
  name: string,
  value: TagValue,
  sys: SystemApi | null,
): Promise<Grant | undefined> {
  const meaning = sys ? tagMeaning(sys.project, name, sys.locale) : undefined
  const asked = await client.call('confirm.request', { name, value, meaning }).catch((failure: unknown) => {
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
  return { meaning, confirm: { token: asked.token, expectedOld: asked.expectedOld } }
}

async function loopInWrite(
  client: EngineClient,
  name: string,
  value: TagValue,
  sys: SystemApi | null,
): Promise<void> {
  const grant = await loopInConfirm(client, name, value, sys)
  if (grant) await client.call('tags.write', { name, value, source: 'alarm', ...grant })
}

/** The engine ends the pulse after `ms`, and a long one earlier where the window does not show that it is alive. */
async function loopInPulse(
  client: EngineClient,
  name: string,
  ms: number,
  sys: SystemApi | null,
): Promise<void> {
  const grant = await loopInConfirm(client, name, true, sys)
  if (!grant) return
  const { meaning, confirm } = grant
  const options = { source: 'alarm', confirm } as const
  const outcome = await heldRegistry(client).pulse('alarms-page', name, ms, { meaning }, options)
  if (!outcome.ok) throw new Error(outcome.error)
}
