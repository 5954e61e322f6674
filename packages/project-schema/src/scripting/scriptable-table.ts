import { ownValue } from '../basics/json.ts'

/**
 * What a project script may change about a drawn element, per widget type, and why it may not change the rest.
 * Nothing in here reaches a tag, a binding, an action, a permission or a write limit.
 */

export type ScriptKeyDef =
  | { kind: 'bool' | 'color' | 'text' }
  | { kind: 'number'; min?: number; max?: number; int?: true }
  | { kind: 'select'; options: readonly string[] }

type ScriptKeys = Readonly<Record<string, ScriptKeyDef>>

const bool: ScriptKeyDef = { kind: 'bool' }
const color: ScriptKeyDef = { kind: 'color' }
const text: ScriptKeyDef = { kind: 'text' }
const number: ScriptKeyDef = { kind: 'number' }
const atLeast = (min: number): ScriptKeyDef => ({ kind: 'number', min })
const between = (min: number, max: number): ScriptKeyDef => ({ kind: 'number', min, max })
const wholeBetween = (min: number, max: number): ScriptKeyDef => ({ kind: 'number', min, max, int: true })
const oneOf = (...options: string[]): ScriptKeyDef => ({ kind: 'select', options })

/** The keys that every element takes. */
export const ELEMENT_KEYS: ScriptKeys = {
  visible: bool,
  enabled: bool,
  blink: bool,
  x: number,
  y: number,
  w: between(1, 100_000),
  h: between(1, 100_000),
  rotation: number,
  opacity: between(0, 1),
  'style.fill': color,
  'style.stroke': color,
  'style.strokeWidth': between(0, 1000),
  'style.radius': between(0, 10_000),
  'text.fontSize': between(4, 512),
  'text.color': color,
  'text.weight': wholeBetween(100, 900),
  'text.align': oneOf('left', 'center', 'right', 'justify'),
}

/** The widget properties that a script may set. */
export const SCRIPTABLE: Readonly<Record<string, ScriptKeys>> = {
  'core.text': {
    text: text,
    size: number,
    weight: oneOf('400', '500', '600', '700'),
    tone: oneOf('normal', 'muted'),
    align: oneOf('left', 'center', 'right', 'justify'),
    wrap: bool,
    overflow: oneOf('ellipsis', 'clip'),
    color: color,
  },
  'core.shape': { kind: oneOf('rectangle', 'ellipse') },
  'core.polygon': { closed: bool, regular: bool, sides: number },
  'core.value': {
    label: text,
    units: text,
    decimals: between(0, 10),
    valueFormat: text,
    sparkline: bool,
    compact: bool,
  },
  'core.level': {
    look: oneOf('bar', 'vessel', 'arc'),
    orientation: oneOf('horizontal', 'vertical'),
    direction: oneOf('forward', 'reverse'),
    opening: oneOf('up', 'right', 'down', 'left'),
    barStyle: oneOf('fill', 'pointer'),
    label: text,
    showLabel: bool,
    showValue: bool,
    showTicks: bool,
    min: number,
    max: number,
    loLimit: number,
    hiLimit: number,
    llLimit: number,
    hhLimit: number,
    units: text,
    decimals: between(0, 10),
    normalColor: color,
    warnColor: color,
    alarmColor: color,
    strokeColor: color,
  },
  'core.button': { label: text, variant: oneOf('secondary', 'primary', 'danger') },
  'core.navButton': { label: text },
  'core.toggle': { label: text, onText: text, offText: text },
  'core.setpoint': { label: text, units: text },
  'core.slider': { label: text },
  'core.textInput': { label: text, placeholder: text },
  'core.numericInput': { label: text },
  'core.checkbox': { label: text },
  'core.radio': { label: text },
  'core.combo': { label: text },
  'core.multistate': { label: text, body: oneOf('round', 'square') },
  'core.pump': {
    label: text,
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
  },
  'core.valve': { label: text, showLabel: bool, fillColor: color, strokeColor: color, runningColor: color },
  'core.pipeRun': { thickness: number, pipeColor: color, flowColor: color },
  'core.motor': {
    label: text,
    orientation: oneOf('right', 'left', 'up', 'down'),
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
  },
  'core.vfd': {
    label: text,
    min: number,
    max: number,
    loLimit: number,
    hiLimit: number,
    llLimit: number,
    hhLimit: number,
    units: text,
    showValue: bool,
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
    normalColor: color,
    warnColor: color,
    alarmColor: color,
  },
  'core.fan': {
    label: text,
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
  },
  'core.blower': {
    label: text,
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
  },
  'core.conveyor': {
    label: text,
    direction: oneOf('right', 'left'),
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
  },
  'core.heatExchanger': {
    label: text,
    min: number,
    max: number,
    loLimit: number,
    hiLimit: number,
    llLimit: number,
    hhLimit: number,
    showValue: bool,
    showLabel: bool,
    showStatus: bool,
    fillColor: color,
    strokeColor: color,
    runningColor: color,
    faultColor: color,
    normalColor: color,
    warnColor: color,
    alarmColor: color,
  },
  'core.pidFaceplate': { label: text, showLabel: bool, showValue: bool, pvUnits: text, outUnits: text },
  'core.svgSymbol': {},
  'core.trend': { title: text, minutes: number, min: number, max: number, y2min: number, y2max: number },
  'core.alarmList': { title: text, maxRows: number, filterPriority: text, sound: bool },
  'core.table': { search: bool, paging: oneOf('pages', 'scroll'), pageSize: atLeast(1), export: bool },
  'core.barChart': { label: text, orientation: oneOf('vertical', 'horizontal'), min: number, max: number },
  'core.screenSlot': {},
  'core.faceplate': {},
  'core.navMenu': {
    orientation: oneOf('horizontal', 'vertical'),
    variant: oneOf('tabs', 'pills', 'list'),
    source: oneOf('auto', 'manual'),
    badgeAlarms: bool,
  },
  'core.alarmBanner': { showCounts: bool, showTop: bool, ackAll: bool, filterPriority: text },
  'core.clock': {
    format: oneOf('time', 'date', 'both'),
    pattern: text,
    hours: oneOf('24', '12'),
    seconds: bool,
    locale: text,
    timeZone: text,
  },
  'core.commStatus': { display: oneOf('summary', 'list'), faultNames: bool },
  'core.loginForm': { title: text, subtitle: text },
  'core.userBadge': { show: oneOf('name', 'role', 'both') },
  'core.themeToggle': { mode: oneOf('toggle', 'light', 'dark'), label: text },
  'core.langSwitch': {},
  'core.page': {},
  'core.group': {},
  'core.frame': { title: text, subtitle: text },
  'core.component': {},
  'core.hotspot': {},
}

const NAMES_TAGS = 'names tags; use a binding'
const NAMES_SCREEN = 'names a screen; use nav.goto or nav.popup'
const PREVIEW_ONLY = 'design preview only'
const WRITE_LIMIT = 'write limit'

/** Widget properties that no script sets, with the reason that the script's author is told. */
export const DENY: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'core.text': { designState: PREVIEW_ONLY },
  'core.shape': {},
  'core.polygon': { points: 'a point list' },
  'core.value': { designState: PREVIEW_ONLY },
  'core.level': { designState: PREVIEW_ONLY },
  'core.button': {},
  'core.navButton': { screenId: NAMES_SCREEN },
  'core.toggle': { designState: PREVIEW_ONLY },
  'core.setpoint': { min: WRITE_LIMIT, max: WRITE_LIMIT, designState: PREVIEW_ONLY },
  'core.slider': { min: WRITE_LIMIT, max: WRITE_LIMIT, step: 'write step', designState: PREVIEW_ONLY },
  'core.textInput': { designState: PREVIEW_ONLY },
  'core.numericInput': { min: WRITE_LIMIT, max: WRITE_LIMIT, designState: PREVIEW_ONLY },
  'core.checkbox': { designState: PREVIEW_ONLY },
  'core.radio': { options: 'the values it writes', designState: PREVIEW_ONLY },
  'core.combo': { options: 'the values it writes', designState: PREVIEW_ONLY },
  'core.multistate': {
    designState: PREVIEW_ONLY,
    mode: 'makes the widget a control (write-related)',
    states: 'the values it writes',
  },
  'core.pump': { designState: PREVIEW_ONLY },
  'core.valve': { designState: PREVIEW_ONLY },
  'core.pipeRun': { points: 'a point list', designState: PREVIEW_ONLY },
  'core.motor': { designState: PREVIEW_ONLY },
  'core.vfd': { designState: PREVIEW_ONLY },
  'core.fan': { designState: PREVIEW_ONLY },
  'core.blower': { designState: PREVIEW_ONLY },
  'core.conveyor': { designState: PREVIEW_ONLY },
  'core.heatExchanger': { designState: PREVIEW_ONLY },
  'core.pidFaceplate': {
    pvMin: 'setpoint scale (write-related)',
    pvMax: 'setpoint scale (write-related)',
    designState: PREVIEW_ONLY,
  },
  'core.svgSymbol': {
    assetId: 'names an asset',
    parts: 'parts are bound to tags',
    colors: 'a row list',
    designState: PREVIEW_ONLY,
  },
  'core.trend': { tags: NAMES_TAGS, colors: 'a row list', y2: NAMES_TAGS },
  'core.alarmList': {
    filterArea: 'names a plant area',
    filterClass: 'names an alarm class',
    filterStates: 'a row list',
  },
  'core.table': {
    rowSource: 'chooses the tags the table shows',
    tags: NAMES_TAGS,
    patterns: NAMES_TAGS,
    exclude: NAMES_TAGS,
    instance: 'names a type instance (tags)',
    query: 'names a database query',
    queryColumns: 'a row list',
    columns: 'a column list',
    edit: 'makes cells writable (write-related)',
    setpoints: NAMES_TAGS,
  },
  'core.barChart': { tags: NAMES_TAGS },
  'core.screenSlot': { slot: 'names a layout slot' },
  'core.faceplate': { screenId: NAMES_SCREEN, params: 'popup inputs (may name tags)' },
  'core.navMenu': {
    items: 'names screens',
    levels: 'a row list',
    target: 'names a layout slot',
    alarmScreenId: NAMES_SCREEN,
  },
  'core.alarmBanner': {
    summaryScreenId: NAMES_SCREEN,
    filterArea: 'names a plant area',
    filterClass: 'names an alarm class',
  },
  'core.clock': {},
  'core.commStatus': { connections: 'names connections', designState: PREVIEW_ONLY },
  'core.loginForm': {},
  'core.userBadge': {},
  'core.themeToggle': {},
  'core.langSwitch': {},
  'core.page': { page: 'chooses a system page (navigation)' },
  'core.group': {},
  'core.frame': {},
  'core.component': {},
  'core.hotspot': {},
}

/** Element fields that no script sets on any element, unless the widget type has a settable property of that name. */
export const NEVER_SCRIPTABLE: readonly string[] = [
  'id',
  'type',
  'bindings',
  'events',
  'permission',
  'confirmOverride',
  'drivers',
  'animations',
  'component',
  'params',
  'overrides',
  'variant',
  'children',
  'locked',
  'contentScale',
]

export function scriptableDef(type: string, key: string): ScriptKeyDef | undefined {
  return ownValue(ELEMENT_KEYS, key) ?? ownValue(ownValue(SCRIPTABLE, type) ?? {}, key)
}

/** The widget type's settable properties, without the keys that every element takes. */
export function scriptableProps(type: string): string[] {
  return Object.keys(ownValue(SCRIPTABLE, type) ?? {})
}
