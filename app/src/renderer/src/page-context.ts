import type { EngineCall, SessionInfo, SiteInfo } from '@zelmora/plugin-api'
import type { Permission, Project } from '@zelmora/project-schema'
import { useEngine } from '@zelmora/widgets'
import { createContext, useCallback, useContext, useEffect, useRef, useState } from 'react'

export { fmtLocalDateTime as fmtDateTime } from '@zelmora/project-schema'

/** What the shell hands to all pages. */
export interface RtCtx {
  /** The project as it is shown, with the window's theme and language. */
  project: Project | null
  session: SessionInfo | null
  setSession(session: SessionInfo | null): void
  site: SiteInfo | null
  can(permission: Permission): boolean
}

export const Rt = createContext<RtCtx>({
  project: null,
  session: null,
  setSession: () => {},
  site: null,
  can: () => false,
})

export function useRt(): RtCtx {
  return useContext(Rt)
}

interface PollOptions<Answer> {
  /** Asks the engine. `last` is the previous answer of the same engine to the same question. */
  ask(call: EngineCall, last: Answer | undefined): Promise<Answer>
  /** Milliseconds; without it the question is asked once. */
  every?: number | undefined
  /** What the question depends on. When it changes, the new question is asked at once. */
  question?: string | undefined
  /** What else the answer depends on, such as the running project. When it changes, the same question is repeated. */
  follows?: unknown
  /** Asks nothing while the window is hidden. */
  onlyVisible?: boolean | undefined
}

interface Poll<Answer> {
  /** The latest answer. It stays after a failure, and until a new question is answered. */
  answer: Answer | undefined
  /** Asks again now, for what somebody has just changed. */
  refresh(): void
}

/**
 * Asks the engine again and again, but never while an answer is due: a slow question must not pile up in the engine's
 * queue. The answer to a question that has changed is dropped.
 *
 * Only the first time that a question is asked counts as somebody's activity: a page left open must not keep its user
 * signed in.
 *
 *   const { answer: users } = usePoll({ every: 5000, ask: (call) => call('users.list') })
 */
export function usePoll<Answer>(options: PollOptions<Answer>): Poll<Answer> {
  const { every, question, follows, onlyVisible } = options
  const client = useEngine()
  const [answer, setAnswer] = useState<Answer>()
  const { current: latest } = useRef({ ask: options.ask, refresh: () => {} })
  useEffect(() => {
    latest.ask = options.ask
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: another question is asked at once
  useEffect(() => {
    if (!client) return
    let background = false
    const call = ((method, params) => client.call(method, params as never, { background })) as EngineCall
    const asking = startAsking<Answer>((last) => {
      const answer = latest.ask(call, last)
      background = true
      return answer
    }, setAnswer)
    latest.refresh = asking.refresh
    const tick = () => {
      if (!onlyVisible || !document.hidden) asking.tick()
    }
    tick()
    const timer = every === undefined ? undefined : setInterval(tick, every)
    return () => {
      clearInterval(timer)
      asking.end()
    }
  }, [client, latest, every, question, onlyVisible])

  const followed = useRef(follows)
  useEffect(() => {
    if (followed.current === follows) return
    followed.current = follows
    latest.refresh()
  }, [latest, follows])

  return { answer, refresh: useCallback(() => latest.refresh(), [latest]) }
}

/** Asks again and again, but only one question at a time. */
export function startAsking<Answer>(
  ask: (last: Answer | undefined) => Promise<Answer>,
  take: (answer: Answer) => void,
) {
  let last: Answer | undefined
  let isDue = false
  let asksAgain = false
  let hasEnded = false
  const tick = async () => {
    if (isDue || hasEnded) return
    isDue = true
    try {
      const answer = await ask(last)
      if (!hasEnded) {
        last = answer
        take(answer)
      }
    } catch {
      // The next question may be answered again.
    }
    isDue = false
    if (!asksAgain) return
    asksAgain = false
    void tick()
  }
  return {
    tick: () => void tick(),
    /** An answer that is still due may have been made before the change for which this is called. */
    refresh() {
      asksAgain = isDue
      void tick()
    },
    end() {
      hasEnded = true
    },
  }
}
