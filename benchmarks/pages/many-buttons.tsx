/*
 * Puts `window.buttons` on the page for a script outside it to drive. `drawScreen` renders the
 * project through React with a played engine behind it, and `drawBare` then replaces that with a
 * copy of its HTML, which carries no React handlers. `show` works on whichever of the two is up,
 * and `root` decides: while it is set the engine tells of the tag, otherwise nodes are taken out
 * or put back by hand.
 */
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { clickByTouch } from '@zelmora/ui'
import { EngineContext } from '@zelmora/widgets'
import { ScreenView } from '@zelmora/widgets/screen-view'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { playEngine } from './played-engine.ts'
import '@zelmora/ui/styles.css'

/** A screen of 1,500 buttons, of which one tag hides 300, and a bare page of the very same nodes. */
const BUTTONS = 1500
/**
 * Indexes 0, 5, 10 up to 1495 match, which makes 300 of the 1,500.
 */
const isHiding = (index: number) => index % 5 === 0

const project = Project.parse({
  schemaVersion: SCHEMA_VERSION,
  id: 'benchmark',
  name: 'Switchboard',
  tags: ['Shown', 'Pressed'].map((name) => ({ name, dataType: 'bool', source: { type: 'memory' } })),
  screens: [
    {
      id: 'main',
      name: 'Main',
      width: 1920,
      height: 1080,
      elements: Array.from({ length: BUTTONS }, (_, index) => ({
        id: `e${index}`,
        type: 'core.text',
        x: (index % 50) * 38,
        y: Math.floor(index / 50) * 36,
        w: 34,
        h: 32,
        props: { text: String(index) },
        events: { click: [{ type: 'toggle', tag: 'Pressed' }] },
        ...(isHiding(index) && { bindings: { visible: { tag: 'Shown' } } }),
      })),
    },
  ],
})

let isShown = true
/**
 * `isShown` is read anew at every call, so it must be set before `tell`. `Pressed` always reads
 * false, however often a button toggles it.
 */
const { client, tell } = playEngine((tag) => tag === 'Shown' && isShown)
const host = document.getElementById('root')!
let root: Root | undefined
let hiding: HTMLElement[] = []

const buttons = {
  clickByTouch,
  drawScreen() {
    isShown = true
    host.replaceChildren()
    root = createRoot(host)
    flushSync(() =>
      root!.render(
        <EngineContext value={client}>
          <ScreenView project={project} screen={project.screens[0]!} mode="live" />
        </EngineContext>,
      ),
    )
  },
  /** To be called after the screen was drawn, whose nodes this copies. */
  async drawBare() {
    // All buttons must be in the document before the copy, because `hiding` is picked by position:
    // with some missing, `isHiding` would match the wrong nodes.
    buttons.show(true)
    await new Promise((resolve) => setTimeout(resolve, 300))
    const nodes = host.innerHTML
    root?.unmount()
    root = undefined
    host.innerHTML = nodes
    hiding = [...host.querySelectorAll<HTMLElement>('.hmi-el')].filter((_, index) => isHiding(index))
  },
  show(isNow: boolean) {
    isShown = isNow
    if (root) tell(['Shown'])
    else if (isNow) host.querySelector('.hmi-screen')!.append(...hiding)
    else for (const button of hiding) button.remove()
  },
  count: () => host.querySelectorAll('.hmi-el').length,
}

declare global {
  interface Window {
    buttons: typeof buttons
  }
}
window.buttons = buttons
