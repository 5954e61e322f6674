/*
 * Holds the demo station's scripts as source text, together with the trigger that runs each of
 * them. The scripts reach the station only through the names they are given, such as tags, vars,
 * state, log and event. Tag names inside the text are plain strings, so renaming a tag means
 * changing it here too.
 */
import type * as z from 'zod'
import type { Script } from '../records/automation.ts'

/**
 * The stop level is checked first and ends the run. Between the stop and start levels a healthy
 * lead pump keeps its state, which prevents rapid switching: with 25 and 60, a pump started at 60
 * runs until 25, and the lag pump joins at 66. Text is joined with + because a backtick or a
 * dollar sign with a brace would be taken by the surrounding template literal.
 */
const LEVEL_CONTROL = `// Lead/lag control of the wet well: the lead pump empties it, the lag pump helps when that is not enough.
const LAG_ABOVE_START = 6

// The controller keeps the mode. A memory tag would be back at "Auto" with each start of the engine, and pumps that were
// stopped by hand would start again. Until the mode is known, nothing is switched.
if (tags.quality('Control.Auto') !== 'good' || !tags.read('Control.Auto')) return
if (tags.quality('WetWell.Level') !== 'good') return

const level = tags.read('WetWell.Level')
const startLevel = tags.read('Control.StartLevel')
const stopLevel = tags.read('Control.StopLevel')
const lead = vars.PUMP_COUNT > 1 && tags.read('Control.LeadPump') === 'P-102' ? 2 : 1
const lag = 3 - lead

const isOn = (pump) => tags.read('Pump' + pump + '.Run') === true
const isTripped = (pump) => tags.read('Pump' + pump + '.Fault') === true
const switchPump = (pump, on, reason) => {
  if (isOn(pump) === on || (on && isTripped(pump))) return
  tags.write('Pump' + pump + '.Run', on)
  log('Level ' + level.toFixed(1) + ' %: P-10' + pump + (on ? ' started' : ' stopped') + ', ' + reason)
}

if (level <= stopLevel) {
  const wasPumping = isOn(lead) || isOn(lag)
  switchPump(lead, false, 'stop level reached')
  switchPump(lag, false, 'stop level reached')
  // The commands read as on until the controller has answered: the pumps change places once for each emptying.
  if (wasPumping && !state.changedLead && vars.PUMP_COUNT > 1) {
    tags.write('Control.LeadPump', 'P-10' + lag)
    log('P-10' + lag + ' is the lead pump now')
  }
  state.changedLead = true
  return
}
state.changedLead = false

if (level >= startLevel) switchPump(lead, true, 'start level reached')
if (vars.PUMP_COUNT > 1) {
  if (level >= startLevel + LAG_ABOVE_START) switchPump(lag, true, 'the lead pump is not enough')
  else if (isTripped(lead) && (isOn(lead) || level >= startLevel)) {
    switchPump(lag, true, 'the lead pump has tripped')
  }
}
`

/**
 * Only ever writes true; the controller takes the reset back by itself. An empty or absent user
 * gives the general wording in the log.
 */
const FAULT_RESET = `tags.write('Pumps.FaultReset', true)
log('Pump faults reset by ' + (event.user || 'an operator who is not signed in'))
`

export const DEMO_SCRIPTS: z.input<typeof Script>[] = [
  {
    id: 'level-control',
    name: 'Level control',
    trigger: { type: 'interval', ms: 500 },
    timeoutMs: 100,
    code: LEVEL_CONTROL,
  },
  {
    id: 'reset-faults',
    name: 'Reset pump faults',
    trigger: { type: 'action' },
    timeoutMs: 100,
    code: FAULT_RESET,
  },
  {
    id: 'startup',
    name: 'Startup',
    trigger: { type: 'startup' },
    code: "log(vars.SITE_NAME + ' is ready, with ' + vars.PUMP_COUNT + ' pump(s)')\n",
  },
]
