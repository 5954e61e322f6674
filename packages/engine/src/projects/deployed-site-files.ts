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
import {
  DEPLOYMENTS_DIR,
  moveDurably,
  replaceDurably,
  syncFolder,
  writePrivateFile,
} from '@zelmora/basics/node'
import type { SiteFileChange } from '@zelmora/plugin-api'
import { noSiteConfig, type Project, SITE_FILE, type SiteConfig } from '@zelmora/project-schema'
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

/**
 * The file in which this record is kept. It lies with the packages and not in the runtime database, since an older copy
 * of that may be restored.
 */
const RECORD_FILE = 'site-files.json'

interface SiteRecord {
  /** The site file as the station wrote it last. If the file differs from this, somebody has changed it. */
  written?: SiteText | undefined
  /**
   * Site files that somebody had edited before the station replaced them, each with what the station had written there.
   * They may come back with their packages.
   */
  edited?: readonly (readonly [text: string, written: SiteText])[] | undefined
  /** By package, the site file with which the package ran, where it is not the present one. */
  others: ReadonlyMap<string, SiteText>
  /** The site file that the station was told to read, once it has read it. */
  named?: string | undefined
}

interface SiteReturn {
  /** The site file with which the package ran. */
  text: SiteText
  /** What somebody has done to the site file, which then stays so. */
  change: SiteFileChange | undefined
}

/** The folder with the previous site files, for people to go back to. */
const SITE_BACKUPS_DIR = 'site-backups'

/**
 * Keeps the site file that belongs to the running project. Whenever the station replaces it, the text before is kept
 * for the packages that ran with it, and comes back with them. A return does not replace a site file that somebody has
 * changed since.
 */
export class DeployedSiteFiles {
  /**
   * The site file that the next load reads. One that exists is read before the one that came with the running project.
   */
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
        // The record could not be written: the next load tries again.
      }
    }
    return site
  }

  /** The site's values without what somebody has corrected, also before a rollback has brought it back. */
  readUncorrected(project: Pick<Project, 'variables'>): SiteConfig {
    return this.#parse(uncorrected(this.#readRecord()), project)
  }

  #changeSinceWritten(): SiteFileChange | undefined {
    const { written = null } = this.#readRecord()
    const current = this.#current()
    if (current === written) return undefined
    return current === null ? 'deleted' : 'edited'
  }

  /** What somebody has done to the site file, so that a return to the package leaves it as it is. */
  keptChange(file: string): SiteFileChange | undefined {
    return this.#current() === this.#readRecord().others.get(file) ? undefined : this.#changeSinceWritten()
  }

  /**
   * What a return to the package does to the site file; `undefined` when the station has not replaced the file since.
   */
  returnOf(file: string): SiteReturn | undefined {
    const text = this.#readRecord().others.get(file)
    return text === undefined ? undefined : { text, change: this.keptChange(file) }
  }

  /** The site's values with which the package would run now. */
  readReturn(file: string, project: Project): SiteConfig {
    const back = this.returnOf(file)
    if (!back || back.change) return this.read(project)
    return this.#parse(back.text, project)
  }

  #parse(text: SiteText, project: Pick<Project, 'variables'>): SiteConfig {
    return text === null ? noSiteConfig(project) : parseSiteText(text, project, this.path)
  }

  /** Writes the site file with which the package ran. Where that fails, the present one stays. */
  bringBack(file: string): SiteReturn | undefined {
    const back = this.returnOf(file)
    if (back?.change) {
      const record = this.#readRecord()
      this.#writeRecord({ ...record, others: new Map([...record.others].filter(([name]) => name !== file)) })
    } else if (back) this.replace(back.text)
    return back
  }

  /** The files to which `bringBack` writes. */
  replacedByReturn(file: string): ReplacedFile[] {
    const back = this.returnOf(file)
    if (!back) return []
    return back.change ? [{ path: this.#recordPath }] : this.replacedBy(back.text)
  }

  /** The files to which `replace` writes. */
  replacedBy(text: SiteText): ReplacedFile[] {
    return [{ path: this.path, text }, { path: this.#recordPath }]
  }

  /** Replaces the site file. This may be interrupted at any point, and done again. */
  replace(text: SiteText): void {
    const record = this.#readRecord()
    const current = this.#current()
    let { edited = [], others } = record
    if (current !== text) {
      others = new Map([...this.#packages().map((file) => [file, current] as const), ...others])
      if (current !== null && this.#changeSinceWritten()) edited = [...edited, [current, uncorrected(record)]]
      this.#writeRecord({ ...record, edited, others })
      this.#write(text)
    }
    const back = new Set([text, ...others.values()])
    this.#writeRecord({
      written: text,
      edited: edited.filter(([one]) => back.has(one)),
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
    // The temporary file is private from the start: at no moment may more people read it than the file before.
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
      const { edited = [], others, ...rest } = JSON.parse(readFileSync(this.#recordPath, 'utf8'))
      // Earlier versions have noted only the edited text: all of it counts as corrected.
      const pairs = edited.map((one: unknown) => (typeof one === 'string' ? [one, null] : one))
      return { ...rest, edited: pairs, others: new Map(Object.entries(others)) }
    } catch {
      // Without the record nothing is known of site files, and the present one stays as it is.
      return { others: new Map() }
    }
  }

  /** Leaves out the site files of packages that were deleted. The record is private, since site files may be. */
  #writeRecord({ others, ...rest }: SiteRecord): void {
    const stored = this.#packages()
    const kept = [...others].filter(([file]) => stored.includes(file))
    writePrivateFile(this.#recordPath, JSON.stringify({ ...rest, others: Object.fromEntries(kept) }))
  }
}

function uncorrected({ edited = [], written = null }: SiteRecord): SiteText {
  const before = edited.find(([text]) => text === written)
  return before ? before[1] : written
}
