import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
} from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { noSiteConfig, type Project, SITE_FILE, type SiteConfig } from '@zelmora/project-schema'
import {
  DEPLOYMENTS_DIR,
  moveDurably,
  replaceDurably,
  syncFolder,
  writePrivateFile,
} from '@zelmora/project-schema/node'
import type { Clock } from '../base/clock.ts'
import type { EngineOptions } from '../engine-options.ts'
import { PACKAGE_SUFFIX, timeInFileName } from './deployment-files.ts'
import type { ReplacedFile } from './interrupted-deploy.ts'
import type { ProjectState } from './project-state.ts'
import { findSiteFile, parseSiteText, readSite } from './site-file.ts'

export interface SiteFileParts {
  options: Pick<EngineOptions, 'dataDir' | 'siteDirs' | 'sitePath'>
  clock: Pick<Clock, 'now'>
  state: Pick<ProjectState, 'site'>
}

/** The text of a site file, or `null` where there is none. */
type SiteText = string | null

/** Lies with the packages, and not in the runtime database: an older copy of that may be restored. */
const RECORD_FILE = 'site-files.json'

interface SiteRecord {
  /** What the station wrote last. A site file that says something else was changed by somebody. */
  written?: SiteText | undefined
  /** By package: what those ran with that did not run with the site file as it lies there now. */
  others: ReadonlyMap<string, SiteText>
  /** The site file that the station was told to read, once it has read it. */
  named?: string | undefined
}

interface SiteReturn {
  /** What the package ran with. */
  text: SiteText
  /** Somebody has changed the present site file, which stays then. */
  isChanged: boolean
}

/** The previous site files, for people to go back to. */
const SITE_BACKUPS_DIR = 'site-backups'

/**
 * The site file follows the project that runs. Whenever the station replaces it, the text before is kept for the packages
 * that ran with it, and comes back with them. What somebody has changed since is not replaced by a return.
 */
export class DeployedSiteFiles {
  /** The file that the next load reads: one that exists goes before the one that the running project came with. */
  readonly path: string
  readonly #parts: SiteFileParts
  readonly #recordPath: string

  constructor(parts: SiteFileParts) {
    const { options, state } = parts
    this.#parts = parts
    this.path = options.sitePath
      ? resolve(options.sitePath)
      : (findSiteFile(options) ?? state.site.source ?? join(options.dataDir, SITE_FILE))
    this.#recordPath = join(options.dataDir, DEPLOYMENTS_DIR, RECORD_FILE)
  }

  /** The site's values for a project. */
  read(project: Project): SiteConfig {
    const { options } = this.#parts
    const record = this.#readRecord()
    const site = readSite(options, project, record.named === this.path)
    if (options.sitePath && site.source && !site.unreadable && record.named !== this.path) {
      try {
        this.#writeRecord({ ...record, named: this.path })
      } catch {
        // The next load tries again.
      }
    }
    return site
  }

  /** Somebody has changed the site file, and a return to the package leaves it so. */
  keepsChange(file: string): boolean {
    const { others, written = null } = this.#readRecord()
    const current = this.#current()
    return current !== written && current !== others.get(file)
  }

  /** What a return to the package does to the site file; nothing when the station has not replaced it since. */
  returnOf(file: string): SiteReturn | undefined {
    const text = this.#readRecord().others.get(file)
    return text === undefined ? undefined : { text, isChanged: this.keepsChange(file) }
  }

  /** The site's values with which the package would run now. */
  readReturn(file: string, project: Project): SiteConfig {
    const back = this.returnOf(file)
    if (!back || back.isChanged) return this.read(project)
    return back.text === null ? noSiteConfig(project) : parseSiteText(back.text, project, this.path)
  }

  /** Gives the package the site file that it ran with. Where that cannot be, it goes on with the present one. */
  bringBack(file: string): SiteReturn | undefined {
    const back = this.returnOf(file)
    if (back?.isChanged) {
      const record = this.#readRecord()
      this.#writeRecord({ ...record, others: new Map([...record.others].filter(([name]) => name !== file)) })
    } else if (back) this.replace(back.text)
    return back
  }

  /** What `bringBack` writes to. */
  replacedByReturn(file: string): ReplacedFile[] {
    const back = this.returnOf(file)
    if (!back) return []
    return back.isChanged ? [{ path: this.#recordPath }] : this.replacedBy(back.text)
  }

  /** What `replace` writes to. */
  replacedBy(text: SiteText): ReplacedFile[] {
    return [{ path: this.path, text }, { path: this.#recordPath }]
  }

  /** May end at any point and be done again. */
  replace(text: SiteText): void {
    const record = this.#readRecord()
    const current = this.#current()
    let { others } = record
    if (current !== text) {
      others = new Map([...this.#packages().map((file) => [file, current] as const), ...others])
      this.#writeRecord({ ...record, others })
      this.#write(text)
    }
    this.#writeRecord({
      written: text,
      others: new Map([...others].filter(([, other]) => other !== text)),
      named: text === null ? undefined : this.path,
    })
  }

  #write(text: SiteText): void {
    const { path } = this
    const exists = existsSync(path)
    if (exists) this.#backUp()
    if (text === null) {
      rmSync(path, { force: true })
      syncFolder(dirname(path))
      return
    }
    mkdirSync(dirname(path), { recursive: true })
    if (!exists) {
      replaceDurably(path, text)
      return
    }
    // At no moment can more people read it than the file before.
    const temporary = `${path}.tmp`
    writePrivateFile(temporary, text)
    chmodSync(temporary, statSync(path).mode)
    moveDurably(temporary, path)
  }

  #backUp(): void {
    const { clock, options } = this.#parts
    const backups = join(options.dataDir, SITE_BACKUPS_DIR)
    mkdirSync(backups, { recursive: true })
    copyFileSync(this.path, join(backups, `${timeInFileName(clock.now())}-${SITE_FILE}`))
  }

  #current(): SiteText {
    return existsSync(this.path) ? readFileSync(this.path, 'utf8') : null
  }

  #packages(): string[] {
    return readdirSync(dirname(this.#recordPath)).filter((name) => name.endsWith(PACKAGE_SUFFIX))
  }

  #readRecord(): SiteRecord {
    try {
      const { others, ...rest } = JSON.parse(readFileSync(this.#recordPath, 'utf8'))
      return { ...rest, others: new Map(Object.entries(others)) }
    } catch {
      // Nothing is known then, and the site file stays as it is.
      return { others: new Map() }
    }
  }

  /** Leaves out what belonged to packages that are deleted. It may hold what only the station's owner may read. */
  #writeRecord({ others, ...rest }: SiteRecord): void {
    const stored = this.#packages()
    const kept = [...others].filter(([file]) => stored.includes(file))
    writePrivateFile(this.#recordPath, JSON.stringify({ ...rest, others: Object.fromEntries(kept) }))
  }
}
