import { messageOf } from '@zelmora/basics'
import {
  effectiveVars,
  type ResolvedElement,
  resolveScreen,
  type Screen,
  screenById,
  screenForLookup,
  tableRowTags,
} from '@zelmora/project-schema'
import type { SystemLog } from '../base/system-log.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { TagDB } from '../tags/tag-database.ts'

interface RenderedElementsParts {
  state: Pick<ProjectState, 'project' | 'site'>
  tags: Pick<TagDB, 'list'>
  log: Pick<SystemLog, 'log'>
}

type ElementMap = ReadonlyMap<string, ResolvedElement>

/** So many elements are remembered for all screens together. Each takes some hundred bytes. */
const MOST_ELEMENTS = 200_000
const NO_ROWS: ReadonlySet<string> = new Set()

/**
 * Finds elements by the ids that they have on a drawn screen ("<instance>/<child>", "<instance>#hit"). Clients use
 * these ids to name the element whose settings apply to a write or a query.
 */
export class RenderedElements {
  readonly #parts: RenderedElementsParts
  readonly #screens = new Map<string, ElementMap>()
  #elementCount = 0
  readonly #tableRows = new WeakMap<ResolvedElement, ReadonlySet<string>>()

  constructor(parts: RenderedElementsParts) {
    this.#parts = parts
  }

  resolvedScreen(screenId: string): ElementMap | undefined {
    const screen = screenById(this.#parts.state.project?.screens, screenId)
    if (!screen) return undefined
    const known = this.#screens.get(screenId)
    if (known) return known
    const elements = this.#resolve(screen)
    if (this.#elementCount + elements.size > MOST_ELEMENTS) this.clear()
    this.#elementCount += elements.size
    this.#screens.set(screenId, elements)
    return elements
  }

  resolvedElement(screenId: string, elementId: string): ResolvedElement | undefined {
    return this.resolvedScreen(screenId)?.get(elementId)
  }

  /** The tags that a tag table shows as rows; empty for any other element. */
  tableRowsOf(element: ResolvedElement): ReadonlySet<string> {
    if (element.type !== 'core.table') return NO_ROWS
    let rows = this.#tableRows.get(element)
    if (!rows) {
      const names = this.#parts.tags.list().map(({ name }) => name)
      rows = new Set(tableRowTags(element.props, names))
      this.#tableRows.set(element, rows)
    }
    return rows
  }

  /** Forgets all screens: another project, or other site values, draw other elements. */
  clear(): void {
    this.#screens.clear()
    this.#elementCount = 0
  }

  #resolve(screen: Screen): ElementMap {
    const { project, site } = this.#parts.state
    if (!project) return new Map()
    try {
      const elements = resolveScreen(project, screenForLookup(screen), { vars: effectiveVars(project, site) })
      return new Map(elements.map((element) => [element.id, element]))
    } catch (error) {
      const cause = messageOf(error)
      this.#parts.log.log(
        'warn',
        `screen ${screen.id}: elements could not be resolved for write checks: ${cause}`,
      )
      return new Map()
    }
  }
}
