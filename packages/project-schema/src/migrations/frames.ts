/*
 * Renames panels to frames and fills in a boolean `clip`, for elements and for changes to a
 * master's child. Both paths end in withClip, which keeps a boolean that is already there.
 */
import { isRecord, recordOf } from '@zelmora/basics'
import { rewriteElements } from './rewrite-elements.ts'
import { type JsonRecord, withChanges } from './untyped-document.ts'

const FRAME_TYPES: unknown[] = ['core.panel', 'core.frame']

/** To 1.16: panels are frames, and every frame says whether it clips its content. */
export function migrate25to26(project: JsonRecord): JsonRecord {
  return rewriteElements(project, { element: withFrameClip, override: frameOverride })
}

function withFrameClip(element: JsonRecord): JsonRecord {
  if (!FRAME_TYPES.includes(element.type)) return element
  return withChanges(element, { type: 'core.frame', style: withClip(recordOf(element.style)) })
}

function frameOverride(override: JsonRecord, masterChild: JsonRecord): JsonRecord {
  const { style } = override
  // An override without a style is left alone and so states no clipping of its own.
  if (!FRAME_TYPES.includes(masterChild.type) || !isRecord(style)) return override
  // Running the child's style through withClip gives the value that the child itself gets from
  // this migration.
  const { clip } = withClip(recordOf(masterChild.style))
  return withChanges(override, { style: withClip(style, clip) })
}

function withClip(style: JsonRecord, clip: unknown = true): JsonRecord {
  return typeof style.clip === 'boolean' ? style : withChanges(style, { clip })
}
