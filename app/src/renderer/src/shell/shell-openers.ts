import { messageOf } from '@zelmora/basics'
import { CONSOLE_DEFAULTS, resolveConsole } from '@zelmora/project-schema'
import { cornerTapDetector, hotkeyMatches, parseHotkey } from '@zelmora/widgets'
import { useEffect } from 'react'
import type { AppliedPolicy } from '../../../shared/host-api.ts'
import { readDropped } from '../deploy/deploy-files.ts'
import { notify } from '../notices.ts'
import { consoleOpen, type ShellEvent, type ShellState } from './shell-state.ts'

type StepShell = (event: ShellEvent) => void

export interface ConsoleOpeners {
  hotkey: string
  gesture: boolean
}

/** What opens the station console: by the station's policy, and until that is known by the project. */
export function openersInForce(policy: AppliedPolicy | null, project: ShellState['project']): ConsoleOpeners {
  const openers = policy?.effective.openers
  if (openers) return { hotkey: openers.hotkey ?? '', gesture: openers.gesture }
  return project ? resolveConsole(project) : CONSOLE_DEFAULTS
}

/** Opens the console by key or by taps. Both are seen before any other handler, wherever in the window they land. */
export function useConsoleOpeners({ hotkey, gesture }: ConsoleOpeners, state: ShellState, step: StepShell) {
  const { session, project } = state
  const isOpen = consoleOpen(state)
  // biome-ignore lint/correctness/useExhaustiveDependencies: taps for one user do not count for the next
  useEffect(() => {
    const toggle = () => step({ type: 'toggleConsole' })
    const end = new AbortController()
    const options = { capture: true, signal: end.signal }
    const wanted = parseHotkey(hotkey)
    const onKeyDown = (event: KeyboardEvent) => {
      if (!hotkeyMatches(wanted, event)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      // A key that is held down repeats, which must not open and close the console in turn.
      if (!event.repeat) toggle()
    }
    addEventListener('keydown', onKeyDown, options)
    if (gesture) {
      const isComplete = cornerTapDetector()
      const onPointerDown = (event: PointerEvent) => {
        if (!isComplete(event.clientX, event.clientY, event.timeStamp)) return
        // The rest of the tap would take the focus from the sign-in that opens.
        event.preventDefault()
        toggle()
      }
      addEventListener('pointerdown', onPointerDown, options)
    }
    const unsubscribe = window.zm?.onOpenConsole(toggle)
    return () => {
      end.abort()
      unsubscribe?.()
    }
  }, [hotkey, gesture, step, session, project, isOpen])
}

/** Files dropped on the window, and those that the system hands over. */
export function useFileIntake(step: StepShell): void {
  useEffect(() => {
    const end = new AbortController()
    const options = { signal: end.signal }
    const onDragOver = (event: DragEvent) => {
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
    }
    const onDrop = (event: DragEvent) => {
      // Without this, the browser would open the file in place of the window's page.
      event.preventDefault()
      const files = [...(event.dataTransfer?.files ?? [])]
      if (files.length > 0) void takeDropped(files, step)
    }
    addEventListener('dragover', onDragOver, options)
    addEventListener('drop', onDrop, options)
    const unsubscribe = window.zm?.onIncoming(({ name }) => step({ type: 'file', name }))
    return () => {
      end.abort()
      unsubscribe?.()
    }
  }, [step])
}

async function takeDropped(files: File[], step: StepShell): Promise<void> {
  try {
    const file = await readDropped(files)
    step({ type: 'file', name: file.name, file })
  } catch (failure) {
    notify('err', 'Could not open the file', messageOf(failure))
  }
}
