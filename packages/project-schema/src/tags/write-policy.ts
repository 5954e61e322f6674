import { typesWith } from '../elements/element-types.ts'
import type { Element } from '../records/elements.ts'
import type { Project } from '../records/project.ts'
import { coversArea } from '../records/roles.ts'
import type { ConfirmMode, RiskClass, Tag } from '../records/tags.ts'
import type { Permission } from '../records/vocabulary.ts'
import { isSystemTag } from './tag-patterns.ts'

/**
 * Whether an operator may write a tag, and whether the write has to be confirmed. The engine decides by these rules
 * when it writes, and the window asks them first, so that an operator is told before the attempt.
 */

/** The members of a tag that the rules read. */
type WrittenTag = Partial<
  Pick<Tag, 'name' | 'dataType' | 'area' | 'riskClass' | 'confirmMode' | 'confirmWrite'>
>

/** Empty while no project is loaded. */
type PolicyProject = { settings?: Pick<Project['settings'], 'writePolicy'> }

export interface OperatorRights {
  perms: ReadonlySet<Permission>
  /** Plant areas, "*" for every one. Without a set, areas are not checked. */
  areas?: ReadonlySet<string> | undefined
}

interface RightsRefusal {
  code: 'forbidden'
  error: string
}

interface ConfirmDecision {
  mode: ConfirmMode
  /** Whose setting has decided on the mode. */
  layer: 'widget' | 'tag' | 'policy'
}

/** A write to a critical tag from one of these widgets is confirmed when the operator lets go. */
const RELEASE_CONFIRM_WIDGETS: readonly string[] = typesWith('confirmOnRelease')

function writePolicyMode(project: PolicyProject): 'none' | 'riskClasses' | 'custom' {
  return project.settings?.writePolicy?.mode ?? 'none'
}

/** The tag's own confirmation mode, if it has one: "none" is one, too. */
export function tagConfirmMode(tag: WrittenTag): ConfirmMode | undefined {
  return tag.confirmMode ?? (tag.confirmWrite ? 'afterEntry' : undefined)
}

function riskClassDefault(riskClass: RiskClass | undefined, widgetType?: string): ConfirmMode {
  if (riskClass !== 'critical') return 'none'
  return widgetType !== undefined && RELEASE_CONFIRM_WIDGETS.includes(widgetType) ? 'onRelease' : 'afterEntry'
}

export function confirmDecision(
  project: PolicyProject,
  tag: WrittenTag,
  element?: Pick<Element, 'type' | 'confirmOverride'>,
): ConfirmDecision {
  const override = element?.confirmOverride
  if (override && override !== 'inherit') return { mode: override, layer: 'widget' }
  const ownMode = tagConfirmMode(tag)
  if (ownMode) return { mode: ownMode, layer: 'tag' }
  const byRisk = writePolicyMode(project) === 'riskClasses'
  return { mode: byRisk ? riskClassDefault(tag.riskClass, element?.type) : 'none', layer: 'policy' }
}

export function effectiveConfirm(...write: Parameters<typeof confirmDecision>): ConfirmMode {
  return confirmDecision(...write).mode
}

/** Why nobody can write the tag, whose value the engine itself makes; `undefined` for any other tag. */
export function computedTagProblem({ name, source }: Pick<Tag, 'name' | 'source'>): string | undefined {
  if (isSystemTag(name)) return `${name} is a system tag`
  return source.type === 'expression' ? `${name} is an expression tag` : undefined
}

/** A monitor tag is for looking at only. */
export function writeRefusedByRisk(tag: WrittenTag): boolean {
  return tag.riskClass === 'monitor'
}

function writePermissionFor(tag: WrittenTag): Permission {
  return tag.dataType === 'bool' ? 'operate' : 'setpoint'
}

function inWriteArea({ areas }: OperatorRights, area: string | undefined): boolean {
  return !areas || coversArea(areas, area)
}

/** Why the operator may not write the tag, or `undefined`. */
export function operatorRightsRefusal(
  tag: WrittenTag,
  rights: OperatorRights,
  elementPermission?: Permission,
): RightsRefusal | undefined {
  const tagPermission = writePermissionFor(tag)
  if (!rights.perms.has(tagPermission)) return permissionRefusal(tagPermission, tag)
  if (!inWriteArea(rights, tag.area)) {
    return { code: 'forbidden', error: `Area "${tag.area}" is not assigned to your role (${shownName(tag)})` }
  }
  if (elementPermission && !rights.perms.has(elementPermission))
    return permissionRefusal(elementPermission, tag)
  return undefined
}

function permissionRefusal(permission: Permission, tag: WrittenTag): RightsRefusal {
  return { code: 'forbidden', error: `Permission "${permission}" required to write ${shownName(tag)}` }
}

function shownName(tag: WrittenTag): string {
  return tag.name || 'tag'
}

export function isOperatorWritable(tag: Pick<Tag, 'access' | 'source'>): boolean {
  return tag.access === 'RW' && tag.source.type !== 'expression'
}

/** Under the policy "custom", the tags whose confirmation nobody has decided on yet. */
export function unsetConfirmTags(project: Pick<Project, 'settings' | 'tags'>): string[] {
  if (writePolicyMode(project) !== 'custom') return []
  return project.tags
    .filter((tag) => isOperatorWritable(tag) && !writeRefusedByRisk(tag) && !tagConfirmMode(tag))
    .map((tag) => tag.name)
}
