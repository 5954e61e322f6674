import type { Series } from '@zelmora/plugin-api'
import type { Project, Tag } from '@zelmora/project-schema'
import { heldIndex } from '@zelmora/widgets'

const PALETTE = [
  '#6f93f5',
  '#4fb886',
  '#d9a04a',
  '#d677a8',
  '#9d8cf0',
  '#4fb1d1',
  '#c98a6b',
  '#b3a446',
] as const

const MAX_CHECKED = 8
const USUAL_PENS = 3

/** `index` is the pen's place among the selected ones. */
export function penColor(index: number): string {
  return PALETTE[index % PALETTE.length]!
}

/** The tags that the historian records, except for texts. */
export function penCandidates(project: Project | null): Tag[] {
  return project?.tags.filter(({ historian, dataType }) => historian.enabled && dataType !== 'string') ?? []
}

/** The pens of the first trend on the start screen, else the first tags with history. */
export function firstPens(project: Project | null): string[] {
  const candidates = penCandidates(project).map(({ name }) => name)
  const { screens = [], settings } = project ?? {}
  const start = screens.find(({ id }) => id === settings?.startScreen) ?? screens[0]
  const shown = start?.elements.find(({ type }) => type === 'core.trend')?.props.tags
  const pens = Array.isArray(shown) ? shown.filter((tag) => candidates.includes(tag)) : []
  return pens.length > 0 ? pens : candidates.slice(0, USUAL_PENS)
}

/** One pen too many drops the one that was checked first. */
export function withPenToggled(selection: readonly string[], tag: string): string[] {
  return selection.includes(tag)
    ? selection.filter((selected) => selected !== tag)
    : [...selection, tag].slice(-MAX_CHECKED)
}

/** What the tag held at a time in milliseconds; nothing before its first sample and after a bad one. */
export function valueAt({ ts, v }: Series, time: number): number | null {
  return v[heldIndex(ts, time)] ?? null
}
