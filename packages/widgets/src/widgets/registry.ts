/*
 * Gathers the widget definitions into two ordered lists and one map from type to definition. The
 * order is part of the contract: both lists joined must match the keys of the schema's element
 * types, which the registry test compares one by one. A new widget therefore needs its type in the
 * schema and its place here at the same position. The input widgets are spread in as a group, so
 * their own order counts as well.
 */
import { alarmBanner } from './alarms/alarm-banner.tsx'
import { alarmList } from './alarms/alarm-list.tsx'
import { barChart } from './bar-chart.tsx'
import { button, component, frame, group, hotspot, navButton } from './basics.tsx'
import { clock } from './clock.tsx'
import { commStatus } from './comm-status.tsx'
import { conveyor, vfd } from './equipment/drive-and-conveyor.tsx'
import { heatExchanger, valve } from './equipment/exchanger-and-valve.tsx'
import { pidFaceplate } from './equipment/pid-faceplate.tsx'
import { blower, fan, motor, pump } from './equipment/rotating.tsx'
import { faceplate } from './faceplate.tsx'
import { page, screenSlot } from './hosted-content.tsx'
import { INPUT_WIDGETS } from './inputs/inputs.tsx'
import { multistate } from './lamp.tsx'
import { level } from './level/level.tsx'
import { loginForm } from './login-form.tsx'
import { navMenu } from './nav-menu.tsx'
import { pipeRun } from './pipe-run.tsx'
import { polygon, shape } from './shapes.tsx'
import type { WidgetDef } from './shared/definition.ts'
import { slider } from './slider.tsx'
import { svgSymbol } from './svg-symbol/svg-symbol.tsx'
import { table } from './table/table.tsx'
import { text } from './text.tsx'
import { langSwitch, themeToggle } from './theme-and-language.tsx'
import { setpoint, toggle } from './toggle-and-setpoint.tsx'
import { trend } from './trend/trend.tsx'
import { userBadge } from './user-badge.tsx'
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
  toggle,
  setpoint,
  slider,
  ...INPUT_WIDGETS,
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
  svgSymbol,
  trend,
  alarmList,
  table,
  barChart,
  screenSlot,
  faceplate,
  navMenu,
  alarmBanner,
  clock,
  commStatus,
  loginForm,
  userBadge,
  themeToggle,
  langSwitch,
  page,
]

/** The types that group other elements or carry their clicks. */
export const STRUCTURAL_WIDGETS: readonly WidgetDef[] = [group, frame, component, hotspot]

/**
 * Covers the structural types too, so a lookup by type finds either sort. A second definition of
 * the same type would silently replace the first here, while the lists would still hold both. The
 * keys keep the order of the lists.
 */
export const WIDGET_MAP: ReadonlyMap<string, WidgetDef> = new Map(
  [...WIDGETS, ...STRUCTURAL_WIDGETS].map((definition) => [definition.type, definition]),
)
