import { PlayedHost } from '../../test-support/played-host.ts'

declare global {
  interface Window {
    readonly played: PlayedHost
  }
}

/** The operator's window as it is built, on a played host. */
const played = new PlayedHost(new URLSearchParams(location.search).get('engine')!)
Object.assign(window, { played, zm: played.api() })
await import('../../src/renderer/src/main.tsx')
