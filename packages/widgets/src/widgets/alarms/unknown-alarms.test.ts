import { Project } from '@zelmora/project-schema'
import { expect, test } from 'vitest'
import { unknownAlarms } from './unknown-alarms.ts'

const alarms = [{ id: 'A', type: 'digital', classId: 'high', message: 'm' }]
const tag = (name: string, source: object, fields: object = {}) => ({
  ...{ name, dataType: 'bool', access: 'R', source, alarms },
  ...fields,
})
const device = (connectionId: string) => ({ type: 'device', connectionId, address: 'x' })
const expression = (expr: string) => ({ type: 'expression', expr })
const connection = (id: string, enabled = true) => ({
  id,
  name: `PLC ${id}`,
  driver: 'modbus-tcp',
  params: { host: 'plc' },
  enabled,
})

const plant = Project.parse({
  schemaVersion: '1.0',
  id: 'plant',
  name: 'Plant',
  alarmClasses: [{ id: 'high', name: 'High', kind: 'alarm', priority: 2, color: '#f00' }],
  connections: [connection('gas'), connection('pump'), connection('light'), connection('old', false)],
  tags: [
    tag('Gas', device('gas'), { area: 'North' }),
    tag('Pump', device('pump'), { alarms: [{ ...alarms[0], enabled: false }] }),
    tag('Light', device('light'), { alarms: [{ ...alarms[0], type: 'quality' }] }),
    tag('Old', device('old')),
    tag('Flows', expression("tag('Pump') && tag('Worse')"), { alarms: [] }),
    tag('Worse', expression("tag('Flows') || tag('Gas')")),
    tag('Door', { type: 'memory' }),
  ],
})

test.each([
  ['its own alarms and those that are worked out from it', ['gas'], ['gas North', 'gas everywhere']],
  ['an alarm only through others', ['pump'], ['pump everywhere']],
  ['no alarm but the one on its own loss', ['light'], []],
  ['no part in the plant any more', ['old'], []],
  ['company', ['gas', 'pump'], ['gas North', 'gas everywhere', 'pump everywhere']],
])('a connection that is down and has %s', (_, down, expected) => {
  const found = unknownAlarms(plant, down)
  expect(found.map(({ connection, area = 'everywhere' }) => `${connection} ${area}`)).toEqual(
    expected.map((text) => `PLC ${text}`),
  )
})
