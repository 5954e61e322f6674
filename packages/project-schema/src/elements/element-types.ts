import { ownValue } from '@zelmora/basics'
import {
  atLeast,
  between,
  bool,
  color,
  number,
  oneOf,
  type ScriptKeys,
  text,
} from '../scripting/script-keys.ts'

/** What the project's rules know of a widget type. How the widget is drawn is not their business. */
export interface ElementType {
  /** The properties that a script may set, beside those of every element. */
  scriptable?: ScriptKeys
  /** The properties that no script sets, with the reason that the script's author is told. */
  denied?: Readonly<Record<string, string>>
  /** The widget keeps its own clicks where it lies inside a clickable instance. */
  innerControl?: true
  /** A write to a critical tag from this widget is confirmed when the operator lets go. */
  confirmOnRelease?: true
  /** The widget holds other elements, and may lay them out. */
  container?: true
  /** The widget keeps its aspect ratio when the instance around it is resized. */
  keepsRatio?: true
  /** The widget lists tags as rows. The entries of its "tags" may be records, and its "setpoints" name tags, too. */
  tagTable?: true
  /** A list property whose rows name tags, and the fields in which they do. */
  tagRows?: { list: string; fields: readonly string[]; called: string }
  /** The widget is a menu, whose "items" name screens. */
  menu?: true
  /**
   * How a click on the widget itself writes the tag that is bound as "value". Other widgets have controls inside for
   * that.
   */
  writesOnClick?: 'toggle' | 'keypad'
  /** The widget hands its text style down to the texts inside. */
  inheritsText?: true
  /** The widget itself also takes the colour of an animated fill, in front of the box that is filled with it. */
  drawsFill?: true
  /**
   * "around": the widget has no text of its own, and hands on the text scale around it. "none": the widget has sizes of
   * its own.
   */
  textScale?: 'around' | 'none'
  /** The widget is laid out or drawn at its real size, whatever size it was designed at. */
  realSize?: true
}

const NAMES_TAGS = 'names tags; use a binding'
const NAMES_SCREEN = 'names a screen; use nav.goto or nav.popup'
const PREVIEW_ONLY = 'design preview only'
const WRITE_LIMIT = 'write limit'

/** Every widget type. A new one is added here first. */
export const ELEMENT_TYPES: Readonly<Record<string, ElementType>> = {
  'core.text': {
    scriptable: {
      text: text,
      size: number,
      weight: oneOf('400', '500', '600', '700'),
      tone: oneOf('normal', 'muted'),
      align: oneOf('left', 'center', 'right', 'justify'),
      wrap: bool,
      overflow: oneOf('ellipsis', 'clip'),
      color: color,
    },
    denied: { designState: PREVIEW_ONLY },
    keepsRatio: true,
  },
  'core.shape': { scriptable: { kind: oneOf('rectangle', 'ellipse') }, textScale: 'around', realSize: true },
  'core.polygon': {
    scriptable: { closed: bool, regular: bool, sides: number },
    denied: { points: 'a point list' },
    textScale: 'around',
    realSize: true,
  },
  'core.value': {
    scriptable: {
      label: text,
      units: text,
      decimals: between(0, 10),
      valueFormat: text,
      sparkline: bool,
      compact: bool,
    },
    denied: { designState: PREVIEW_ONLY },
    inheritsText: true,
  },
  'core.level': {
    scriptable: {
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
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.button': {
    scriptable: { label: text, variant: oneOf('secondary', 'primary', 'danger') },
    innerControl: true,
    inheritsText: true,
  },
  'core.navButton': {
    scriptable: { label: text },
    denied: { screenId: NAMES_SCREEN },
    innerControl: true,
    inheritsText: true,
  },
  'core.toggle': {
    scriptable: { label: text, onText: text, offText: text },
    denied: { designState: PREVIEW_ONLY },
    innerControl: true,
    confirmOnRelease: true,
    writesOnClick: 'toggle',
    inheritsText: true,
  },
  'core.setpoint': {
    scriptable: { label: text, units: text },
    denied: { min: WRITE_LIMIT, max: WRITE_LIMIT, designState: PREVIEW_ONLY },
    innerControl: true,
    writesOnClick: 'keypad',
  },
  'core.slider': {
    scriptable: { label: text },
    denied: { min: WRITE_LIMIT, max: WRITE_LIMIT, step: 'write step', designState: PREVIEW_ONLY },
    innerControl: true,
    confirmOnRelease: true,
  },
  'core.textInput': {
    scriptable: { label: text, placeholder: text },
    denied: { designState: PREVIEW_ONLY },
    innerControl: true,
  },
  'core.numericInput': {
    scriptable: { label: text },
    denied: { min: WRITE_LIMIT, max: WRITE_LIMIT, designState: PREVIEW_ONLY },
    innerControl: true,
  },
  'core.checkbox': { scriptable: { label: text }, denied: { designState: PREVIEW_ONLY }, innerControl: true },
  'core.radio': {
    scriptable: { label: text },
    denied: { options: 'the values it writes', designState: PREVIEW_ONLY },
    innerControl: true,
  },
  'core.combo': {
    scriptable: { label: text },
    denied: { options: 'the values it writes', designState: PREVIEW_ONLY },
    innerControl: true,
  },
  'core.multistate': {
    scriptable: { label: text, body: oneOf('round', 'square') },
    denied: {
      designState: PREVIEW_ONLY,
      mode: 'makes the widget a control (write-related)',
      states: 'the values it writes',
    },
    inheritsText: true,
  },
  'core.pump': {
    scriptable: {
      label: text,
      showLabel: bool,
      showStatus: bool,
      fillColor: color,
      strokeColor: color,
      runningColor: color,
      faultColor: color,
    },
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.valve': {
    scriptable: { label: text, showLabel: bool, fillColor: color, strokeColor: color, runningColor: color },
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.pipeRun': {
    scriptable: { thickness: number, pipeColor: color, flowColor: color },
    denied: { points: 'a point list', designState: PREVIEW_ONLY },
    textScale: 'around',
    realSize: true,
  },
  'core.motor': {
    scriptable: {
      label: text,
      orientation: oneOf('right', 'left', 'up', 'down'),
      showLabel: bool,
      showStatus: bool,
      fillColor: color,
      strokeColor: color,
      runningColor: color,
      faultColor: color,
    },
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.vfd': {
    scriptable: {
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
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.fan': {
    scriptable: {
      label: text,
      showLabel: bool,
      showStatus: bool,
      fillColor: color,
      strokeColor: color,
      runningColor: color,
      faultColor: color,
    },
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.blower': {
    scriptable: {
      label: text,
      showLabel: bool,
      showStatus: bool,
      fillColor: color,
      strokeColor: color,
      runningColor: color,
      faultColor: color,
    },
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.conveyor': {
    scriptable: {
      label: text,
      direction: oneOf('right', 'left'),
      showLabel: bool,
      showStatus: bool,
      fillColor: color,
      strokeColor: color,
      runningColor: color,
      faultColor: color,
    },
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.heatExchanger': {
    scriptable: {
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
    denied: { designState: PREVIEW_ONLY },
    drawsFill: true,
  },
  'core.pidFaceplate': {
    scriptable: { label: text, showLabel: bool, showValue: bool, pvUnits: text, outUnits: text },
    denied: {
      pvMin: 'setpoint scale (write-related)',
      pvMax: 'setpoint scale (write-related)',
      designState: PREVIEW_ONLY,
    },
  },
  'core.svgSymbol': {
    denied: {
      assetId: 'names an asset',
      parts: 'parts are bound to tags',
      colors: 'a row list',
      designState: PREVIEW_ONLY,
    },
    tagRows: { list: 'parts', fields: ['fill', 'visible', 'text', 'rotate'], called: 'symbol part' },
    drawsFill: true,
    textScale: 'around',
    realSize: true,
  },
  'core.trend': {
    scriptable: { title: text, minutes: number, min: number, max: number, y2min: number, y2max: number },
    denied: { tags: NAMES_TAGS, colors: 'a row list', y2: NAMES_TAGS },
  },
  'core.alarmList': {
    scriptable: { title: text, maxRows: number, filterPriority: text, sound: bool },
    denied: {
      filterArea: 'names a plant area',
      filterClass: 'names an alarm class',
      filterStates: 'a row list',
    },
    innerControl: true,
  },
  'core.table': {
    scriptable: { search: bool, paging: oneOf('pages', 'scroll'), pageSize: atLeast(1), export: bool },
    denied: {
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
    tagTable: true,
  },
  'core.barChart': {
    scriptable: { label: text, orientation: oneOf('vertical', 'horizontal'), min: number, max: number },
    denied: { tags: NAMES_TAGS },
  },
  'core.screenSlot': { denied: { slot: 'names a layout slot' }, textScale: 'around', realSize: true },
  'core.faceplate': {
    denied: { screenId: NAMES_SCREEN, params: 'popup inputs (may name tags)' },
    tagRows: { list: 'params', fields: ['tag'], called: 'faceplate param' },
    textScale: 'around',
    realSize: true,
  },
  'core.navMenu': {
    scriptable: {
      orientation: oneOf('horizontal', 'vertical'),
      variant: oneOf('tabs', 'pills', 'list'),
      source: oneOf('auto', 'manual'),
      badgeAlarms: bool,
    },
    denied: {
      items: 'names screens',
      levels: 'a row list',
      target: 'names a layout slot',
      alarmScreenId: NAMES_SCREEN,
    },
    innerControl: true,
    menu: true,
  },
  'core.alarmBanner': {
    scriptable: { showCounts: bool, showTop: bool, ackAll: bool, filterPriority: text },
    denied: {
      summaryScreenId: NAMES_SCREEN,
      filterArea: 'names a plant area',
      filterClass: 'names an alarm class',
    },
  },
  'core.clock': {
    scriptable: {
      format: oneOf('time', 'date', 'both'),
      pattern: text,
      hours: oneOf('24', '12'),
      seconds: bool,
      locale: text,
      timeZone: text,
    },
  },
  'core.commStatus': {
    scriptable: { display: oneOf('summary', 'list'), faultNames: bool },
    denied: { connections: 'names connections', designState: PREVIEW_ONLY },
  },
  'core.loginForm': { scriptable: { title: text, subtitle: text }, innerControl: true },
  'core.userBadge': { scriptable: { show: oneOf('name', 'role', 'both') } },
  'core.themeToggle': { scriptable: { mode: oneOf('toggle', 'light', 'dark'), label: text } },
  'core.langSwitch': {},
  'core.page': { denied: { page: 'chooses a system page (navigation)' }, textScale: 'none' },
  'core.group': { container: true, textScale: 'around', realSize: true },
  'core.frame': { scriptable: { title: text, subtitle: text }, container: true, realSize: true },
  'core.component': { textScale: 'around', realSize: true },
  'core.hotspot': { textScale: 'around', realSize: true },
}

export function elementType(type: string): ElementType {
  return ownValue(ELEMENT_TYPES, type) ?? {}
}

/** The types that have a trait. */
export function typesWith(trait: keyof ElementType): string[] {
  return Object.keys(ELEMENT_TYPES).filter((type) => ELEMENT_TYPES[type]?.[trait])
}
