import { expect, test } from 'vitest'
import { type GestureEffect, type GestureInput, Gestures } from './gestures.ts'

const down = (pointer: number, target?: string): GestureInput[] => [
  { type: 'down', pointer },
  ...(target ? [{ type: 'press', pointer, target } as const] : []),
]
const up = (pointer: number, inside = true): GestureInput => ({ type: 'up', pointer, inside })
const move = (pointer: number, inside: boolean, isDown = true): GestureInput => ({
  type: 'move',
  pointer,
  inside,
  down: isDown,
})
const click = (target: string, pointer?: number): GestureInput => ({ type: 'click', target, pointer })
const keyDown = (target: string, key = 'Space'): GestureInput => ({ type: 'keyDown', key, target })
const keyUp = (key = 'Space'): GestureInput => ({ type: 'keyUp', key })

const cases: { name: string; inputs: (GestureInput | GestureInput[])[]; effects: string }[] = [
  {
    name: 'a tap presses, releases and clicks',
    inputs: [down(1, 'a'), up(1), click('a', 1)],
    effects: 'press a, release a, click a',
  },
  {
    name: 'sliding off ends the press; coming back does not begin it again',
    inputs: [down(1, 'a'), move(1, false), move(1, true), up(1)],
    effects: 'press a, release a',
  },
  {
    name: 'letting go elsewhere is no click, whatever the browser says',
    inputs: [down(1, 'a'), move(1, false), up(1, false), click('b', 1), click('a', 1)],
    effects: 'press a, release a',
  },
  {
    name: 'a click that began beside all targets does nothing',
    inputs: [down(1), up(1), click('a', 1)],
    effects: '',
  },
  {
    name: 'one press gives one click',
    inputs: [down(1, 'a'), up(1), click('a', 1), click('a', 1)],
    effects: 'press a, release a, click a',
  },
  { name: 'assistive technology clicks without a pointer', inputs: [click('a')], effects: 'click a' },
  {
    name: 'each of two fingers ends its own press, in whatever order they go up',
    inputs: [down(1, 'left'), down(2, 'right'), up(1, false), up(2, false)],
    effects: 'press left, press right, release left, release right',
  },
  {
    name: 'each of two fingers clicks what it pressed',
    inputs: [down(1, 'a'), down(2, 'b'), up(2), click('b', 2), up(1), click('a', 1)],
    effects: 'press a, press b, release b, click b, release a, click a',
  },
  {
    name: 'a second finger on a held button neither presses it again nor keeps it on',
    inputs: [down(1, 'a'), down(2, 'a'), up(1, false), up(2, false)],
    effects: 'press a, release a',
  },
  {
    name: 'lost capture ends the press',
    inputs: [down(1, 'a'), { type: 'captureLost', pointer: 1 }, up(1, false)],
    effects: 'press a, release a',
  },
  {
    name: 'a cancelled pointer ends the press, and no click follows',
    inputs: [down(1, 'a'), { type: 'cancel', pointer: 1 }, click('a', 1)],
    effects: 'press a, release a',
  },
  {
    name: 'a move without the button shows a release that was never reported',
    inputs: [down(1, 'a'), move(1, true, false)],
    effects: 'press a, release a',
  },
  {
    name: 'a key presses and clicks on its way down, and releases on its way up',
    inputs: [keyDown('a'), keyUp('Shift'), keyUp()],
    effects: 'press a, click a, release a',
  },
  {
    name: 'a key press ends when the focus leaves; a pointer press does not',
    inputs: [
      keyDown('a'),
      { type: 'focusLost', target: 'a' },
      keyUp(),
      down(1, 'a'),
      { type: 'focusLost', target: 'a' },
      up(1, false),
    ],
    effects: 'press a, click a, release a, press a, release a',
  },
  {
    name: 'a target that can no longer be operated is let go',
    inputs: [down(1, 'a'), { type: 'inoperable', target: 'a' }, up(1, false)],
    effects: 'press a, release a',
  },
  ...(['blur', 'hidden', 'screen', 'unmount'] as const).map((reason) => ({
    name: `"${reason}" ends every press, and the next one counts again`,
    inputs: [
      down(1, 'a'),
      keyDown('b'),
      { type: 'end', reason } as const,
      up(1),
      click('a', 1),
      keyUp(),
      down(2, 'a'),
    ],
    effects: `press a, press b, click b, ${reason}: a b, press a`,
  })),
]

test.each(cases)('$name', ({ inputs, effects }) => {
  const gestures = new Gestures()
  expect(
    inputs
      .flat()
      .flatMap((input) => gestures.handle(input))
      .map(text)
      .join(', '),
  ).toBe(effects)
})

test('whatever happens, every press is followed by one release', () => {
  let seed = 7
  const random = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }
  const targets = ['a', 'b', 'c']
  for (let round = 0; round < 300; round++) {
    const gestures = new Gestures()
    const held = new Set<string>()
    const apply = (input: GestureInput) => {
      for (const effect of gestures.handle(input)) {
        if (effect.type === 'releaseAll') for (const target of effect.targets) held.delete(target)
        else if (effect.type === 'press') expect(held.has(effect.target)).toBe(false)
        else if (effect.type === 'release') expect(held.delete(effect.target)).toBe(true)
        if (effect.type === 'press') held.add(effect.target)
      }
    }
    for (let step = 0; step < 40; step++) {
      const pointer = random(3)
      const target = targets[random(3)]!
      const choices: GestureInput[] = [
        ...down(pointer, target),
        move(pointer, random(2) === 0, random(4) > 0),
        up(pointer, random(2) === 0),
        click(target, pointer),
        { type: 'cancel', pointer },
        { type: 'captureLost', pointer },
        keyDown(target, `key ${target}`),
        keyUp(`key ${target}`),
        { type: 'focusLost', target },
        { type: 'inoperable', target },
        { type: 'end', reason: 'blur' },
      ]
      apply(choices[random(choices.length)]!)
    }
    for (const pointer of [0, 1, 2]) apply(up(pointer, false))
    for (const target of targets) apply(keyUp(`key ${target}`))
    expect([...held], `round ${round}`).toEqual([])
  }
})

function text(effect: GestureEffect): string {
  return effect.type === 'releaseAll'
    ? `${effect.reason}: ${effect.targets.join(' ')}`
    : `${effect.type} ${effect.target}`
}
