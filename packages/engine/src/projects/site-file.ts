import { readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { messageOf } from '@zelmora/basics'
import {
  noSiteConfig,
  type Project,
  parseSiteConfig,
  SITE_FILE,
  SITE_FILE_MAX_BYTES,
  type SiteConfig,
} from '@zelmora/project-schema'
import type { EngineOptions } from '../engine-options.ts'

export type SiteFilePlaces = Pick<EngineOptions, 'dataDir' | 'siteDirs' | 'sitePath'>

/** Where the site file may lie; the first that exists is read. */
export function siteFileCandidates({ dataDir, siteDirs = [], sitePath }: SiteFilePlaces): string[] {
  if (sitePath) return [resolve(sitePath)]
  // The project may lie in the data folder itself, which then counts once.
  return [...new Set([...siteDirs, dataDir].map((folder) => join(folder, SITE_FILE)))]
}

export function findSiteFile(places: SiteFilePlaces): string | undefined {
  return siteFileCandidates(places).find(isFile)
}

/**
 * The site's values for a project. Never fails: a file that cannot be read becomes an issue. `wasRead` tells that the
 * file which the station was told to read has existed before: while it is missing, its content counts as unknown.
 */
export function readSite(
  places: SiteFilePlaces,
  project: Pick<Project, 'variables'>,
  wasRead = false,
): SiteConfig {
  const source = findSiteFile(places)
  if (source === undefined) {
    const config = noSiteConfig(project)
    if (!places.sitePath) return config
    const message = `Site file not found: ${resolve(places.sitePath)}. Project defaults are used.`
    return {
      ...config,
      ...(wasRead && { unreadable: true }),
      issues: [{ severity: 'error', path: '', message }, ...config.issues],
    }
  }
  try {
    if (statSync(source).size > SITE_FILE_MAX_BYTES) throw new Error('it is larger than 1 MB')
    return parseSiteText(readFileSync(source, 'utf8'), project, source)
  } catch (error) {
    const message = `Cannot read ${source}: ${messageOf(error)}`
    return { source, unreadable: true, values: {}, issues: [{ severity: 'error', path: '', message }] }
  }
}

/** Some editors begin a file with a byte order mark, which is no JSON. */
export function parseSiteText(text: string, project: Pick<Project, 'variables'>, source: string): SiteConfig {
  return parseSiteConfig(text.replace(/^\uFEFF/, ''), project, source)
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}
