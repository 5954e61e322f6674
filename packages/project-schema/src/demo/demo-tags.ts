/*
 * Describes every tag of the demo station, with its source, limits, recording and alarms. Four
 * lists, for the controller, the water server, the control settings and the calculated values, are
 * joined into one at the end. Small helpers build the sources and the recording settings, so that
 * connection ids and retention are written once. Tags refer to each other by name only: the
 * expressions here and the level control script both look them up by text, which the type checker
 * does not follow when a tag is renamed.
 */
import type * as z from 'zod'
import type { AlarmDef, Tag } from '../records/tags.ts'

/**
 * The form before the schema has parsed it, so the records below can leave out optional fields
 * such as access or decimals.
 */
type TagRecord = z.input<typeof Tag>
type AlarmRecord = z.input<typeof AlarmDef>
type Source = TagRecord['source']

/**
 * Device sources point to their connection by these ids, so a connection has to carry exactly the
 * same text.
 */
export const CONTROLLER = 'controller'
export const WATER_SERVER = 'water-server'

/**
 * The address is an area and a zero-based offset: ir:0 is the first input register, which the
 * classic style writes as 30001.
 */
const modbus = (address: string): Source => ({ type: 'device', connectionId: CONTROLLER, address })
/**
 * Node ids are text ids in namespace 1. The name Water.Chlorine becomes ns=1;s=Water.Chlorine, and
 * the water tags below use their own name as the node name throughout.
 */
const opcua = (node: string): Source => ({
  type: 'device',
  connectionId: WATER_SERVER,
  address: `ns=1;s=${node}`,
})
const memory = (initial: string | number | boolean): Source => ({ type: 'memory', initial })
/**
 * The text names other tags as tag('Name'). A misspelt name is still a valid string here and does
 * not show up when the code is compiled.
 */
const expression = (expr: string): Source => ({ type: 'expression', expr })

/** Kept for 90 days, with a sample at least every 30 s. */
function recorded(deadband: number): TagRecord['historian'] {
  // Only the deadband differs from tag to tag; heartbeat and retention are shared by all recorded
  // tags, so a change here reaches every one of them.
  return { enabled: true, deadband, heartbeatMs: 30_000, retentionDays: 90 }
}

/** The controller counts 0 to 10000 for 0 to 100 %. */
const PERCENT: TagRecord['scaling'] = { rawMin: 0, rawMax: 10_000, euMin: 0, euMax: 100, clamp: true }

/**
 * The single quotes matter: the placeholder has to stay in the record as text. In backticks,
 * TypeScript would look for a variable of that name. The three alarms about chlorine and dosing
 * share this condition, so that a station without dosing does not raise them.
 */
const WITHOUT_DOSING = '!${DOSING_INSTALLED}'

/**
 * The limits lie around the normal working range. With the initial levels of 25 and 60 %, the
 * pumps keep the well between about 25 and 66 %, since the lag pump joins 6 above the start level;
 * LO at 20 and HI at 80 leave room on both sides. The two outer limits have the shorter delay, 1 s
 * instead of 3 s. The quality alarm covers the case in which none of the limits helps: the level
 * control script returns at once when the level is not of good quality.
 */
const levelAlarms: AlarmRecord[] = [
  {
    id: 'hihi',
    type: 'HIHI',
    limit: 92,
    deadband: 2,
    onDelayMs: 1000,
    classId: 'critical',
    message: 'Wet well about to overflow',
    cause: 'Inflow above the capacity of the pumps, or pumps not running',
    consequence: 'Untreated water runs over into the river',
    action: 'Start both pumps and close the inlet valve',
  },
  {
    id: 'hi',
    type: 'HI',
    limit: 80,
    deadband: 2,
    onDelayMs: 3000,
    classId: 'high',
    message: 'Wet well level high',
    cause: 'Strong inflow, or a pump that delivers too little',
    consequence: 'The well overflows when the level goes on rising',
    action: 'Check that both pumps run and raise their speed',
  },
  {
    id: 'lo',
    type: 'LO',
    limit: 20,
    deadband: 2,
    onDelayMs: 3000,
    classId: 'warning',
    message: 'Wet well level low',
    cause: 'Little inflow, or a pump that did not stop',
    consequence: 'The pumps run dry when the level goes on falling',
    action: 'Check the level control and the stop level',
  },
  {
    id: 'lolo',
    type: 'LOLO',
    limit: 10,
    deadband: 2,
    onDelayMs: 1000,
    classId: 'high',
    message: 'Wet well almost empty',
    cause: 'A pump still runs below the stop level',
    consequence: 'Dry running damages the seals of the pump',
    action: 'Stop both pumps',
  },
  {
    id: 'comm',
    type: 'quality',
    onDelayMs: 2000,
    classId: 'medium',
    message: 'Wet well level not available',
    cause: 'Controller not reached, or level sensor broken',
    consequence: 'The automatic level control stands still',
    action: 'Switch to manual and watch the level at the well',
  },
]

/**
 * Both pumps get the same id, and the float switch uses it as well. An alarm id is therefore
 * unique only within its tag, and needs the tag name beside it to name one alarm.
 */
const tripAlarm = (pump: number): AlarmRecord => ({
  id: 'trip',
  type: 'digital',
  classId: 'high',
  message: `Pump ${pump} tripped`,
  cause: 'Motor protection: overload, blockage or a lost phase',
  consequence: 'Half of the pumping capacity is missing',
  action: 'Find the cause at the pump, then reset the fault',
})

/**
 * Values of 32 bits take two registers, which sets the spacing: Flow.Inlet at ir:2 fills 2 and 3,
 * so Flow.Discharge starts at ir:4, while the two 16-bit speeds sit side by side at 8 and 9. A new
 * tag must not overlap its neighbours. Tags in ir and di are inputs that Modbus cannot write, so
 * only those in hr and coil have RW access. Run is the command and Running the answer of the pump;
 * the level control script works with Run. With PERCENT, a raw 5000 reads as 50 %.
 */
const controllerTags: TagRecord[] = [
  {
    name: 'WetWell.Level',
    description: 'Wet well level',
    dataType: 'uint16',
    source: modbus('ir:0'),
    units: '%',
    min: 0,
    max: 100,
    scaling: PERCENT,
    historian: recorded(0.2),
    alarms: levelAlarms,
  },
  {
    name: 'Flow.Inlet',
    description: 'Inflow',
    dataType: 'float32',
    source: modbus('ir:2'),
    units: 'm³/h',
    historian: recorded(1),
  },
  {
    name: 'Flow.Discharge',
    description: 'Discharge flow',
    dataType: 'float32',
    source: modbus('ir:4'),
    units: 'm³/h',
    historian: recorded(1),
  },
  {
    name: 'Discharge.Pressure',
    description: 'Discharge pressure',
    dataType: 'float32',
    source: modbus('ir:6'),
    units: 'bar',
    decimals: 2,
    min: 0,
    max: 10,
    historian: recorded(0.02),
    alarms: [
      {
        id: 'hi',
        type: 'HI',
        limit: 7.5,
        deadband: 0.3,
        onDelayMs: 2000,
        classId: 'high',
        message: 'Discharge pressure high',
        cause: 'A closed valve or a blockage in the discharge pipe',
        consequence: 'The pipe or its joints may burst',
        action: 'Lower the speed of the pumps and check the valves',
      },
    ],
  },
  {
    name: 'Pump1.Speed',
    description: 'Pump 1 speed',
    dataType: 'uint16',
    source: modbus('ir:8'),
    units: '%',
    scaling: PERCENT,
    historian: recorded(0.5),
  },
  {
    name: 'Pump2.Speed',
    description: 'Pump 2 speed',
    dataType: 'uint16',
    source: modbus('ir:9'),
    units: '%',
    scaling: PERCENT,
    historian: recorded(0.5),
  },
  {
    name: 'Pump1.Current',
    description: 'Pump 1 motor current',
    dataType: 'float32',
    source: modbus('ir:10'),
    units: 'A',
    historian: recorded(0.2),
  },
  {
    name: 'Pump2.Current',
    description: 'Pump 2 motor current',
    dataType: 'float32',
    source: modbus('ir:12'),
    units: 'A',
    historian: recorded(0.2),
  },
  {
    name: 'Pumps.RunHours',
    description: 'Run hours of both pumps',
    dataType: 'uint32',
    source: modbus('ir:14'),
    units: 'h',
    decimals: 0,
  },
  {
    name: 'Pump1.SpeedSetpoint',
    description: 'Pump 1 speed setpoint',
    dataType: 'uint16',
    source: modbus('hr:0'),
    access: 'RW',
    units: '%',
    min: 0,
    max: 100,
    scaling: PERCENT,
  },
  {
    name: 'Pump2.SpeedSetpoint',
    description: 'Pump 2 speed setpoint',
    dataType: 'uint16',
    source: modbus('hr:1'),
    access: 'RW',
    units: '%',
    min: 0,
    max: 100,
    scaling: PERCENT,
  },
  {
    name: 'InletValve.Position',
    description: 'Inlet valve position',
    dataType: 'uint16',
    source: modbus('hr:2'),
    access: 'RW',
    units: '%',
    decimals: 0,
    min: 0,
    max: 100,
    scaling: PERCENT,
    confirmMode: 'afterEntry',
  },
  {
    name: 'Pump1.Run',
    description: 'Pump 1 run command',
    dataType: 'bool',
    source: modbus('coil:0'),
    access: 'RW',
  },
  {
    name: 'Pump2.Run',
    description: 'Pump 2 run command',
    dataType: 'bool',
    source: modbus('coil:1'),
    access: 'RW',
  },
  {
    name: 'Pumps.FaultReset',
    description: 'Fault reset; the controller takes it back by itself',
    dataType: 'bool',
    source: modbus('coil:2'),
    access: 'RW',
  },
  { name: 'Pump1.Running', description: 'Pump 1 running', dataType: 'bool', source: modbus('di:0') },
  { name: 'Pump2.Running', description: 'Pump 2 running', dataType: 'bool', source: modbus('di:1') },
  {
    name: 'Pump1.Fault',
    description: 'Pump 1 tripped',
    dataType: 'bool',
    source: modbus('di:2'),
    alarms: [tripAlarm(1)],
  },
  {
    name: 'Pump2.Fault',
    description: 'Pump 2 tripped',
    dataType: 'bool',
    source: modbus('di:3'),
    alarms: [tripAlarm(2)],
  },
  {
    name: 'WetWell.HighLevelSwitch',
    description: 'High-level float switch',
    dataType: 'bool',
    source: modbus('di:4'),
    alarms: [
      {
        id: 'trip',
        type: 'digital',
        classId: 'critical',
        message: 'High-level switch of the wet well tripped',
        cause: 'The water has reached the float switch below the overflow',
        consequence: 'The well overflows within minutes',
        action: 'Close the inlet valve and start both pumps',
      },
    ],
  },
]

/**
 * These values need no scaling, as the server delivers them in their units. The setpoint ends at 1
 * mg/l, below the high alarm at 1.2, so no permitted setpoint is itself an alarm value. The dosing
 * alarm has alarmState false because here the standstill is the fault, not the running. The
 * quality alarm on the heartbeat speaks for the whole server, which spares each of its tags a
 * connection alarm of its own.
 */
const waterTags: TagRecord[] = [
  {
    name: 'Water.Chlorine',
    description: 'Chlorine residual',
    dataType: 'float64',
    source: opcua('Water.Chlorine'),
    units: 'mg/l',
    decimals: 2,
    min: 0,
    max: 2,
    historian: recorded(0.01),
    alarms: [
      {
        id: 'lo',
        type: 'LO',
        limit: 0.3,
        deadband: 0.05,
        onDelayMs: 3000,
        classId: 'medium',
        message: 'Chlorine residual low',
        cause: 'Dosing stopped, or an empty chlorine tank',
        consequence: 'The water is no longer protected against germs',
        action: 'Check the dosing pump and the tank',
        suppressWhen: WITHOUT_DOSING,
      },
      {
        id: 'hi',
        type: 'HI',
        limit: 1.2,
        deadband: 0.05,
        onDelayMs: 3000,
        classId: 'high',
        message: 'Chlorine residual high',
        cause: 'Setpoint too high, or little flow at full dosing',
        consequence: 'The water leaves the permitted range',
        action: 'Lower the setpoint or stop the dosing',
        suppressWhen: WITHOUT_DOSING,
      },
    ],
  },
  {
    name: 'Water.ChlorineSetpoint',
    description: 'Chlorine setpoint',
    dataType: 'float64',
    source: opcua('Water.ChlorineSetpoint'),
    access: 'RW',
    units: 'mg/l',
    decimals: 2,
    min: 0,
    max: 1,
  },
  {
    name: 'Dosing.Run',
    description: 'Chlorine dosing pump',
    dataType: 'bool',
    source: opcua('Dosing.Run'),
    access: 'RW',
    alarms: [
      {
        id: 'stopped',
        type: 'digital',
        alarmState: false,
        classId: 'warning',
        message: 'Chlorine dosing stopped',
        cause: 'Switched off, or stopped by its own protection',
        consequence: 'The chlorine residual falls',
        action: 'Start the dosing pump again',
        suppressWhen: WITHOUT_DOSING,
      },
    ],
  },
  {
    name: 'Ambient.Temperature',
    description: 'Outdoor temperature',
    dataType: 'float64',
    source: opcua('Ambient.Temperature'),
    units: '°C',
  },
  {
    name: 'Energy.Power',
    description: 'Power of the station',
    dataType: 'float64',
    source: opcua('Energy.Power'),
    units: 'kW',
    min: 0,
    max: 60,
    historian: recorded(0.2),
  },
  {
    name: 'Energy.Total',
    description: 'Energy used',
    dataType: 'float64',
    source: opcua('Energy.Total'),
    units: 'kWh',
    decimals: 0,
    historian: recorded(1),
  },
  {
    name: 'Server.Heartbeat',
    description: 'Heartbeat of the OPC UA server',
    dataType: 'uint32',
    source: opcua('Server.Heartbeat'),
    decimals: 0,
    alarms: [
      {
        id: 'comm',
        type: 'quality',
        onDelayMs: 3000,
        classId: 'info',
        message: 'Water quality and energy values not available',
        cause: 'The OPC UA server does not answer',
        consequence: 'Chlorine and energy are not watched',
        action: 'Check the server and its network',
      },
    ],
  },
]

/**
 * The ranges of the two levels must not overlap: the stop level ends at 34 and the start level
 * begins at 35, so a stop level can never reach the start level and the pumps always have a span
 * to work in. The upper end is bounded too. With the highest start level of 85 the lag pump joins
 * at 91, just under the HIHI limit of 92. Whoever moves one of these limits has to check the
 * others, and the 6 in the script.
 */
const controlTags: TagRecord[] = [
  {
    name: 'Control.Auto',
    description: 'Automatic level control',
    dataType: 'bool',
    source: memory(true),
    access: 'RW',
  },
  {
    name: 'Control.StartLevel',
    description: 'Level that starts the lead pump',
    dataType: 'float32',
    source: memory(60),
    access: 'RW',
    units: '%',
    decimals: 0,
    min: 35,
    max: 85,
  },
  {
    name: 'Control.StopLevel',
    description: 'Level that stops the pumps',
    dataType: 'float32',
    source: memory(25),
    access: 'RW',
    units: '%',
    decimals: 0,
    min: 12,
    max: 34,
  },
  {
    name: 'Control.LeadPump',
    description: 'The pump that starts first',
    dataType: 'string',
    source: memory('Pump 1'),
    access: 'RW',
  },
]

/**
 * Flow.Net turns negative while the pumps deliver more than flows in: 40 less 60 gives -20, so it
 * has no lower limit. The count adds the Running feedback and not the Run commands, so a pump that
 * was switched on but stands still is not counted; Number turns true into 1 and false into 0.
 */
const calculatedTags: TagRecord[] = [
  {
    name: 'Flow.Net',
    description: 'Inflow less discharge',
    dataType: 'float32',
    source: expression("tag('Flow.Inlet') - tag('Flow.Discharge')"),
    units: 'm³/h',
  },
  {
    name: 'Pumps.RunningCount',
    description: 'Pumps running',
    dataType: 'int16',
    source: expression("Number(tag('Pump1.Running')) + Number(tag('Pump2.Running'))"),
    decimals: 0,
  },
]

/**
 * Scripts and expressions find a tag by its name alone, so a name may occur only once across all
 * four lists.
 */
export const DEMO_TAGS: TagRecord[] = [...controllerTags, ...waterTags, ...controlTags, ...calculatedTags]
