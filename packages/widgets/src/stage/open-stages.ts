import { isRecord } from '@zelmora/basics'
import type { ScriptUiActionEvent } from '@zelmora/plugin-api'
import type { ParamValues } from '@zelmora/project-schema'
import { answerNoPress, answerPress } from '@zelmora/ui'
import { type RefObject, useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import type { EngineClient } from '../engine/engine-client.ts'
import { useEngine } from '../engine/engine-hooks.ts'
import { someoneActs } from '../engine/someone-acts.ts'
import { MAIN_SLOT } from '../navigation/history.ts'
import { type NavigatedScreen, navigateBy } from '../screen/input/action-runner.ts'
import type { PopupStack } from './popup-stack.ts'

/**
 * The stages that the window shows beside and within each other. A script belongs to none of them: its navigation
 * happens in the main slot, wherever its button was pressed. Only a popup that it closes may stand anywhere.
 */

interface OpenStage {
  /** Absent for the stage that fills the window. */
  slot: string | undefined
  screen: NavigatedScreen
  popups: PopupStack
}

const stages = new Set<RefObject<OpenStage>>()

/** Lets scripts and other stages reach this one for as long as it is shown. */
export function useOpenStage(stage: OpenStage): void {
  const client = useEngine()
  const latest = useRef(stage)
  useLayoutEffect(() => {
    latest.current = stage
  })
  useLayoutEffect(() => {
    stages.add(latest)
    return () => {
      stages.delete(latest)
    }
  }, [])
  // The client hands each action to only one listener. Each action is complete before the next one, since a script may
  // ask for several.
  useLayoutEffect(
    () => client?.on('uiAction', (action) => flushSync(() => carryOut(action, client))),
    [client],
  )
}

const openStages = () => [...stages].map(({ current }) => current)

export function mainStage(): NavigatedScreen | undefined {
  const open = openStages()
  const main = open.find(({ slot }) => slot === MAIN_SLOT) ?? open.find(({ slot }) => slot === undefined)
  return main?.screen
}

function carryOut(action: ScriptUiActionEvent, client: EngineClient): void {
  if (client.isAskedFor(action.scriptId)) answerPress()
  else answerNoPress()
  if (action.type === 'closePopup') {
    const turnOf = ({ popups }: OpenStage) => popups.at(-1)?.turn ?? 0
    const [newest] = openStages().sort((a, b) => turnOf(b) - turnOf(a))
    newest?.screen.popups?.close()
    return
  }
  const main = mainStage()
  if (!main) return
  const asked =
    action.type === 'openPopup'
      ? { ...action, params: isRecord(action.params) ? (action.params as ParamValues) : {} }
      : action
  navigateBy(main, asked, { background: !someoneActs() })
}
