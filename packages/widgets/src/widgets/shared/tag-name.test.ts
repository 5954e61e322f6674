import { expect, test } from 'vitest'
import { tellingParts } from './tag-name.tsx'

test.each([
  ['Tank1.Temp Tank2.Temp Glycol.Temp', 'Tank|1|.Temp Tank|2|.Temp Glycol.Temp||'],
  ['Tank1 Tank11 Tank21', 'Tank|1| Tank|11| Tank|21|'],
  ['Site.North.Level Site.South.Level', 'Site.|North|.Level Site.|South|.Level'],
  ['P1.Speed P1.Current P2.Speed', 'P|1.Speed| P|1.Current| P|2.Speed|'],
  ['Tank Tank.Level', 'Tank|| Tank|.Level|'],
  ['A.A A.A.A', 'A.A|| A.A|.A|'],
])('%s: what tells one name from another is kept whole', (names, parts) => {
  expect(tellingParts(names.split(' ')).map((parts) => parts.join('|'))).toEqual(parts.split(' '))
})
