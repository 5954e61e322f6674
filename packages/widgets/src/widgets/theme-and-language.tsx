/*
 * Offers two controls for settings of the whole system, a button for the theme and a list for the
 * language. Both take the current state from useSystem and fall back to the context or the project
 * where that gives none. In live mode a choice goes out as a command, and the control itself keeps
 * no copy of it. Elsewhere the button only changes its own preview, and the language list takes no
 * input.
 */
import { projectLanguages } from '@zelmora/project-schema'
import { classes, Select } from '@zelmora/ui'
import { LanguagesIcon, SunMoonIcon } from 'lucide-react'
import Moon from 'lucide-react/icons/moon'
import Sun from 'lucide-react/icons/sun'
import { useState } from 'react'
import { isNarrow } from '../paint/text-style.ts'
import { useSystem } from '../system-api.ts'
import type { WidgetCtx } from '../widget-context.ts'
import type { WidgetDef } from './shared/definition.ts'
import { ControlBox } from './shared/frames.tsx'
import { L } from './shared/texts.ts'
import './theme-and-language.css'

export const themeToggle: WidgetDef = {
  type: 'core.themeToggle',
  name: 'Theme toggle',
  category: 'Controls',
  icon: SunMoonIcon,
  size: [120, 40],
  scaleWithBox: true,
  description: 'Sets light or dark, or toggles. The label is visible, including on the design canvas.',
  props: [
    {
      key: 'mode',
      label: 'Action',
      kind: 'select',
      default: 'toggle',
      options: [
        { value: 'toggle', label: 'Toggle' },
        { value: 'light', label: 'Light' },
        { value: 'dark', label: 'Dark' },
      ],
    },
    { key: 'label', label: 'Label', kind: 'text', default: '' },
  ],
  binds: [],
  render: ThemeToggle,
}

type Theme = 'light' | 'dark'
type ThemeChoice = Theme | 'toggle'

const THEME_LABELS: Readonly<Record<ThemeChoice, string>> = { light: 'Light', dark: 'Dark', toggle: 'Theme' }

/**
 * A missing or unknown setting counts as toggle.
 */
function themeChoice(raw: unknown): ThemeChoice {
  return raw === 'light' || raw === 'dark' ? raw : 'toggle'
}

/**
 * Serves the preview only. In live mode the choice itself is sent, "toggle" included, and the
 * receiver works out the next theme.
 */
function nextShownTheme(choice: ThemeChoice, shown: Theme): Theme {
  if (choice !== 'toggle') return choice
  return shown === 'dark' ? 'light' : 'dark'
}

function ThemeToggle(ctx: WidgetCtx) {
  const system = useSystem()
  /** The theme that the button shows on the editor's canvas, where it changes nothing else. */
  const [previewed, setPreviewed] = useState<Theme>()
  const choice = themeChoice(ctx.el.props.mode)
  // Whatever is not "light" counts as dark, so shown is always one of the two.
  const current = (system?.theme ?? ctx.project.settings.theme) === 'light' ? 'light' : 'dark'
  // The preview counts only for a toggle; until the first press it is undefined and the current
  // theme shows.
  const shown = choice === 'toggle' ? (previewed ?? current) : choice
  // A label of nothing but spaces falls back to the standard one, so the button never stands
  // without a name.
  const label = L(ctx, ctx.el.props.label).trim() || THEME_LABELS[choice]
  const title = choice === 'toggle' ? `${label}. Toggles the theme` : `${label}. Sets the ${choice} theme`
  // The icon shows where a press leads, not what is now: a toggle shows the sun while the theme is
  // dark.
  const isSun = choice === 'light' || (choice === 'toggle' && shown === 'dark')
  const Icon = isSun ? Sun : Moon
  const press = () => {
    if (ctx.mode === 'live') system?.run({ type: 'setTheme', theme: choice })
    else setPreviewed(nextShownTheme(choice, shown))
  }
  return (
    <ControlBox>
      <button
        type="button"
        className="hmi-theme"
        data-theme={shown}
        title={title}
        aria-label={title}
        onClick={press}
      >
        <Icon aria-hidden size={18} strokeWidth={1.5} />
        <span>{label}</span>
      </button>
    </ControlBox>
  )
}

export const langSwitch: WidgetDef = {
  type: 'core.langSwitch',
  name: 'Language switch',
  category: 'Controls',
  icon: LanguagesIcon,
  size: [140, 40],
  scaleWithBox: true,
  description: 'Lists project languages by name (setLocale). Text using string:<id> updates.',
  props: [],
  binds: [],
  render: LanguageSwitch,
}

function LanguageSwitch(ctx: WidgetCtx) {
  const system = useSystem()
  const project = system?.project ?? ctx.project
  const isLive = ctx.mode === 'live'
  const languages = projectLanguages(project)
  const current = system?.locale ?? ctx.locale ?? project.settings.locale
  // The list needs a value that is among its options, so an unknown locale selects the first
  // language. This relies on projectLanguages giving at least one.
  const selected = languages.find((language) => language === current) ?? languages[0]!
  const choose = (locale: string) => {
    if (system) system.run({ type: 'setLocale', locale })
    else ctx.run([{ type: 'setLocale', locale }])
  }
  // Outside live mode, inert keeps clicks and focus away without the look of a disabled list. In
  // live mode a list with a single language is disabled, as there is nothing to choose.
  return (
    <ControlBox>
      <div className={classes('hmi-language', isNarrow(ctx, 5, 12) && 'narrow')} inert={!isLive}>
        <LanguagesIcon aria-hidden size={16} strokeWidth={1.75} />
        <Select
          aria-label="Language"
          value={selected}
          options={languages.map((value) => ({ value, label: languageLabel(value) }))}
          disabled={isLive && languages.length < 2}
          onChange={choose}
        />
      </div>
    </ControlBox>
  )
}

/** The name of a language in that language; the code itself where the platform knows none. */
function languageLabel(code: string): string {
  const language = code.trim()
  // Tries the language's own name, then the English one, then the code. So "fr" gives "français",
  // which the next line turns into "Français".
  const name = [language, 'en'].map((locale) => languageName(language, locale)).find(Boolean) ?? language
  return upperFirst(name, language)
}

function languageName(language: string, locale: string): string | undefined {
  try {
    // Where it knows no name, Intl answers with the code itself, perhaps in other letter case, so
    // such an answer counts as none. A malformed code throws, which counts as none as well.
    const name = new Intl.DisplayNames([locale], { type: 'language' }).of(language)
    return name?.toLowerCase() === language.toLowerCase() ? undefined : name
  } catch {
    return undefined
  }
}

function upperFirst(text: string, locale: string): string {
  // Destructuring takes a whole code point, so a character of two UTF-16 units is not split. The
  // locale matters for the capital: a Turkish "i" becomes "İ". A code that is no valid locale
  // throws, and the text stays as it is.
  const [first = ''] = text
  try {
    return first.toLocaleUpperCase(locale) + text.slice(first.length)
  } catch {
    return text
  }
}
