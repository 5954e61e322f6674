import {
  fullNumber,
  type Project,
  projectLanguages,
  resolveLocalizedText,
  type TextStyle,
} from '@zelmora/project-schema'
import { fmtValue } from '../../values/value-format.ts'
import type { WidgetCtx } from '../../widget-context.ts'
import { designPreview } from './preview.ts'

export function activeLocale(project: Project): string {
  return project.settings.locale || projectLanguages(project)[0] || 'en'
}

/** The text in the language, where it names one of the project's strings; any other text as it is. */
export function localize(project: Project, text: unknown, locale = activeLocale(project)): string {
  return String(resolveLocalizedText(project, text, locale) ?? '')
}

/** A text property as the operator reads it. */
export function L({ project, locale }: Pick<WidgetCtx, 'project' | 'locale'>, text: unknown, fallback = '') {
  return localize(project, text ?? fallback, locale)
}

/** What a text shows: the bound value without units, else its label. */
export function shownText(ctx: WidgetCtx, labelSource: unknown): string {
  const label = typeof labelSource === 'number' ? fullNumber(labelSource, ctx.locale) : L(ctx, labelSource)
  if (ctx.mode === 'design') {
    const { value, valueSet, explicit } = designPreview(ctx, 'text')
    return explicit || valueSet ? String(value ?? '') : label
  }
  if (!ctx.el.bindings.text) return label
  return fmtValue(ctx.b.text, ctx.tag(ctx.bTag.text), undefined, undefined, ctx.locale, { units: '' })
}

export function textFlow(
  { wrap, overflow }: Readonly<Record<string, unknown>>,
  text: Pick<TextStyle, 'truncate' | 'maxLines'> = {},
): { wrap: boolean; ellipsis: boolean } {
  const wraps = typeof wrap === 'boolean' ? wrap : text.truncate === false || text.maxLines !== undefined
  return { wrap: wraps, ellipsis: overflow === 'ellipsis' || (overflow !== 'clip' && !wraps) }
}

/** A property as text without blanks around it. */
export function trimmedText(value: unknown): string {
  return String(value ?? '').trim()
}
