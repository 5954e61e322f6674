/*
 * Runs a whole project document through the planner and drives the resulting live screen without
 * an engine, to pin down what gets drawn again, hidden, marked or made operable. Test elements are
 * completed and parsed, planned into a screen, and put behind a LiveScreen that reads its tag
 * values from a map owned by the test. A new value reaches the screen in a fixed order: the map is
 * written, the screen is told which tag changed, and an update then answers the elements whose
 * look differs. Overrides, permissions and new plans are handed to the same screen, and mostly
 * need an update as well before the states are read.
 */
import type { TagValue, Vqt } from '@zelmora/plugin-api'
import { Project, SCHEMA_VERSION } from '@zelmora/project-schema'
import { describe, expect, it } from 'vitest'
import type { ElementState, LiveInputs, ShownElement } from './element-state.ts'
import { LiveScreen } from './live-screen.ts'
import { planScreen } from './screen-plan.ts'

interface Given {
  elements: object[]
  project?: object
  screen?: object
  mode?: 'live' | 'design'
  params?: Record<string, string | number | boolean>
}

/**
 * Spread before an element's own fields, so that an element names just what differs. planOf does
 * this for top-level elements alone, which is why children of groups and components spread it
 * themselves.
 */
const BOX = { x: 0, y: 0, w: 100, h: 50 }
/**
 * The declared tags. Tests use names outside this list, such as 'Unknown', where the tag has to be
 * one that the project doesn't have.
 */
const TAGS = ['A', 'B', 'C'].map((name) => ({
  name,
  uid: `tag-${name}`,
  dataType: 'float32',
  access: 'RW',
  source: { type: 'memory' },
}))

/**
 * With an earlier plan as the second argument, records of elements that come out equal are taken
 * from it as the same objects. Two tests below compare by identity and depend on this.
 */
function planOf({ elements, project, screen, mode = 'live', params }: Given, before?: LiveScreen['plan']) {
  // The caller's screen and project are spread last and shallowly: a key given there replaces the
  // default as a whole, so passing tags or screens would drop the ones built here.
  const document = Project.parse({
    schemaVersion: SCHEMA_VERSION,
    id: 'plant',
    name: 'Plant',
    tags: TAGS,
    screens: [
      { id: 'main', name: 'Main', elements: elements.map((element) => ({ ...BOX, ...element })), ...screen },
    ],
    ...project,
  })
  // The slider is the one type whose value binding writes. That makes a bound slider something to
  // operate without any click event, as the operation tests expect.
  const definitionOf = (type: string) =>
    type === 'core.slider'
      ? { binds: [{ key: 'value', label: 'Value', writes: true } as const] }
      : { binds: [{ key: 'value', label: 'Value' }] }
  return planScreen({ project: document, screen: document.screens[0]!, mode, params, definitionOf }, before)
}

/** A shown screen over a set of values. */
function shown(
  given: Given,
  values: Record<string, Partial<Vqt> | TagValue> = {},
  more: Partial<LiveInputs> = {},
) {
  // The screen reads this map through a callback, so writing to it has no visible effect until the
  // screen hears of the tag.
  const tags = new Map<string, Vqt>()
  const set = (tag: string, value: Partial<Vqt> | TagValue) => {
    // Null counts as a plain value here, although its typeof is 'object'. The record is built anew
    // each time: after { v: true, q: 'bad' }, setting plain 5 gives { v: 5, q: 'good', ts: 0 },
    // and the bad quality is gone.
    const vqt = typeof value === 'object' && value !== null ? value : { v: value }
    tags.set(tag, { v: 0, q: 'good', ts: 0, ...vqt })
  }
  // Done before the screen is created, so that its first states already see these values.
  for (const [tag, value] of Object.entries(values)) set(tag, value)
  const live = new LiveScreen(planOf(given), {
    value: (tag) => tags.get(tag),
    answered: () => true,
    overrides: new Map(),
    alarms: new Map(),
    permissions: new Set(['operate']),
    isRefused: () => false,
    now: () => 0,
    ...more,
  })
  return {
    live,
    /** Changes a tag, and answers the ids of the elements that are drawn again. */
    change(tag: string, value: Partial<Vqt> | TagValue) {
      // The value must be in the map before the tag is reported, and update comes last because it
      // answers what the reported changes have altered.
      set(tag, value)
      live.tagChanged(tag)
      return live.update().map(({ id }) => id)
    },
    state(id: string) {
      // Fails loudly on a hidden element, and narrows the type to a shown state for the callers.
      // Tests that expect hiding use isShown.
      const state = live.stateOf(id)
      if (!state.shown) throw new Error(`${id} is hidden`)
      return state
    },
    isShown: (id: string) => live.stateOf(id).shown,
  }
}

/**
 * Extra fields replace whole keys. Passing bindings with just 'visible' therefore leaves the
 * element without its value binding.
 */
const bound = (id: string, tag: string, more = {}) => ({
  id,
  type: 'core.value',
  bindings: { value: { tag } },
  ...more,
})
const animated = (id: string, kind: string, expr: string, more = {}) => ({
  id,
  type: 'core.shape',
  animations: [{ id: 'a', kind, input: { expr } }],
  ...more,
})

describe('a changed tag', () => {
  const given: Given = {
    elements: [
      bound('value', 'A'),
      bound('other', 'B'),
      { id: 'text', type: 'core.text' },
      { id: 'sum', type: 'core.value', bindings: { value: { expr: "tag('A') > 5" } } },
      animated('bar', 'w', "tag('A') * 10"),
      { id: 'trend', type: 'core.trend', props: { tags: ['A'] } },
      bound('hidden', 'A', { bindings: { visible: { expr: "tag('A') > 100" } } }),
      { id: 'group', type: 'core.group', children: [{ ...BOX, ...bound('inner', 'B') }] },
    ],
  }

  it('draws again exactly the elements that look different', () => {
    const { change, state } = shown(given, { A: 1, B: 1 })
    // At 2 the condition A > 5 is still false and A > 100 keeps 'hidden' out of sight, so neither
    // is listed. At 6 the first condition turns true and 'sum' joins. Setting 6 once more changes
    // nothing, not even for the trend.
    expect(change('A', 2)).toEqual(['value', 'bar', 'trend'])
    expect(change('A', 6)).toEqual(['value', 'sum', 'bar', 'trend'])
    expect(change('A', 6)).toEqual([])
    expect(change('B', 2)).toEqual(['other', 'group/inner'])
    expect(state('bar').box.css.width).toBe(60)
  })

  it('tells only their subscribers', () => {
    const { live, change } = shown(given, { A: 1, B: 1 })
    const told: string[] = []
    // Subscribing returns the function that ends the subscription. The one for 'other' is ended
    // before B changes, so its redraw is told to nobody.
    const ends = ['value', 'other'].map((id) => live.subscribe(id, () => told.push(id)))
    change('A', 2)
    ends[1]!()
    change('B', 2)
    expect(told).toEqual(['value'])
  })

  it('leaves the parts of a state alone that it does not touch', () => {
    const { change, state } = shown(given, { A: 1 })
    const before = state('value')
    change('A', 2)
    const { el, content, box } = state('value')
    // Compared with === since equal copies would not do: a part that keeps its identity is what
    // shows it was left alone.
    expect(
      [el, content, box].every((part, index) => part === [before.el, before.content, before.box][index]),
    ).toBe(true)
  })

  it('is watched wherever the screen names it', () => {
    const { tags } = planOf({
      elements: [
        bound('value', 'A', { bindings: { value: { expr: "tag ('B') + tag('A')" } } }),
        { id: 'bars', type: 'core.barChart', props: { tags: 'Bar1, Bar2' } },
        { id: 'trend', type: 'core.trend', props: { tags: ['Pen1'], y2: ['Pen2'] } },
        {
          id: 'list',
          type: 'core.button',
          drivers: { enabled: { kind: 'list', input: { tag: 'Mode' }, rows: [{ match: 1, value: true }] } },
        },
      ],
    })
    // The tags stand in the order in which the elements name them, B before A within the
    // expression. The space in "tag ('B')" does no harm, the bar chart's list is split at the
    // comma, and names that the project doesn't declare are watched too.
    expect(tags).toEqual(['B', 'A', 'Bar1', 'Bar2', 'Pen1', 'Pen2', 'Mode'])
  })
})

describe('visibility', () => {
  const visible = { bindings: { visible: { tag: 'A' } } }

  it('needs a value, whose quality counts for enclosing elements only', () => {
    const group = {
      id: 'group',
      type: 'core.group',
      ...visible,
      children: [{ ...BOX, id: 'in', type: 'core.text' }],
    }
    const { isShown, change } = shown({ elements: [{ id: 'own', type: 'core.text', ...visible }, group] })
    expect([isShown('own'), isShown('group/in')]).toEqual([false, false])
    change('A', true)
    expect([isShown('own'), isShown('group/in')]).toEqual([true, true])
    // The value is still true and just its quality drops. The element with the binding of its own
    // stays, while the content of the group disappears.
    change('A', { v: true, q: 'bad' })
    expect([isShown('own'), isShown('group/in')]).toEqual([true, false])
  })

  it('by an animation counts no value as false, but keeps to what its states said last', () => {
    const states = [
      { match: 1, value: false },
      { match: 2, value: true },
    ]
    const elements = [
      { id: 'plain', type: 'core.text', animations: [{ id: 'a', kind: 'visibility', input: { tag: 'A' } }] },
      {
        id: 'states',
        type: 'core.text',
        animations: [{ id: 'a', kind: 'visibility', input: { tag: 'A' }, states }],
      },
    ]
    const { isShown, change } = shown({ elements })
    // The first round sets nothing, so the tag has no value yet. In 'states', 3 matches no state
    // and keeps the last answer: hidden after 1, shown after 2. Without states, any of these
    // numbers counts as true.
    const seen = [undefined, 1, 3, 2, 3].map((value) => {
      if (value !== undefined) change('A', value)
      return [isShown('plain'), isShown('states')]
    })
    expect(seen).toEqual([
      [false, true],
      [true, false],
      [true, false],
      [true, true],
      [true, true],
    ])
  })
})

describe('quality', () => {
  const marks = (given: Given, values = {}, more = {}) => {
    const { live } = shown(given, values, more)
    return live.plan.elements.map(({ id }) => (live.stateOf(id) as ShownElement).quality?.mark)
  }
  const lost = { v: 1, q: 'bad', sub: 'CommFailure' } as const

  it('shows on what only an animation colours, not on what one hides', () => {
    const elements = [
      { id: 'pipe', type: 'core.shape', animations: [{ id: 'a', kind: 'fill', input: { tag: 'A' } }] },
      animated('turning', 'rotation', "tag('A') + 1"),
      animated('hiding', 'visibility', "tag('A')"),
      bound('condition', 'B', { bindings: { value: { tag: 'B' }, visible: { tag: 'A' } } }),
    ]
    // The last two depend on the lost tag for their visibility alone. Its value 1 still shows
    // them, and they carry no mark; 'condition' takes its quality from B, which is good.
    expect(marks({ elements }, { A: lost, B: 1 })).toEqual(['COMM', 'COMM', undefined, undefined])
  })

  it('of a tag without a value is in doubt once the engine has answered', () => {
    const elements = [
      bound('motor', 'Unknown'),
      { id: 'sum', type: 'core.value', bindings: { value: { expr: "tag('Unknown')" } } },
      { id: 'typo', type: 'core.value', bindings: { value: { expr: 'Level * 2' } } },
    ]
    // 'Level * 2' names no tag by tag(), so it is bad in itself. It stays BAD while the engine has
    // yet to answer, when a missing value is no reason for a mark.
    expect(marks({ elements })).toEqual(['?', '?', 'BAD'])
    expect(marks({ elements }, {}, { answered: () => false })).toEqual([undefined, undefined, 'BAD'])
  })

  it('of what has no value is in doubt, however good its source', () => {
    const ratio = { id: 'ratio', type: 'core.value', bindings: { value: { expr: '0 / 0' } } }
    expect(marks({ elements: [bound('calculated', 'A'), ratio] }, { A: { v: null } })).toEqual(['?', '?'])
  })

  it('of an expression is the worst of its tags', () => {
    // A is good, B has no value and C is bad, so each sum or condition shows which quality wins: a
    // missing value makes the result uncertain, and a bad tag outranks that. An expression that
    // can't be read gives null and bad. NaN can be compared here because toEqual treats it as
    // equal to itself.
    const value = (expr: string) => {
      const { state } = shown(
        { elements: [{ id: 'e', type: 'core.value', bindings: { value: { expr } } }] },
        { A: 2, C: lost },
      )
      return state('e').b.value
    }
    expect([
      value("tag('A') * 2"),
      value("tag('A') + tag('B')"),
      value("tag('B') || tag('C')"),
      value('1 +'),
    ]).toEqual([
      { v: 4, q: 'good', ts: 0 },
      { v: Number.NaN, q: 'uncertain', ts: 0 },
      { v: 1, q: 'bad', ts: 0 },
      { v: null, q: 'bad', ts: 0 },
    ])
  })
})

describe('operation', () => {
  const click = { events: { click: [{ type: 'write', tag: 'A', value: 1 }] } }

  it('needs something to do, and is blocked where it would be refused', () => {
    const elements = [
      { id: 'button', type: 'core.button', ...click },
      { id: 'idle', type: 'core.button' },
      bound('slider', 'A', { type: 'core.slider' }),
      bound('lost', 'Unknown', { type: 'core.slider' }),
      { id: 'off', type: 'core.button', ...click, bindings: { enabled: { tag: 'B' } } },
    ]
    const { live } = shown(
      { elements },
      { B: { v: true, q: 'bad' } },
      { isRefused: ({ id }) => id === 'slider' },
    )
    const states = live.plan.elements.map(({ id }) => live.stateOf(id) as ShownElement)
    // In the order of the elements. The refused slider stays clickable but blocked, whereas the
    // one on an undeclared tag has nothing to operate. For 'off', B is true but of bad quality,
    // which is not enough to enable it.
    expect(states.map(({ clickable, blocked, canOperate }) => [clickable, blocked, canOperate])).toEqual([
      [true, false, true],
      [false, false, true],
      [true, true, true],
      [false, false, true],
      [false, false, false],
    ])
    live.change({ permissions: new Set() })
    live.update()
    expect((live.stateOf('button') as ShownElement).canOperate).toBe(false)
  })

  it('ends with the group around, and click areas go with what they belong to', () => {
    const component = {
      id: 'pump',
      name: 'Pump',
      width: 10,
      height: 10,
      elements: [{ ...BOX, id: 'in', type: 'core.text' }],
    }
    // The component instance gets a click area that is drawn outside of the group. The button
    // beside it has a click as well, but adds no area.
    const instance = { ...BOX, id: 'inst', type: 'core.component', component: 'pump', ...click, x: 10 }
    const group = {
      id: 'g',
      type: 'core.group',
      x: 5,
      children: [instance, { ...BOX, id: 'b', type: 'core.button', ...click }],
    }
    const { live } = shown({ elements: [group], project: { components: [component] } })
    const areas = () => live.liveHotspots().flatMap(({ hotspot, x }) => (hotspot ? [x] : []))
    const script = (record: Record<string, number | boolean>) => {
      // Each call replaces the whole table, so the later script that hides the group no longer
      // moves it.
      live.change({ overrides: new Map([['g', record]]) })
      live.update()
    }
    // The area stands in screen coordinates: group 5 plus instance 10 gives 15. Moving the group
    // to 30 carries it by 25, to 40. A hidden group leaves neither an area nor an operable button.
    expect([areas(), live.isOperable('g/b')]).toEqual([[15], true])
    script({ x: 30 })
    expect(areas()).toEqual([40])
    script({ visible: false })
    expect([areas(), live.isOperable('g/b')]).toEqual([[], false])
  })
})

describe('script overrides', () => {
  const elements = [
    { id: 'box', type: 'core.rect', x: 40, props: { fill: 'blue' }, children: undefined },
    { id: 'text', type: 'core.text', props: { tone: 'muted' } },
    animated('moving', 'x', '10'),
    { id: 'g', type: 'core.group', x: 40, children: [{ ...BOX, id: 'in', type: 'core.value' }] },
  ]
  const styles = { colors: [{ name: 'warn', value: 'orange' }] }
  const overridden = (id: string, record: Record<string, number | boolean | string>) => {
    const { live } = shown({ elements, project: { styles } })
    live.change({ overrides: new Map([[id, record]]) })
    const drawnAgain = live.update().map((planned) => planned.id)
    return { drawnAgain, state: live.stateOf(id) as ElementState & ShownElement }
  }

  it('paint over the properties of older projects', () => {
    // The old 'fill' has to leave the props, or its blue would be painted over the orange that the
    // token stands for. In the text below, 'tone' gives way to 'text.color' likewise.
    const box = overridden('box', { 'style.fill': 'token:warn' })
    expect(box.drawnAgain).toEqual(['box'])
    expect(box.state.box.background?.backgroundColor).toBe('orange')
    expect(overridden('text', { 'text.color': 'red' }).state.el).toMatchObject({
      props: {},
      text: { fill: { color: 'red' } },
    })
  })

  it('place elements in screen coordinates, animations first', () => {
    // The script's x of 100 is a screen coordinate and the group stands at 40, so the element lies
    // 60 from the group's edge. A width needs no such conversion.
    expect(overridden('g/in', { x: 100, w: 7 }).state.box.css).toMatchObject({ left: 60, width: 7 })
    expect(overridden('moving', { x: 50 }).state.box.css.left).toBe(10)
  })

  it('ignore what scripts may not set', () => {
    // The string '100' is not taken for a number, and the other two keys can't be set by scripts,
    // so nothing is drawn again. Below, hiding reaches into the group while disabling stays with
    // the group itself.
    expect(overridden('box', { x: '100', label: 'X', permission: 'view' }).drawnAgain).toEqual([])
    expect(overridden('g', { visible: false }).drawnAgain).toEqual(['g', 'g/in'])
    expect(overridden('g', { enabled: false }).drawnAgain).toEqual(['g'])
  })
})

it('paints animated colours inside the corners, and shapes in their own outline', () => {
  const { state } = shown({
    elements: [
      animated('frame', 'fill', "'red'", { type: 'core.frame', style: { radius: 4, fills: [] } }),
      animated('hexagon', 'fill', "'red'", { type: 'core.polygon', props: { fill: 'blue' } }),
      animated('tank', 'fill', "'red'", { type: 'core.level' }),
      animated('ring', 'stroke', "'red'", { style: { strokes: [{ type: 'solid', color: 'blue' }] } }),
    ],
  })
  expect(state('frame').box.background).toMatchObject({
    backgroundColor: 'red',
    borderRadius: '4px 4px 4px 4px',
  })
  expect(state('frame').box.clip).toBeDefined()
  // The box is paler, since the tank's liquid is red as well.
  expect(state('tank').box.background?.backgroundColor).toContain('red 35%')
  // A box background would fill the corners around the hexagon. The colour goes into the fills of
  // its content instead, and the old 'fill' is dropped so that it doesn't cover them.
  expect(state('hexagon').box.background).toBeUndefined()
  expect(state('hexagon').content).toMatchObject({ props: {}, style: { fills: [{ color: 'red' }] } })
  expect(state('ring').box.strokes[0]!.css.borderColor).toBe('red')
})

it('keeps the records of equal elements when a parameter changes', () => {
  const elements = [
    { id: 'fixed', type: 'core.text', props: { text: 'Pump' } },
    { id: 'level', type: 'core.text', props: { text: '{level}' } },
  ]
  const before = planOf({ elements, params: { level: 1 } })
  const now = planOf({ elements, params: { level: 2 } }, before)
  // Just the second text uses the parameter, so the first must be the very same object in both
  // plans.
  expect(now.elements.map((planned, index) => planned === before.elements[index])).toEqual([true, false])
})

it('takes over a new plan: equal elements stay as drawn, animations keep their last results', () => {
  const width = animated('bar', 'w', "tag('A') + tag('Missing')", { props: { kind: '{kind}' } })
  const elements = [bound('value', 'A'), width]
  const { live, change, state } = shown({ elements, params: { kind: 'rectangle' } }, { A: 1, Missing: 2 })
  // The width was 1 + 2 = 3. With 'x' the expression gives no usable number, and the bar keeps 3,
  // which must also survive the new plan.
  change('Missing', 'x')
  const before = state('value')
  live.replan(
    planOf(
      { elements: [...elements, { id: 'new', type: 'core.text' }], params: { kind: 'square' } },
      live.plan,
    ),
  )
  expect(state('new').el.type).toBe('core.text')
  // The changed parameter alters the bar's props, so it is drawn again. 'new' could be read before
  // this update and is not reported by it.
  expect(live.update().map(({ id }) => id)).toEqual(['bar'])
  expect([state('value') === before, state('bar').el.w]).toEqual([true, 3])
})

it('shows nothing of one machine on the next that the parameters name', () => {
  const elements = [animated('pump', 'w', "tag('{pump}') + 1")]
  const { live, state } = shown({ elements, params: { pump: 'A' } }, { A: 1 })
  expect(state('pump').el.w).toBe(2)
  live.replan(planOf({ elements, params: { pump: 'B' } }, live.plan))
  live.update()
  // The expression now reads B, which has no value. The width falls back to the planned 100, since
  // keeping 2 would show the other pump's state.
  expect(state('pump').el.w).toBe(BOX.w)
})

it('scales text by element, groups passing on the scale around them', () => {
  const { elements, css } = planOf({
    elements: [
      {
        id: 'g',
        type: 'core.group',
        textScale: 3,
        children: [{ ...BOX, id: 'in', type: 'core.text', textScale: 2 }],
      },
      { id: 'page', type: 'core.page' },
    ],
    project: { styles: { typography: { scale: 1.5 } } },
  })
  // The group's own 3 is not used: it passes on the project's 1.5, and the text in it gets 1.5 × 2
  // = 3. The page starts again from 1. The second number is set just where the scale differs from
  // the one around the element.
  expect(elements.map(({ textScale, changedTextScale }) => [textScale, changedTextScale])).toEqual([
    [1.5, undefined],
    [3, 3],
    [1, 1],
  ])
  expect(css['--zm-ts']).toBe(1.5)
})

it('takes the background from visible fills, the colour, then the project', () => {
  // Invisible, so it must not win over the screen's colour or the project's background.
  const fills = [{ type: 'solid', color: 'red', visible: false }]
  const background = (screen: object) => {
    const { css } = planOf({ elements: [], screen, project: { styles: { states: { background: 'grey' } } } })
    return css.backgroundColor ?? css.background
  }
  expect([
    background({ fills: [{ type: 'solid', color: 'red' }] }),
    background({ fills, background: 'blue' }),
    background({ fills }),
  ]).toEqual(['red', 'blue', 'grey'])
})

it('hides on the canvas only what can never show', () => {
  // '${UNSET}' is plain text in single quotes, not a template. Of these, '0' alone is certain to
  // be false; the others depend on something unknown while designing or can't be evaluated, and
  // stay visible.
  const conditions = ['0', "tag('A')", '${UNSET}', '1 +']
  const elements = [
    ...conditions.map((expr, index) => ({
      id: `e${index}`,
      type: 'core.text',
      bindings: { visible: { expr } },
    })),
    { id: 'tag', type: 'core.text', bindings: { visible: { tag: 'A' } } },
  ]
  const { live, isShown } = shown({ elements, mode: 'design' })
  expect(live.plan.elements.map(({ id }) => isShown(id))).toEqual([false, true, true, true, true])
  // In design mode no tag is watched, although two elements name A.
  expect(live.plan.tags).toEqual([])
})
