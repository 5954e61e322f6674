import type { Project, SiteConfig } from '@zelmora/project-schema'

/** The project that runs. Only the loader writes it; everyone else reads it when needed and keeps no copy. */
export interface ProjectState {
  /** As it was handed to the load: what engineers read and what a failed load restores. */
  project?: Project | undefined
  /**
   * The same with the site's variables filled in, and named in the project's own language: what tags, alarms, history and
   * connections work on.
   */
  running?: Project | undefined
  /** SHA-256 of the package, or of the document for a preview. */
  hash?: string | undefined
  /** Milliseconds since 1970. */
  loadedAt?: number | undefined
  site: SiteConfig
}
