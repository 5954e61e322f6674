import { alarmBanner } from './alarms/alarm-banner.tsx'
import { alarmList } from './alarms/alarm-list.tsx'
import { barChart } from './bar-chart.tsx'
import { button, component, frame, group, hotspot, navButton } from './basics.tsx'
import { conveyor, vfd } from './equipment/drive-and-conveyor.tsx'
import { heatExchanger, valve } from './equipment/exchanger-and-valve.tsx'
import { pidFaceplate } from './equipment/pid-faceplate.tsx'
import { blower, fan, motor, pump } from './equipment/rotating.tsx'
import { multistate } from './lamp.tsx'
import { level } from './level/level.tsx'
import { pipeRun } from './pipe-run.tsx'
import { polygon, shape } from './shapes.tsx'
import type { WidgetDef } from './shared/definition.ts'
import { table } from './table/table.tsx'
import { text } from './text.tsx'
import { trend } from './trend/trend.tsx'
import { value } from './value-display.tsx'

/** The types that a screen can be built of, in the order of the project editor's palette. */
export const WIDGETS: readonly WidgetDef[] = [
  text,
  shape,
  polygon,
  value,
  level,
  button,
  navButton,
  multistate,
  pump,
  valve,
  pipeRun,
  motor,
  vfd,
  fan,
  blower,
  conveyor,
  heatExchanger,
  pidFaceplate,
  trend,
  alarmList,
  table,
  barChart,
  alarmBanner,
]

/** The types that group other elements or carry their clicks. */
export const STRUCTURAL_WIDGETS: readonly WidgetDef[] = [group, frame, component, hotspot]

export const WIDGET_MAP: ReadonlyMap<string, WidgetDef> = new Map(
  [...WIDGETS, ...STRUCTURAL_WIDGETS].map((definition) => [definition.type, definition]),
)
