import { messageOf } from '@zelmora/basics'
import type { TagValue, Vqt } from '@zelmora/plugin-api'
import {
  type ConfirmMode,
  coerce,
  computedTagProblem,
  DRIVER_INFO,
  effectiveConfirm,
  meaningProblem,
  operatorRightsRefusal,
  type Permission,
  type ResolvedElement,
  type Tag,
  tagRefsOf,
  templateNames,
  writeRefusedByRisk,
} from '@zelmora/project-schema'
import type { Clock } from '../base/clock.ts'
import { clip } from '../base/text.ts'
import type { EngineOptions } from '../engine-options.ts'
import type { ProjectState } from '../projects/project-state.ts'
import type { RenderedElements } from '../screens/rendered-elements.ts'
import type { TagDB } from '../tags/tag-database.ts'
import { heldValue, scaleToRaw } from '../tags/value-conversion.ts'
import { lateCommandRefusal } from './command-age.ts'
import type { ConfirmTokens } from './confirmation-tokens.ts'
import { type WriteAuthority, type WriteAuthorityParts, writeAuthority } from './write-authority.ts'
import type { WriteRefusal, WriteRequest, WriteSource } from './write-request.ts'

/** A device value counts as stale after so many polls of its connection, and never before the floor. */
const STALE_POLLS = 3
const STALE_FLOOR_MS = 2000

/** Every client that watches the tag gets the whole text. */
const LONGEST_TEXT = 100_000

export interface WriteChecksParts extends WriteAuthorityParts {
  options: Pick<EngineOptions, 'previewMode' | 'confirmStaleMs'>
  clock: Clock
  state: Pick<ProjectState, 'project' | 'running'>
  tags: Pick<TagDB, 'get' | 'definition' | 'arrivedAt'>
  screens: Pick<RenderedElements, 'resolvedElement' | 'tableRowsOf'>
  tokens: Pick<ConfirmTokens, 'refusalOf'>
}

export interface AcceptedWrite {
  refusal?: undefined
  tag: Tag
  /** In engineering units and the tag's data type. */
  v: TagValue
  /** The value for the device; the same as `v` for a memory tag. */
  raw: TagValue
  old: TagValue
  /** The operator's confirmation was verified. */
  confirmed: boolean
  mode: ConfirmMode
}

export interface RefusedWrite {
  refusal: WriteRefusal
  /** Absent for a tag that does not exist. */
  old?: TagValue | undefined
}

/**
 * What a write is checked for. "issuing": a confirmation for it is about to be issued. "release": it ends a held
 * output, and neither a missing right nor a bad value may keep an output on.
 */
type CheckPurpose = 'write' | 'issuing' | 'release'

/** Decides whether a write may be done now. Checking changes nothing and leaves no audit row. */
export class WriteChecks {
  readonly #parts: WriteChecksParts

  constructor(parts: WriteChecksParts) {
    this.#parts = parts
  }

  checkWrite(request: WriteRequest, purpose: CheckPurpose = 'write'): AcceptedWrite | RefusedWrite {
    const { tag: name, source } = request
    const tag = this.#parts.tags.definition(name)
    const current = this.#parts.tags.get(name)
    if (!tag || !current) return { refusal: { code: 'not_found', error: `Unknown tag ${clip(name)}` } }
    const refused = (refusal: WriteRefusal): RefusedWrite => ({ refusal, old: current.v })

    const late = lateCommandRefusal(this.#parts.clock, request)
    if (late) return refused(late)
    const computed = computedTagProblem(tag)
    if (computed) return refused({ code: 'read_only', error: computed })
    const authority: WriteAuthority | WriteRefusal =
      purpose === 'release' ? { kind: 'release' } : writeAuthority(this.#parts, request)
    if ('code' in authority) return refused(authority)
    const element = source.kind === 'ui' ? this.widgetOf(source, name) : undefined
    const notAllowed =
      accessRefusal(tag, authority, source) ?? rightsRefusal(tag, authority, element?.permission)
    if (notAllowed) return refused(notAllowed)

    const { project } = this.#parts.state
    const { meaning } = request
    const changed =
      project && meaning && authority.kind !== 'release' && meaningProblem(project, name, meaning)
    if (changed) return refused({ code: 'changed', error: changed })
    const converted = convertedValue(tag, request)
    if ('code' in converted) return refused(converted)

    const mode = effectiveConfirm(project ?? {}, tag, element)
    const write = { ...converted, tag, old: current.v, mode }
    const byOperator = authority.kind === 'session' && (source.kind === 'ui' || source.kind === 'alarm')
    if (!byOperator) return { ...write, confirmed: false }

    const notConfirmable =
      this.#currentValueRefusal(tag, current, mode) ??
      (purpose === 'issuing' ? undefined : this.#confirmationRefusal(request, write))
    if (notConfirmable) return refused(notConfirmable)
    return { ...write, confirmed: purpose !== 'issuing' && request.confirm !== undefined }
  }

  /**
   * The element that a screen write names. It counts only when it refers to the tag: no client borrows the settings of
   * another element for a tag of its choice.
   */
  widgetOf({ screenId, elementId }: WriteSource, tag: string): ResolvedElement | undefined {
    if (!screenId || !elementId) return undefined
    const { screens } = this.#parts
    const element = screens.resolvedElement(screenId, elementId)
    if (!element) return undefined
    const refersToTag = tagRefsOf([element]).some((ref) => ref === tag || hasOpenParameter(ref))
    return refersToTag || screens.tableRowsOf(element).has(tag) ? element : undefined
  }

  /** How old the value may be when an operator confirms a write to it; `undefined` for any age. */
  staleLimitMs({ source }: Tag): number | undefined {
    if (source.type !== 'device') return undefined
    const { options, state } = this.#parts
    const connections = (state.running ?? state.project)?.connections
    const connection = connections?.find(({ id }) => id === source.connectionId)
    if (!connection || !DRIVER_INFO[connection.driver].isPolled) return undefined
    return options.confirmStaleMs ?? Math.max(STALE_POLLS * connection.pollMs, STALE_FLOOR_MS)
  }

  /** Time since the driver last delivered the tag's value, changed or not. */
  valueAgeMs(tag: string): number {
    const { clock, tags } = this.#parts
    const arrivedAt = tags.arrivedAt(tag)
    const age =
      arrivedAt === undefined ? clock.now() - (tags.get(tag)?.ts ?? 0) : clock.monotonic() - arrivedAt
    return Math.max(0, age)
  }

  #currentValueRefusal(tag: Tag, { q, sub }: Vqt, mode: ConfirmMode): WriteRefusal | undefined {
    const badQuality = (need: string): WriteRefusal => ({
      code: 'bad_quality',
      error: `${tag.name}: the current value is ${q}${sub ? ` (${sub})` : ''}; ${need} needs a good value`,
    })
    if (q === 'bad') return badQuality('an operator write')
    if (mode === 'none') return undefined
    if (q !== 'good') return badQuality('a confirmed write')

    const limit = this.staleLimitMs(tag)
    const age = this.valueAgeMs(tag.name)
    if (limit === undefined || age <= limit) return undefined
    const seconds = (ms: number) => (ms / 1000).toFixed(1)
    return {
      code: 'stale',
      error:
        `${tag.name}: the value is ${seconds(age)} s old (limit ${seconds(limit)} s); ` +
        'wait for fresh data and confirm again',
    }
  }

  /** A confirmation that comes with a write is checked even where none is needed. */
  #confirmationRefusal(
    { actor, confirm }: WriteRequest,
    { tag, v, old, mode }: Pick<AcceptedWrite, 'tag' | 'v' | 'old' | 'mode'>,
  ): WriteRefusal | undefined {
    if (!confirm) {
      if (mode === 'none') return undefined
      const when = mode === 'onRelease' ? 'on release' : 'after entry'
      return { code: 'confirm_required', error: `${tag.name} needs a confirmation (${when})` }
    }
    return this.#parts.tokens.refusalOf(confirm.token, {
      sessionId: actor.sessionId!,
      user: actor.user,
      tag: tag.name,
      value: v,
      expectedOld: confirm.expectedOld,
      current: old,
      deadband: tag.deadband,
    })
  }
}

function accessRefusal(tag: Tag, authority: WriteAuthority, source: WriteSource): WriteRefusal | undefined {
  // The station can always switch off what it has switched on, also where the present project only reads the tag.
  if (tag.access === 'RW' || authority.kind === 'release') return undefined
  // Scripts keep results in memory tags that operators only read.
  const byProject = authority.kind === 'engine' || source.kind === 'script'
  if (tag.source.type === 'memory' && byProject) return undefined
  return { code: 'read_only', error: `${tag.name} is read-only` }
}

function rightsRefusal(
  tag: Tag,
  authority: WriteAuthority,
  elementPermission: Permission | undefined,
): WriteRefusal | undefined {
  if (authority.kind !== 'session') return undefined
  if (writeRefusedByRisk(tag)) {
    return { code: 'forbidden', error: `${tag.name} is a monitor tag: operator writes are refused` }
  }
  return operatorRightsRefusal(tag, authority, elementPermission)
}

/** What is written for the value, or why the tag cannot take it. */
export function convertedValue(
  tag: Tag,
  { value, finishes, source }: Pick<WriteRequest, 'value' | 'finishes' | 'source'>,
): Pick<AcceptedWrite, 'v' | 'raw'> | WriteRefusal {
  const refused = (code: WriteRefusal['code'], reason: string): WriteRefusal => ({
    code,
    error: `${tag.name}: ${reason}`,
  })
  const empty = refused('invalid', 'an empty value cannot be written')

  if (value === null || value === undefined) return empty
  if (typeof value === 'number' && !Number.isFinite(value)) {
    return refused('invalid', `${value} is not a finite number`)
  }
  if (typeof value === 'object') return refused('invalid', 'only scalar values can be written')
  let v: TagValue
  try {
    v = coerce(tag, value)
  } catch (error) {
    return refused('invalid', messageOf(error))
  }
  if (v === null) return empty
  if (typeof v === 'string' && v.length > LONGEST_TEXT) {
    return refused('limit', `a text of ${v.length} characters is longer than ${LONGEST_TEXT}`)
  }

  // A deploy may have set other limits since an element has begun what this ends.
  const hasLimits = source.kind !== 'sim' && !(finishes && source.kind === 'ui')
  const beyond = hasLimits && beyondLimits(tag, v)
  if (beyond) return refused('limit', `${v} is ${beyond}`)
  if (tag.source.type !== 'device') return { v, raw: v }
  let raw: TagValue
  try {
    raw = scaleToRaw(tag, v)
  } catch (error) {
    return refused('limit', messageOf(error))
  }
  const held = heldValue(tag, v, raw)
  const heldBeyond = hasLimits && beyondLimits(tag, held)
  if (heldBeyond) return refused('limit', `the device can only hold ${held} for ${v}, which is ${heldBeyond}`)
  return { v: held, raw }
}

function beyondLimits({ min, max }: Tag, value: TagValue): string | undefined {
  if (typeof value !== 'number') return undefined
  if (min !== undefined && value < min) return `below the minimum ${min}`
  return max !== undefined && value > max ? `above the maximum ${max}` : undefined
}

/** Whether a tag reference has a "{name}" in it, which stands for an input that only the window has filled in. */
export function hasOpenParameter(ref: string): boolean {
  return templateNames(ref).params.length > 0
}
