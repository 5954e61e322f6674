import type { ProjectDocument } from '@zelmora/project-schema/test-support'
import { deviceTag, element, memoryTag, plc, screen } from './test-project.ts'

/** A tank with a mixer and a valve, and at least one of everything that an operator works with. */
export const plant: ProjectDocument = {
  id: 'plant',
  name: 'Small plant',
  settings: { startScreen: 'main' },
  connections: [plc],
  alarmClasses: [{ id: 'process', name: 'Process', kind: 'alarm', priority: 2, color: '#f00' }],
  tags: [
    memoryTag('Level', {
      source: { type: 'memory', initial: 40 },
      min: 0,
      max: 100,
      historian: { enabled: true },
      alarms: [{ id: 'HI', type: 'HI', limit: 80, classId: 'process', message: 'Level {value}' }],
    }),
    memoryTag('Double', { access: 'R', source: { type: 'expression', expr: 'tag("Level") * 2' } }),
    memoryTag('Speed', { dataType: 'int16', confirmMode: 'afterEntry', max: 1500 }),
    memoryTag('Mixer', { dataType: 'bool' }),
    memoryTag('Horn', { dataType: 'bool', access: 'R' }),
    deviceTag('Valve'),
  ],
  screens: [
    screen('main', [
      element('start', 'core.button', {
        props: { label: 'Start' },
        events: { click: [{ type: 'script', scriptId: 'start' }] },
      }),
    ]),
  ],
  scripts: [
    {
      id: 'start',
      name: 'Start',
      trigger: { type: 'action' },
      code: 'tags.write("Mixer", true); ui.element("main", "start").text("Runs"); return event.user',
    },
  ],
  recipeTypes: [
    {
      id: 'mix',
      name: 'Mix',
      fields: [
        { id: 'level', tag: 'Level', label: 'Level' },
        { id: 'speed', tag: 'Speed', label: 'Speed' },
      ],
      records: [{ name: 'Paint', values: { level: 55, speed: 900 } }],
    },
  ],
  reports: [
    {
      id: 'shift',
      name: 'Shift',
      period: 'lastHour',
      blocks: [{ type: 'tagStats', tags: ['Level'] }, { type: 'alarmSummary' }, { type: 'auditExtract' }],
    },
  ],
}
