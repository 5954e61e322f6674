/*
 * Holds the demo project's recipe type and its two reports as plain data. Both refer to tags by
 * name, so a renamed tag must be changed here as well.
 */
import type * as z from 'zod'
import type { RecipeType, ReportDef } from '../records/automation.ts'

/**
 * The keys in a record's values are the field ids, not the tags. The ranges of start, 35 to 85,
 * and stop, 12 to 34, don't overlap, so within them the start level is above the stop level: Storm
 * starts at 40 and stops at 15.
 */
export const DEMO_RECIPE_TYPES: z.input<typeof RecipeType>[] = [
  {
    id: 'operating-mode',
    name: 'Operating mode',
    fields: [
      { id: 'speed1', tag: 'Pump1.SpeedSetpoint', label: 'P-101 speed', min: 30, max: 100 },
      { id: 'speed2', tag: 'Pump2.SpeedSetpoint', label: 'P-102 speed', min: 30, max: 100 },
      { id: 'start', tag: 'Control.StartLevel', label: 'Start level', min: 35, max: 85 },
      { id: 'stop', tag: 'Control.StopLevel', label: 'Stop level', min: 12, max: 34 },
    ],
    records: [
      { name: 'Dry weather', values: { speed1: 70, speed2: 70, start: 60, stop: 25 } },
      { name: 'Storm', values: { speed1: 100, speed2: 100, start: 40, stop: 15 } },
      { name: 'Night, low noise', values: { speed1: 50, speed2: 50, start: 70, stop: 30 } },
    ],
  },
]

/**
 * The daily report also lists operator actions, at most 100 of them; the hourly one leaves them
 * out.
 */
export const DEMO_REPORTS: z.input<typeof ReportDef>[] = [
  {
    id: 'daily',
    name: 'Daily report',
    period: 'last24h',
    blocks: [
      {
        type: 'tagStats',
        title: 'Process values',
        tags: [
          'WetWell.Level',
          'Flow.Inlet',
          'Flow.Discharge',
          'Discharge.Pressure',
          'Water.Chlorine',
          'Energy.Power',
          'Energy.Total',
        ],
      },
      { type: 'alarmSummary', title: 'Alarms' },
      { type: 'auditExtract', title: 'Operator actions', limit: 100 },
    ],
  },
  {
    id: 'last-hour',
    name: 'Last hour',
    period: 'lastHour',
    blocks: [
      {
        type: 'tagStats',
        title: 'Pumps and level',
        tags: ['WetWell.Level', 'Flow.Discharge', 'Pump1.Speed', 'Pump2.Speed'],
      },
      { type: 'alarmSummary', title: 'Alarms' },
    ],
  },
]
