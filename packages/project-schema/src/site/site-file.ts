import { canonicalJson, isRecord, messageOf, ownValue } from '@zelmora/basics'
import type { Project } from '../records/project.ts'
import type { ProjectProblem } from '../records/project-problem.ts'
import type { ParamValue, Variable } from '../records/vocabulary.ts'
import { parseSiteConsole, parseSiteRuntime, type SiteConsole, type SiteRuntime } from './station-policy.ts'
import { checkVarValue, effectiveVars, type VarValues } from './variables.ts'

/**
 * The file with all that differs from station to station: the values of the project's variables, and settings of the
 * machine.
 */
export const SITE_FILE = 'site.json'
/** The file is limited, since the engine reads it at every load while all else waits. */
export const SITE_FILE_MAX_BYTES = 2 ** 20

const STATION_KEYS = ['historian', 'timezone', 'runtime', 'console']
/** Members that are never variable names. */
const RESERVED_KEYS = new Set(['site', '$schema', 'comment', '_comment', ...STATION_KEYS])

export interface StationSettings {
  /** The historian keeps samples at least this many days. */
  retentionFloorDays?: number
  /** The IANA time zone of reports. */
  timezone?: string
  runtime?: SiteRuntime
  console?: SiteConsole
}

export interface SiteConfig {
  /** Where the file was read from; absent without a file. */
  source?: string
  /** The file exists, or should exist, but cannot be read: what it says of the station is unknown. */
  unreadable?: true
  /** The station's label. */
  site?: string
  station?: StationSettings
  /** Only variables of the project, and only accepted values. */
  values: VarValues
  issues: ProjectProblem[]
}

type VariablesOf = Pick<Project, 'variables'>

/**
 * Reads a site file for the project that it configures. A variable whose value is refused keeps the project's own
 * value.
 */
export function parseSiteConfig(text: string, project: VariablesOf, source: string): SiteConfig {
  const refused = (message: string): SiteConfig => ({
    source,
    unreadable: true,
    values: {},
    issues: [{ severity: 'error', path: '', message }],
  })
  if (text.length > SITE_FILE_MAX_BYTES)
    return refused('site.json is larger than 1 MB. No site values applied.')
  let file: unknown
  try {
    file = JSON.parse(text)
  } catch (error) {
    const place = jsonErrorAt(text, error)
    return refused(
      `site.json is not valid JSON${place && ` (${place})`}: ${messageOf(error)}. No site values applied.`,
    )
  }
  if (!isRecord(file)) {
    return refused('site.json must be a JSON object like { "variables": { "PLC_IP": "10.0.0.5" } }')
  }

  const issues: ProjectProblem[] = []
  const station = parseStation(file, issues)
  const site = ownValue(file, 'site')
  if (site !== undefined && typeof site !== 'string') {
    issues.push({ severity: 'warning', path: 'site', message: '"site" should be a text label' })
  }
  const config = { source, ...(typeof site === 'string' && { site }), ...(station && { station }) }

  const variables = ownValue(file, 'variables')
  if (variables !== undefined && !isRecord(variables)) {
    const message = '"variables" must be an object of NAME: value'
    issues.push({ severity: 'error', path: 'variables', message })
    return { ...config, values: {}, issues }
  }
  const ownKeys = Object.entries(file).filter(([key]) => !RESERVED_KEYS.has(key))
  if (variables) {
    for (const [key] of ownKeys) {
      if (key === 'variables') continue
      issues.push({ severity: 'warning', path: key, message: `Unknown key "${key}" ignored` })
    }
  }
  const entries = variables ? Object.entries(variables) : ownKeys
  return { ...config, values: acceptedValues(entries, project, issues), issues }
}

function acceptedValues(
  entries: readonly [name: string, value: unknown][],
  project: VariablesOf,
  issues: ProjectProblem[],
): VarValues {
  const variables = new Map<string, Variable>()
  for (const variable of project.variables) {
    if (!variables.has(variable.name)) variables.set(variable.name, variable)
  }
  const accepted = new Map<string, ParamValue>()
  for (const [name, value] of entries) {
    const path = `variables.${name}`
    const variable = variables.get(name)
    if (!variable) {
      const message = `"${name}" is not a variable of this project; ignored`
      issues.push({ severity: 'warning', path, message })
      continue
    }
    const check = checkVarValue(variable, value)
    if (check.ok) accepted.set(name, check.value)
    else {
      const fallback = variable.default === undefined ? '' : ` (${canonicalJson(variable.default)})`
      issues.push({
        severity: 'error',
        path,
        message: `${name} ${check.error}; using the default${fallback}`,
      })
    }
  }
  for (const { name, required, description } of project.variables) {
    if (!required || accepted.has(name)) continue
    const meaning = description ? ` (${description})` : ''
    const message = `${name} is required for this site${meaning} but site.json does not set it`
    issues.push({ severity: 'error', path: `variables.${name}`, message })
  }
  return Object.fromEntries(accepted)
}

/** Reads the settings of the machine. Each one that cannot be read becomes an issue. */
function parseStation(file: Record<string, unknown>, issues: ProjectProblem[]): StationSettings | undefined {
  const retentionFloorDays = parseRetentionFloor(ownValue(file, 'historian'), issues)
  const timezone = parseTimezone(ownValue(file, 'timezone'), issues)
  const runtime = parseSiteRuntime(ownValue(file, 'runtime'), issues)
  const console = parseSiteConsole(ownValue(file, 'console'), issues)
  const station = {
    ...(retentionFloorDays !== undefined && { retentionFloorDays }),
    ...(timezone !== undefined && { timezone }),
    ...(runtime && { runtime }),
    ...(console && { console }),
  }
  return Object.keys(station).length > 0 ? station : undefined
}

function parseRetentionFloor(historian: unknown, issues: ProjectProblem[]): number | undefined {
  if (historian === undefined) return undefined
  if (!isRecord(historian)) {
    const message = '"historian" must be an object like { "retentionFloorDays": 365 }'
    issues.push({ severity: 'error', path: 'historian', message })
    return undefined
  }
  const days = ownValue(historian, 'retentionFloorDays')
  if (days === undefined) return undefined
  if (typeof days === 'number' && Number.isInteger(days) && days >= 1) return days
  const path = 'historian.retentionFloorDays'
  const message = `${path} must be a whole number of days >= 1; using the last one named, or else 365`
  issues.push({ severity: 'error', path, message })
  return undefined
}

function parseTimezone(timezone: unknown, issues: ProjectProblem[]): string | undefined {
  if (timezone === undefined) return undefined
  if (typeof timezone === 'string' && isTimeZone(timezone)) return timezone
  const message = `timezone ${canonicalJson(timezone)} is not an IANA time zone (e.g. "Europe/Tallinn"); using the OS time zone`
  issues.push({ severity: 'error', path: 'timezone', message })
  return undefined
}

function isTimeZone(timeZone: string): boolean {
  try {
    new Intl.DateTimeFormat('en-US', { timeZone })
    return true
  } catch {
    return false
  }
}

/** Where a JSON error lies ("line 3, column 1"), or an empty text when the parser did not say. */
export function jsonErrorAt(text: string, error: unknown): string {
  // The parser may quote a piece of the file, which could look like a place.
  const message = messageOf(error).replace(/"[\s\S]*"/, '')
  const place = /line (\d+) column (\d+)/.exec(message)
  if (place) return `line ${place[1]}, column ${place[2]}`
  const position = (/position (\d+)/.exec(message) ?? /at (\d+)/.exec(message))?.[1]
  if (position === undefined) return ''
  const lines = text.slice(0, Number(position)).split('\n')
  return `line ${lines.length}, column ${lines.at(-1)!.length + 1}`
}

/** The result for a station without a site file. A variable that must differ from site to site then needs a default. */
export function noSiteConfig(project: VariablesOf): SiteConfig {
  const missing = project.variables.filter((variable) => variable.required && variable.default === undefined)
  return {
    values: {},
    issues: missing.map(({ name }) => ({
      severity: 'error',
      path: `variables.${name}`,
      message: `${name} is required but no site.json was found`,
    })),
  }
}

export interface SiteSummary extends SiteConfig {
  /** The values in force. */
  effective: VarValues
  variables: SiteVariable[]
}

export interface SiteVariable extends Pick<Variable, 'name' | 'type' | 'default' | 'description'> {
  /** The site file's value. */
  site?: ParamValue | undefined
  /** The value in force. */
  value?: ParamValue | undefined
}

export function siteSummary(project: VariablesOf, config: SiteConfig): SiteSummary {
  const effective = effectiveVars(project, config)
  return {
    ...config,
    effective,
    variables: project.variables.map(({ name, type, default: fallback, description }) => ({
      name,
      type,
      default: fallback,
      site: ownValue(config.values, name),
      value: ownValue(effective, name),
      description,
    })),
  }
}
