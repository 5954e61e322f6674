/*
 * Puts `window.bench` on the page, which draws the same elements either through React or as plain
 * DOM nodes and changes their values on both. `clear` reads the rendered screen into a tree of
 * `BareNode` before it unmounts it, and `drawBare` builds its nodes from that tree, so a screen
 * must have been drawn first. `change` writes the shared `values`, then tells the played engine if
 * `root` is set, or else touches the nodes directly.
 */
import type { TagValue } from '@zelmora/plugin-api'
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { EngineContext } from '@zelmora/widgets'
import { ScreenView } from '@zelmora/widgets/screen-view'
import { flushSync } from 'react-dom'
import { createRoot, type Root } from 'react-dom/client'
import { playEngine } from './played-engine.ts'
import '@zelmora/ui/styles.css'

/**
 * A screen of 2,000 elements beside a bare page of the very same nodes, for the same changes: each element shows the
 * value of one tag and takes its colour from it. `screen-drawing.ts` measures both in one browser.
 */
const ELEMENTS = 2000

const tagName = (index: number) => `Tag${index}`
const textOf = (value: number) => value.toFixed(1)
const isHigh = (value: number) => value > 50

const project = Project.parse({
  schemaVersion: SCHEMA_VERSION,
  id: 'benchmark',
  name: 'Water works',
  settings: { theme: 'light' },
  tags: Array.from({ length: ELEMENTS }, (_, index) => ({
    name: tagName(index),
    dataType: 'float64',
    source: { type: 'memory' },
  })),
  screens: [
    {
      id: 'main',
      name: 'Main',
      width: 1920,
      height: 1080,
      params: [{ name: 'unit', type: 'number', default: 0 }],
      elements: Array.from({ length: ELEMENTS }, (_, index) => ({
        id: `e${index}`,
        type: 'core.text',
        x: (index % 50) * 38,
        y: Math.floor(index / 50) * 27,
        w: 36,
        h: 25,
        text: { fontSize: 11 },
        style: {
          fills: [{ type: 'solid', color: '#eeeeee' }],
          strokes: [{ type: 'solid', color: '#888888' }],
          radius: 4,
        },
        bindings: { text: { tag: tagName(index) } },
        animations: [
          {
            id: 'fill',
            kind: 'fill',
            input: { expr: `tag('${tagName(index)}') > 50` },
            states: [
              { match: true, value: 'orange' },
              { match: false, value: '#eeeeee' },
            ],
          },
        ],
      })),
    },
  ],
})
const screen = project.screens[0]!

const values = new Float64Array(ELEMENTS)
/**
 * The index follows the three letters of `Tag`, so `Tag17` reads `values[17]`.
 */
const { client, tell } = playEngine((tag): TagValue => values[Number(tag.slice(3))]!)

interface BareNode {
  tag: string
  className: string
  css: string
  text?: string
  children: BareNode[]
}

const host = document.getElementById('root')!
let root: Root | undefined
/**
 * Filled once, by the first `clear` of a rendered screen, and kept for every later `drawBare`.
 */
let nodes: BareNode | undefined
let bare: { box: HTMLElement; text: Text; background: HTMLElement }[] = []
let round = 0

/** Runs a script, and answers how many milliseconds that took. */
function timed(run: () => void): number {
  const start = performance.now()
  // `run` has to finish its DOM work synchronously to be counted, which is why the rendering goes
  // through `flushSync`.
  run()
  // The layout is part of the first drawing.
  host.getBoundingClientRect()
  return performance.now() - start
}

/**
 * Takes text only where it is the first child node; text that follows an element would be lost.
 */
function read(element: Element): BareNode {
  const [first] = element.childNodes
  return {
    tag: element.tagName,
    className: element.className,
    css: element.getAttribute('style') ?? '',
    ...(first instanceof Text && { text: first.data }),
    children: [...element.children].map(read),
  }
}

function build({ tag, className, css, text, children }: BareNode): HTMLElement {
  const element = document.createElement(tag)
  element.className = className
  element.style.cssText = css
  if (text !== undefined) element.textContent = text
  for (const child of children) element.append(build(child))
  return element
}

function clear(): void {
  // Has to come before the unmount, which empties the screen that is read here.
  if (root) nodes ??= read(document.querySelector('.hmi-screen')!)
  root?.unmount()
  root = undefined
  host.replaceChildren()
}

const bench = {
  drawScreen: (unit = 0) =>
    timed(() => {
      // Without a root the host may still hold bare nodes, which must go before React takes it
      // over. With a root, the mounted screen is rendered again with the new `unit`, which no
      // element here refers to.
      if (!root) clear()
      root ??= createRoot(host)
      flushSync(() =>
        root!.render(
          <EngineContext value={client}>
            <ScreenView project={project} screen={screen} mode="live" params={{ unit }} />
          </EngineContext>,
        ),
      )
    }),
  drawBare() {
    clear()
    const ms = timed(() => host.append(build(nodes!)))
    // Keeps the nodes to change in document order, so that `bare[index]` belongs to `Tag${index}`
    // and `change` need not search for them.
    bare = Array.from(host.querySelectorAll<HTMLElement>('.hmi-el'), (box) => ({
      box,
      text: box.querySelector('span')!.firstChild as Text,
      background: box.querySelector<HTMLElement>('.zm-bg')!,
    }))
    return ms
  },
  clear,
  /** Changes every n-th value and waits for the drawing. */
  async change(every: number): Promise<void> {
    round += 1
    const names: string[] = []
    // The start moves on with each round, so successive calls reach different elements: with
    // `every` 20, round 3 changes 3, 23, 43 up to 1983, which are 100 of the 2,000.
    for (let index = round % every; index < ELEMENTS; index += every) {
      // Values run from 0.5 to 99.5 and never equal the limit of 50. Element 3 in round 3 gets (3
      // + 111) % 100 + 0.5 = 14.5, and so stays grey.
      values[index] = ((index + round * 37) % 100) + 0.5
      if (root) names.push(tagName(index))
      else {
        const { box, text, background } = bare[index]!
        const color = isHigh(values[index]!) ? 'orange' : '#eeeeee'
        text.data = textOf(values[index]!)
        background.style.backgroundColor = color
        // Widgets take their own colour from this property.
        box.style.setProperty('--zm-dyn-fill', color)
      }
    }
    if (root) tell(names)
    // The first callback still runs before its frame is painted; the second comes with the next
    // frame, when the drawing of the first is done.
    await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  },
}

declare global {
  interface Window {
    bench: typeof bench
  }
}
window.bench = bench
