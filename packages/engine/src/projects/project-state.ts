import type { Project, SiteConfig } from '@zelmora/project-schema'

/** The project that runs. Only the loader writes it; everyone else reads it when needed and keeps no copy. */
export interface ProjectState {
  /** The project as it was loaded: engineers read it, and after a failed load it comes back. */
  project?: Project | undefined
  /**
   * The same project with the site's variables filled in, and with the names of its own language: tags, alarms, history
   * and connections work on this one.
   */
  running?: Project | undefined
  /** SHA-256 of the package, or of the document for a preview. */
  hash?: string | undefined
  /** Milliseconds since 1970. */
  loadedAt?: number | undefined
  site: SiteConfig
}
