/*
 * Holds the preset colour schemes and the roles that each of them must colour for the light and
 * the dark theme. One table of roles is the source for the role type, the ordered role list and
 * the pairs of state slot and role. While the module loads, palette() turns each preset's light
 * and dark pairs into one record per theme, reading the role list as it goes, so that list has to
 * be initialised before PALETTES. The detection code uses the same tables to link state colours to
 * tokens and to recognise a project's preset.
 */
import type { StateColors } from '../records/styles-and-assets.ts'

/** The preset colour schemes. A project carries the one it uses as ordinary style tokens, named after the roles. */

export const PALETTE_THEMES = ['light', 'dark'] as const
/**
 * Palette.tokens needs an entry for each member, so a further theme does not compile until
 * palette() supplies its colours. Detection would then also demand links and colours for it.
 */
export type PaletteTheme = (typeof PALETTE_THEMES)[number]

/**
 * The shape that each entry of the role table is checked against. A role without a slot still is a
 * colour token that every preset must supply, but no state colour links to it.
 */
interface RoleInfo {
  label: string
  hint: string
  /** The state colour that the role fills. */
  slot?: keyof StateColors
}

/**
 * The keys double as the names of a project's colour tokens: detection looks for a token of
 * exactly that name, so after renaming a key, projects with the old name no longer match by their
 * colours. "satisfies" checks the entries but keeps the literal keys, from which PaletteRole is
 * made; a plain Record<string, RoleInfo> annotation would widen that type to string.
 */
const PALETTE_ROLE_INFO = {
  background: { label: 'Background', hint: 'Screen background', slot: 'background' },
  surface: { label: 'Surface', hint: 'Cards and widget bodies', slot: 'surface' },
  panel: { label: 'Panel', hint: 'Raised panels', slot: 'panel' },
  border: { label: 'Border', hint: 'Outlines and dividers', slot: 'border' },
  text: { label: 'Text', hint: 'Labels and headings', slot: 'text' },
  textMuted: { label: 'Muted text', hint: 'Units, captions, secondary text', slot: 'textMuted' },
  value: { label: 'Value', hint: 'Live numbers', slot: 'value' },
  accent: { label: 'Accent', hint: 'Buttons, selection, highlights', slot: 'accent' },
  onAccent: { label: 'On accent', hint: 'Text and icons on the accent colour' },
  running: { label: 'Running', hint: 'Equipment on', slot: 'running' },
  stopped: { label: 'Stopped', hint: 'Equipment off', slot: 'stopped' },
  fault: { label: 'Fault', hint: 'Priority-1 alarm, trip', slot: 'fault' },
  warning: { label: 'Warning', hint: 'Warning, priority-3 alarm', slot: 'warning' },
  ok: { label: 'OK', hint: 'Healthy / good quality', slot: 'ok' },
  info: { label: 'Info', hint: 'Informational messages' },
} satisfies Record<string, RoleInfo>

/**
 * Since palette() takes a Record over this union, a new role does not compile until every preset
 * has a colour pair for it.
 */
type PaletteRole = keyof typeof PALETTE_ROLE_INFO
/**
 * Object.keys is typed as string[], hence the cast; it holds because the table is a literal with
 * no other keys. The order is that of the table, and both the slot pairs and the tokens follow it.
 */
export const PALETTE_ROLES = Object.keys(PALETTE_ROLE_INFO) as PaletteRole[]

/** Which role colours which state slot. */
export const PALETTE_SLOTS: readonly (readonly [slot: keyof StateColors, role: PaletteRole])[] =
  PALETTE_ROLES.flatMap((role) => {
    // The annotation is needed: the inferred types of onAccent and info have no slot property, so
    // taking it from them would not compile.
    const { slot }: RoleInfo = PALETTE_ROLE_INFO[role]
    // flatMap removes one level of arrays, so the pair sits in an outer array to stay whole, and
    // an empty array drops the role. For example, accent adds ['accent', 'accent'], while onAccent
    // adds nothing.
    return slot ? [[slot, role] as const] : []
  })

/**
 * One preset, ready for use. resolvePalette hands out the object from PALETTES itself and no copy,
 * so a caller that changed it would change the preset for everyone.
 */
export interface Palette {
  /**
   * Compared exactly, so "Ocean" does not find "ocean". It must be unique, because lookups stop at
   * the first match.
   */
  id: string
  name: string
  description: string
  /**
   * Written in lower case and without blanks: detection trims and lowercases only the project's
   * colour before comparing. A project's " #E4E5E7 " thus matches '#e4e5e7' here, but a capital
   * letter here would match nothing.
   */
  tokens: Record<PaletteTheme, Record<PaletteRole, string>>
}

/** A project without any palette draws in the colours of the first preset. */
export const DEFAULT_PALETTE_ID = 'zelmora'

/** Tried in this order when a project's palette is recognised by its colours. */
export const PALETTES: readonly Palette[] = [
  palette(
    'zelmora',
    'Zelmora',
    'The Zelmora HMI colours: calm neutral greys, one blue accent, colour for states and alarms.',
    {
      background: ['#e4e5e7', '#1d1e21'],
      surface: ['#eeeff0', '#242528'],
      panel: ['#f6f6f7', '#2b2c30'],
      border: ['#c0c1c2', '#3f4043'],
      text: ['#26282c', '#d9dadd'],
      textMuted: ['#5c5f66', '#93969d'],
      value: ['#0e0f11', '#f3f3f4'],
      accent: ['#2b63f2', '#3361e6'],
      onAccent: ['#ffffff', '#ffffff'],
      running: ['#45484e', '#cfd1d5'],
      stopped: ['#6b6e75', '#8a8d94'],
      fault: ['#e5484d', '#e5484d'],
      warning: ['#ffc53d', '#ffc53d'],
      ok: ['#30a46c', '#30a46c'],
      info: ['#2b63f2', '#6f97ff'],
    },
  ),
  palette(
    'isa101-neutral',
    'ISA-101 neutral',
    'High-performance HMI: grey equipment and backgrounds, colour only for abnormal states (fault, warning).',
    {
      background: ['#c9cbce', '#2a2c30'],
      surface: ['#d4d6d9', '#33353a'],
      panel: ['#dfe0e2', '#3c3e43'],
      border: ['#8e9196', '#5d6066'],
      text: ['#1f2124', '#e3e4e6'],
      textMuted: ['#3f4247', '#b4b7bc'],
      value: ['#000000', '#ffffff'],
      accent: ['#2f5a9e', '#7aa2e3'],
      onAccent: ['#ffffff', '#111214'],
      running: ['#3a3d42', '#d8dadd'],
      stopped: ['#f4f5f6', '#5b5e64'],
      fault: ['#b3261e', '#e5484d'],
      warning: ['#ffc53d', '#ffc53d'],
      ok: ['#2f6b45', '#5fae7e'],
      info: ['#2f5a9e', '#7aa2e3'],
    },
  ),
  palette('slate', 'Slate', 'Cool blue-grey with an indigo accent; modern and quiet.', {
    background: ['#eef1f5', '#0f172a'],
    surface: ['#f8fafc', '#1e293b'],
    panel: ['#ffffff', '#273449'],
    border: ['#cbd5e1', '#475569'],
    text: ['#0f172a', '#e2e8f0'],
    textMuted: ['#475569', '#94a3b8'],
    value: ['#020617', '#f8fafc'],
    accent: ['#4f46e5', '#818cf8'],
    onAccent: ['#ffffff', '#0f172a'],
    running: ['#334155', '#e2e8f0'],
    stopped: ['#94a3b8', '#64748b'],
    fault: ['#dc2626', '#ef4444'],
    warning: ['#d97706', '#fbbf24'],
    ok: ['#15803d', '#4ade80'],
    info: ['#2563eb', '#60a5fa'],
  }),
  palette('ocean', 'Ocean', 'Blue-tinted surfaces for water, utilities and process plants.', {
    background: ['#e8f1f8', '#0b1c2c'],
    surface: ['#f4f9fc', '#10263a'],
    panel: ['#ffffff', '#163049'],
    border: ['#b6cde0', '#2c4a66'],
    text: ['#0b2a42', '#d6e6f3'],
    textMuted: ['#3d5a73', '#8fb0c9'],
    value: ['#04192b', '#f0f7fc'],
    accent: ['#0369a1', '#38bdf8'],
    onAccent: ['#ffffff', '#04192b'],
    running: ['#075985', '#7dd3fc'],
    stopped: ['#8aa4b8', '#4b6a84'],
    fault: ['#c62828', '#ff6b6b'],
    warning: ['#b26a00', '#ffc04d'],
    ok: ['#1b7f5a', '#4cd4a0'],
    info: ['#0277bd', '#60a5fa'],
  }),
  palette(
    'industrial',
    'Industrial',
    'Warm greys with a safety-orange accent for machines and production lines.',
    {
      background: ['#e6e4e0', '#1f1d1a'],
      surface: ['#efeeea', '#282622'],
      panel: ['#f7f6f3', '#312e2a'],
      border: ['#aaa69e', '#57534c'],
      text: ['#22201c', '#e8e5df'],
      textMuted: ['#57534c', '#a8a39a'],
      value: ['#000000', '#ffffff'],
      accent: ['#c2410c', '#fb923c'],
      onAccent: ['#ffffff', '#1f1d1a'],
      running: ['#3f3c37', '#e8e5df'],
      stopped: ['#a19d95', '#6f6a62'],
      fault: ['#b91c1c', '#f05252'],
      warning: ['#e0a100', '#f5b700'],
      ok: ['#3f7d3a', '#6cc070'],
      info: ['#1d5fa8', '#6ea8fe'],
    },
  ),
  palette('graphite', 'Graphite', 'Deep neutral graphite, near-monochrome, for low-light control rooms.', {
    background: ['#dcdde0', '#141517'],
    surface: ['#e7e8ea', '#1b1c1f'],
    panel: ['#f1f2f3', '#232427'],
    border: ['#9fa2a8', '#3a3c40'],
    text: ['#17181b', '#e4e5e7'],
    textMuted: ['#45484e', '#9a9da3'],
    value: ['#000000', '#ffffff'],
    accent: ['#3a5a8c', '#8ab4f8'],
    onAccent: ['#ffffff', '#141517'],
    running: ['#2a2c30', '#e4e5e7'],
    stopped: ['#8d9096', '#5c5f65'],
    fault: ['#c0262d', '#ff5a5f'],
    warning: ['#c88a00', '#f2b84b'],
    ok: ['#3b7a57', '#57c78a'],
    info: ['#3a5a8c', '#8ab4f8'],
  }),
  palette('high-contrast', 'High contrast', 'Maximum contrast for bright rooms and low-vision operators.', {
    background: ['#ffffff', '#000000'],
    surface: ['#ffffff', '#0a0a0a'],
    panel: ['#f0f0f0', '#161616'],
    border: ['#000000', '#ffffff'],
    text: ['#000000', '#ffffff'],
    textMuted: ['#333333', '#d0d0d0'],
    value: ['#000000', '#ffffff'],
    accent: ['#0037a8', '#00e5ff'],
    onAccent: ['#ffffff', '#000000'],
    running: ['#000000', '#ffffff'],
    stopped: ['#6b6b6b', '#9a9a9a'],
    fault: ['#c4002b', '#ff5c5c'],
    warning: ['#a86a00', '#ffd000'],
    ok: ['#006b2e', '#3cff7a'],
    info: ['#0037a8', '#66b3ff'],
  }),
]

/** Each colour as it is in the light theme and in the dark one. */
function palette(
  id: string,
  name: string,
  description: string,
  colors: Record<PaletteRole, [light: string, dark: string]>,
): Palette {
  // Picks one side of each pair: for ocean's accent, theme(0) gives '#0369a1' and theme(1) gives
  // '#38bdf8'. The cast is needed because Object.fromEntries forgets which keys it was given;
  // going through PALETTE_ROLES ensures that no role is left out.
  const theme = (index: 0 | 1) =>
    Object.fromEntries(PALETTE_ROLES.map((role) => [role, colors[role][index]])) as Record<
      PaletteRole,
      string
    >
  return { id, name, description, tokens: { light: theme(0), dark: theme(1) } }
}
