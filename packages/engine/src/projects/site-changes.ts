import { isRecord, ownValue } from '@zelmora/basics'
import type { ValueChange } from '@zelmora/plugin-api'
import { effectiveVars, type Project, type SiteConfig, type VarValues } from '@zelmora/project-schema'
import type { Historian } from '../historian/historian.ts'
import type { ProjectState } from './project-state.ts'
import { readSite, type SiteFilePlaces } from './site-file.ts'

/** What a project and a site file make of a station, for people to compare. */
export interface SiteValues {
  variables: VarValues
  /** The station's own settings that the file names, by their place in it. */
  settings: Record<string, string>
}

export interface SiteChangeParts {
  options: SiteFilePlaces
  state: Pick<ProjectState, 'project' | 'site'>
  stores: { historian: Pick<Historian, 'retentionFloorDays'> }
}

const RETENTION_FLOOR = 'historian.retentionFloorDays'

export function siteValuesOf(
  project: Pick<Project, 'variables'>,
  config: Pick<SiteConfig, 'site' | 'station' | 'values'>,
): SiteValues {
  const { retentionFloorDays, ...station } = config.station ?? {}
  const settings = { site: config.site, historian: { retentionFloorDays }, ...station }
  return { variables: effectiveVars(project, config), settings: Object.fromEntries(leavesOf(settings)) }
}

function leavesOf(value: object, path = ''): [place: string, text: string][] {
  return Object.entries(value).flatMap(([name, member]): [string, string][] => {
    if (isRecord(member)) return leavesOf(member, `${path}${name}.`)
    return member === undefined ? [] : [[`${path}${name}`, String(member)]]
  })
}

/** Which values the station would no longer have as they are now. */
export function siteChanges({ options, state, stores }: SiteChangeParts, next: SiteValues): ValueChange[] {
  const { project } = state
  // A station without a project still has its site file.
  const site = project ? state.site : readSite(options, { variables: [] })
  if (!project && site.source === undefined) return []
  const now = siteValuesOf(project ?? { variables: [] }, site)
  const settings: SiteValues['settings'] = {
    ...now.settings,
    [RETENTION_FLOOR]: String(stores.historian.retentionFloorDays),
  }
  // History is kept as long as before where the next site file does not say how long.
  const nextSettings = { [RETENTION_FLOOR]: settings[RETENTION_FLOOR]!, ...next.settings }
  return [
    ...(project ? changesOf(Object.keys(next.variables), now.variables, next.variables) : []),
    ...changesOf(Object.keys({ ...settings, ...nextSettings }), settings, nextSettings),
  ]
}

/** Whether the next site file has another value for anything that somebody has corrected in the present one. */
export function undoesCorrection(before: SiteValues, now: SiteValues, next: SiteValues): boolean {
  return (['variables', 'settings'] as const).some((part) => {
    const corrected = changesOf(Object.keys({ ...before[part], ...now[part] }), before[part], now[part])
    return corrected.some(({ name, to }) => ownValue<unknown>(next[part], name)?.toString() !== to)
  })
}

function changesOf(names: readonly string[], before: VarValues, after: VarValues): ValueChange[] {
  return names.flatMap((name) => {
    const [from, to] = [before, after].map((values) => ownValue(values, name)?.toString())
    return from === to ? [] : [{ name, from, to }]
  })
}
