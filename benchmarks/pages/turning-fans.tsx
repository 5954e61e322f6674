/*
 * Puts `window.fans` on the page, which shows the fans either as a rendered screen in design mode
 * or as a copy of its HTML. In the copy a single timer sets the angle of all rotors, so it stands
 * for the least that turning them by script takes. Both ways of drawing begin from `clear`, so the
 * two never run at once.
 */
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { ScreenView } from '@zelmora/widgets/screen-view'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import '@zelmora/ui/styles.css'

/** A screen of 200 turning fans, and a bare page of the very same nodes that turns the same parts. */
const FANS = 200
const STEP_MS = 100

const project = Project.parse({
  schemaVersion: SCHEMA_VERSION,
  id: 'benchmark',
  name: 'Tunnel',
  screens: [
    {
      id: 'main',
      name: 'Main',
      width: 1920,
      height: 1080,
      elements: Array.from({ length: FANS }, (_, index) => ({
        id: `e${index}`,
        type: 'core.fan',
        x: (index % 20) * 96,
        y: Math.floor(index / 20) * 106,
        w: 88,
        h: 100,
        props: { designState: 'running' },
      })),
    },
  ],
})

const host = document.getElementById('root')!
let root: Root | undefined
let timer: ReturnType<typeof setInterval> | undefined

const fans = {
  drawScreen() {
    fans.clear()
    root = createRoot(host)
    flushSync(() => root!.render(<ScreenView project={project} screen={project.screens[0]!} mode="design" />))
  },
  /** To be called after the screen was drawn, whose nodes this copies. */
  drawBare() {
    // Must be read before `clear`, which empties the host.
    const nodes = host.innerHTML
    fans.clear()
    host.innerHTML = nodes
    const rotors = host.querySelectorAll('g[transform^="rotate"]')
    timer = setInterval(() => {
      // 0.36 degrees per millisecond is one turn a second, or 36 degrees a step: at 1,250 ms the
      // angle is 450 % 360 = 90.
      const angle = Math.round((performance.now() * 0.36) % 360)
      for (const rotor of rotors) rotor.setAttribute('transform', `rotate(${angle})`)
    }, STEP_MS)
    return rotors.length
  },
  clear() {
    clearInterval(timer)
    root?.unmount()
    root = undefined
    host.replaceChildren()
  },
}

declare global {
  interface Window {
    fans: typeof fans
  }
}
window.fans = fans
