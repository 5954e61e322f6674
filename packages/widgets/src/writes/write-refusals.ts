import type { SessionInfo, Vqt } from '@zelmora/plugin-api'
import {
  computedTagProblem,
  type Element,
  meaningProblem,
  type OperatorRights,
  operatorRightsRefusal,
  type Permission,
  type Project,
  type Tag,
  type TagMeaning,
} from '@zelmora/project-schema'
import type { WidgetCtx } from '../widget-context.ts'

/**
 * Why an operator may not write. The engine decides at each write; the window asks the same rules first, so that nobody
 * has to wait for a refusal.
 */
export interface WriteRefusal {
  code: 'not_found' | 'read_only' | 'not_permitted' | 'bad_quality'
  /** The heading of the message. */
  title: string
  error: string
}

export const NOT_PERMITTED = 'Not permitted'
export const OPERATOR_LOGIN = 'Log in with an operator account to control equipment.'

type RefusedElement = Pick<Element, 'permission'>

/** Why the operator may not write the tag. Without a value, only the tag and the rights are checked. */
export function tagWriteRefusal(
  name: string,
  tag: Tag | undefined,
  rights: OperatorRights,
  element?: RefusedElement,
  value?: Vqt,
): WriteRefusal | undefined {
  if (!tag) return refusal('not_found', `Unknown tag ${name}`)
  const computed = computedTagProblem({ name, source: tag.source })
  if (computed) return refusal('read_only', computed)
  if (tag.access !== 'RW') return refusal('read_only', `${name} is read-only`)
  const missingRight = operatorRightsRefusal(tag, rights, element?.permission)
  return missingRight ? refusal('not_permitted', missingRight.error) : qualityRefusal(name, value)
}

function refusal(code: WriteRefusal['code'], error: string): WriteRefusal {
  return { code, title: NOT_PERMITTED, error }
}

export function operatorLoginRefusal(error = OPERATOR_LOGIN): WriteRefusal {
  return refusal('not_permitted', error)
}

export function elementRefusal(
  { permission }: RefusedElement,
  permissions: ReadonlySet<Permission>,
): WriteRefusal | undefined {
  if (!permission || permissions.has(permission)) return undefined
  return refusal('not_permitted', `Permission "${permission}" required`)
}

function qualityRefusal(name: string, vqt: Vqt | undefined): WriteRefusal | undefined {
  if (vqt?.q !== 'bad') return undefined
  const detail = vqt.sub ? ` (${vqt.sub})` : ''
  const error = `${name}: the current value is bad${detail}; an operator write needs a good value`
  return { code: 'bad_quality', title: 'Value not good', error }
}

export function sessionRights(session: SessionInfo | null | undefined): OperatorRights {
  const perms = new Set(session?.permissions)
  return session?.areas ? { perms, areas: new Set(session.areas) } : { perms }
}

/**
 * Why an entry is refused because its tag has changed. `project` is the one that is shown, in one language. For an
 * entry that was begun in another language, only the engine can tell.
 */
export function changedMeaning(project: Project, name: string, then: TagMeaning): string | undefined {
  return then.language === project.settings.locale ? meaningProblem(project, name, then) : undefined
}

/** Why a write by a widget itself would be refused. */
export function ctxWriteRefusal(context: WidgetCtx, name: string | undefined): WriteRefusal | undefined {
  const { mode, canOperate, client, bTag, b, el } = context
  if (mode !== 'live' || !name || !canOperate) return operatorLoginRefusal()
  const key = Object.keys(bTag).find((bound) => bTag[bound] === name)
  const value = (key === undefined ? undefined : b[key]) ?? client?.values.get(name)
  if (!client?.session) return qualityRefusal(name, value)
  return tagWriteRefusal(name, context.tag(name), sessionRights(client.session), el, value)
}

export function mayWrite(context: WidgetCtx, name: string | undefined): boolean {
  return !ctxWriteRefusal(context, name)
}
