/*
 * Holds a quit back until the host's stop has settled, then quits again unhindered.
 */
import type { DesktopPlatform } from '@zelmora/desktop'
import type { EngineHost } from './engine-host.ts'

/** Keeps the application running until its engine has ended. */
export function quitGracefully(host: EngineHost, platform: Pick<DesktopPlatform, 'on' | 'quit'>): void {
  let state: 'running' | 'stopping' | 'stopped' = 'running'
  platform.on('before-quit', (hold) => {
    if (state === 'stopped') return
    hold()
    if (state === 'stopping') return
    state = 'stopping'
    // A stop that fails must end in a quit too, or every later attempt stays held.
    void host.stop().finally(() => {
      state = 'stopped'
      platform.quit()
    })
  })
}
