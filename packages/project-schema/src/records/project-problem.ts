/** One finding about a project or a file that belongs to it. An error makes a package undeployable. */
export interface ProjectProblem {
  severity: 'error' | 'warning'
  /** Keys and list indexes from the document's root, joined by "."; empty for the document as a whole. */
  path: string
  message: string
}
