/*
 * Reads the runtime and console parts of a site file and merges the settings of all layers into
 * the policy that a station runs by. The two parsers check values one at a time, keep those that
 * pass and append an issue for the others, so a single mistake does not discard a whole section.
 * The resolver then lays project, operating system, site and command line over the defaults, leaf
 * by leaf, and records which layer won. It does no checking of its own and relies on its input
 * having been parsed before. Last it works out what opens the console, so that a kiosk cannot end
 * up without a way in.
 */
import { canonicalJson, isRecord, ownValue } from '@zelmora/basics'
import type * as z from 'zod'
import type { ProjectProblem } from '../records/project-problem.ts'
import {
  CONSOLE_DEFAULTS,
  ConsoleSettings,
  type KIOSK_EXIT_GESTURES,
  type REMOTE_DEPLOY_MODES,
  RuntimePolicy,
  type RuntimeSettings,
  type UPDATE_INSTALL_MODES,
} from '../records/station-settings.ts'

/**
 * How the desktop application behaves on one station. Each value starts at its default and is replaced, in this
 * order, by what the project, its part for the operating system, the site file and the command line set.
 */

export type RuntimeOs = 'windows' | 'macos' | 'linux'
/**
 * Listed from weakest to strongest, in the order in which `resolveRuntimePolicy` applies them.
 */
export type PolicyLayer = 'default' | 'project' | 'project.perOs' | 'site' | 'cli'

/**
 * Flat keys whose dots mark nesting: `valueAt` splits `kiosk.enabled` to find `enabled` inside
 * `kiosk`. A key must therefore match the shape of the settings objects exactly.
 */
interface PolicyValues {
  'kiosk.enabled': boolean
  'kiosk.exitGesture': (typeof KIOSK_EXIT_GESTURES)[number]
  'kiosk.allowExitWithoutEngineer': boolean
  'autoStart.enabled': boolean
  'autoStart.delaySec': number
  'update.install': (typeof UPDATE_INSTALL_MODES)[number]
  'update.window': string
  remoteDeploy: (typeof REMOTE_DEPLOY_MODES)[number]
  deployWindow: string
  updateUrl: string
  'console.hotkey': string
  'console.gesture': boolean
}
type PolicyLeaf = keyof PolicyValues

/**
 * Its keys matter as much as its values: they yield `LEAVES`, which drives the merge, and
 * `keptMembers` uses them to tell known group members from unknown ones.
 */
const RUNTIME_POLICY_DEFAULTS: Readonly<PolicyValues> = {
  'kiosk.enabled': false,
  'kiosk.exitGesture': 'both',
  'kiosk.allowExitWithoutEngineer': false,
  'autoStart.enabled': false,
  'autoStart.delaySec': 0,
  'update.install': 'onRestart',
  'update.window': '02:00-04:00',
  remoteDeploy: 'confirm',
  /** Empty: the update window applies. */
  deployWindow: '',
  /** Empty: the plant has no update feed of its own. */
  updateUrl: '',
  'console.hotkey': CONSOLE_DEFAULTS.hotkey,
  'console.gesture': CONSOLE_DEFAULTS.gesture,
}
/**
 * `Object.keys` is typed as plain strings, hence the cast; it holds as long as the defaults carry
 * no key outside `PolicyValues`.
 */
export const LEAVES = Object.keys(RUNTIME_POLICY_DEFAULTS) as PolicyLeaf[]

/**
 * `updateUrl` is added by hand because `parseSiteRuntime` checks it with `isWebAddress` instead of
 * the `RuntimePolicy` schema.
 */
export type SiteRuntime = RuntimePolicy & { updateUrl?: string | undefined }
export type SiteConsole = Partial<ConsoleSettings>

/** Reads the station policy of a site file. Each value that cannot be read becomes an issue. */
export function parseSiteRuntime(raw: unknown, issues: ProjectProblem[]): SiteRuntime | undefined {
  // An absent section is normal and raises no issue, while a present one of the wrong shape does.
  if (raw === undefined) return undefined
  if (!isRecord(raw)) {
    const message = '"runtime" must be an object like { "kiosk": { "enabled": true } }'
    issues.push({ severity: 'error', path: 'runtime', message })
    return undefined
  }
  const kept: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(raw)) {
    const path = `runtime.${key}`
    switch (key) {
      case 'kiosk':
      case 'autoStart':
      case 'update': {
        const group = keptMembers(key, value, issues)
        // A group with nothing accepted is left out, so `{ "kiosk": {} }` gives undefined for the
        // whole section.
        if (group) kept[key] = group
        break
      }
      case 'remoteDeploy':
      case 'deployWindow': {
        // The value is checked in a record of its own, so a bad neighbour cannot make it fail.
        if (isAccepted(RuntimePolicy, { [key]: value }, value, path, issues)) kept[key] = value
        break
      }
      case 'updateUrl': {
        if (isWebAddress(value)) kept[key] = withoutTrailingSlashes(value)
        else {
          const message = `${path} must be an http(s) URL (LAN update mirror); ignored`
          issues.push({ severity: 'error', path, message })
        }
        break
      }
      // `perOs` lands here too, with a hint, since one machine has one operating system.
      default:
        issues.push(
          unknownKey(
            path,
            key === 'perOs' ? ' (a site.json belongs to one machine: set the values directly)' : '',
          ),
        )
    }
  }
  return Object.keys(kept).length > 0 ? kept : undefined
}

/**
 * Filters one nested group member by member: `{ enabled: true, delaySec: 1.5 }` under `autoStart`
 * keeps `enabled` and reports the delay.
 */
function keptMembers(
  group: 'kiosk' | 'autoStart' | 'update',
  raw: unknown,
  issues: ProjectProblem[],
): Record<string, unknown> | undefined {
  if (!isRecord(raw)) {
    const path = `runtime.${group}`
    issues.push({ severity: 'error', path, message: `${path} must be an object` })
    return undefined
  }
  const kept: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(raw)) {
    const path = `runtime.${group}.${key}`
    // The own-property test comes before the schema, so an unknown member gets a warning and is
    // not judged as a value.
    if (!Object.hasOwn(RUNTIME_POLICY_DEFAULTS, `${group}.${key}`)) issues.push(unknownKey(path))
    else if (isAccepted(RuntimePolicy, { [group]: { [key]: value } }, value, path, issues)) kept[key] = value
  }
  return Object.keys(kept).length > 0 ? kept : undefined
}

/** The console openers of a site file. */
export function parseSiteConsole(raw: unknown, issues: ProjectProblem[]): SiteConsole | undefined {
  if (raw === undefined) return undefined
  if (!isRecord(raw)) {
    const message = '"console" must be an object like { "hotkey": "Ctrl+Alt+Shift+F10", "gesture": true }'
    issues.push({ severity: 'error', path: 'console', message })
    return undefined
  }
  const kept: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(raw)) {
    const path = `console.${key}`
    if (key !== 'hotkey' && key !== 'gesture') issues.push(unknownKey(path))
    else if (isAccepted(ConsoleSettings, { [key]: value }, value, path, issues)) kept[key] = value
  }
  return Object.keys(kept).length > 0 ? kept : undefined
}

/** Whether a record with only this value can be read. If not, an issue says why. */
function isAccepted(
  schema: z.ZodType,
  record: Record<string, unknown>,
  value: unknown,
  path: string,
  issues: ProjectProblem[],
): boolean {
  // The first issue is enough, as the record holds a single value. Only the verdict is returned
  // and the callers store the raw value, so any conversion made by the schema would be lost here.
  const issue = schema.safeParse(record).error?.issues[0]
  if (!issue) return true
  // For a wrong type or an unlisted choice the message quotes the value, as in `1.5 is not allowed
  // (...)`. Other rules, such as the HH:MM-HH:MM form, speak through their own message.
  const wrongKind = issue.code === 'invalid_type' || issue.code === 'invalid_value'
  const reason = wrongKind ? `${canonicalJson(value)} is not allowed (${issue.message})` : issue.message
  issues.push({ severity: 'error', path, message: `${path}: ${reason}; using the project value` })
  return false
}

function unknownKey(path: string, hint = ''): ProjectProblem {
  return { severity: 'warning', path, message: `Unknown key "${path}" ignored${hint}` }
}

function isWebAddress(value: unknown): value is string {
  // `canParse` must come before `new URL`, which throws on malformed text. The protocol includes
  // its colon.
  return typeof value === 'string' && URL.canParse(value) && /^https?:$/.test(new URL(value).protocol)
}

function withoutTrailingSlashes(text: string): string {
  let end = text.length
  while (text[end - 1] === '/') end -= 1
  return text.slice(0, end)
}

/**
 * Everything but `os` may be absent; an absent layer sets nothing.
 */
export interface RuntimePolicyInput {
  os: RuntimeOs
  project?: { runtime?: RuntimeSettings | undefined; console?: ConsoleSettings | undefined } | undefined
  site?: { runtime?: SiteRuntime | undefined; console?: SiteConsole | undefined } | undefined
  cli?: { kiosk?: boolean | undefined; updateUrl?: string | undefined } | undefined
}

/** Plain JSON, since it is stored and read back at the next start. */
export interface RuntimePolicyResult {
  effective: {
    os: RuntimeOs
    kiosk: {
      enabled: boolean
      exitGesture: PolicyValues['kiosk.exitGesture']
      allowExitWithoutEngineer: boolean
    }
    autoStart: { enabled: boolean; delaySec: number }
    update: { install: PolicyValues['update.install']; window: string }
    remoteDeploy: PolicyValues['remoteDeploy']
    /**
     * The window in force: the policy's own, or the update window when that is empty.
     */
    deployWindow: string
    /**
     * Absent, not empty, when no layer gave an address.
     */
    updateUrl?: string
    console: { hotkey: string; gesture: boolean }
    /** What opens the station console now; a kiosk may keep only one of them. */
    openers: ConsoleOpeners
  }
  /** Which layer set each value. */
  sources: Record<PolicyLeaf, PolicyLayer>
  warnings: string[]
}

/**
 * `hotkey` is null when no hotkey opens the console; null survives storage as JSON, where
 * undefined would drop the member.
 */
interface ConsoleOpeners {
  hotkey: string | null
  gesture: boolean
}

/**
 * Walks the layers from weak to strong and lets each defined leaf replace the earlier one, then
 * derives the deploy window, the console openers and the warnings from the merged values.
 */
export function resolveRuntimePolicy({ os, project, site, cli }: RuntimePolicyInput): RuntimePolicyResult {
  // The order is the precedence. `console` is moved in beside the runtime groups so that paths
  // such as `console.hotkey` resolve in the same way. On the command line `|| undefined` turns
  // false and empty text into "not given", so it can switch the kiosk on but not off.
  const layers: [PolicyLayer, unknown][] = [
    ['project', { ...project?.runtime, console: project?.console }],
    // The settings for one operating system have no part about the console, which opens in the same way on all of them.
    ['project.perOs', { ...project?.runtime?.perOs?.[os], console: undefined }],
    ['site', { ...site?.runtime, console: site?.console }],
    ['cli', { kiosk: { enabled: cli?.kiosk || undefined }, updateUrl: cli?.updateUrl || undefined }],
  ]
  // A copy, because the loop overwrites leaves and the defaults are shared between calls.
  const values: Record<string, unknown> = { ...RUNTIME_POLICY_DEFAULTS }
  const sources = Object.fromEntries(LEAVES.map((leaf) => [leaf, 'default'])) as Record<
    PolicyLeaf,
    PolicyLayer
  >
  for (const [layer, settings] of layers) {
    for (const leaf of LEAVES) {
      const value = valueAt(settings, leaf)
      // Only undefined and null let the earlier value stand. False, 0 and empty text do override:
      // a site's `gesture: false` beats a project's `true`.
      if (value === undefined || value === null) continue
      values[leaf] = value
      sources[leaf] = layer
    }
  }
  // Every layer was checked before it came here.
  const policy = values as unknown as PolicyValues
  // Must follow the loop, when the final source of the update window is known. If the site set
  // `update.window` to 01:00-02:00 and nobody set a deploy window, both read "site".
  if (!policy.deployWindow) sources.deployWindow = sources['update.window']

  const warnings: string[] = []
  // A hotkey of blanks counts as none. `console.hotkey` then comes out empty, even where
  // `openers.hotkey` falls back to the built-in one.
  const hotkey = policy['console.hotkey'].trim()
  const openers = consoleOpeners(policy, hotkey, warnings)
  if (policy['kiosk.enabled'] && policy['kiosk.allowExitWithoutEngineer']) {
    warnings.push('Kiosk exit without an engineer is allowed (commissioning only)')
  }
  return {
    effective: {
      os,
      kiosk: {
        enabled: policy['kiosk.enabled'],
        exitGesture: policy['kiosk.exitGesture'],
        allowExitWithoutEngineer: policy['kiosk.allowExitWithoutEngineer'],
      },
      autoStart: { enabled: policy['autoStart.enabled'], delaySec: policy['autoStart.delaySec'] },
      update: { install: policy['update.install'], window: policy['update.window'] },
      remoteDeploy: policy.remoteDeploy,
      deployWindow: policy.deployWindow || policy['update.window'],
      ...(policy.updateUrl && { updateUrl: policy.updateUrl }),
      console: { hotkey, gesture: policy['console.gesture'] },
      openers,
    },
    sources,
    warnings,
  }
}

function valueAt(settings: unknown, leaf: PolicyLeaf): unknown {
  // Descends one key at a time; as soon as a step meets something that is no record, the rest of
  // the path yields undefined instead of throwing.
  return leaf
    .split('.')
    .reduce((value, key) => (isRecord(value) ? ownValue(value, key) : undefined), settings)
}

/** What opens the console. There must always be one way in. */
function consoleOpeners(policy: PolicyValues, hotkey: string, warnings: string[]): ConsoleOpeners {
  const exitGesture = policy['kiosk.exitGesture']
  // The exit gesture restricts the openers only while the kiosk is on; otherwise both remain
  // possible.
  const usable = policy['kiosk.enabled'] ? exitGesture : 'both'
  const openers = {
    hotkey: usable === 'corner5' ? null : hotkey || null,
    gesture: usable !== 'hotkey' && policy['console.gesture'],
  }
  // Either opener is enough; the fallback below is for when the exit gesture and the console
  // settings cancel each other out.
  if (openers.hotkey || openers.gesture) return openers
  const off = exitGesture === 'corner5' ? 'corner gesture' : 'hotkey'
  warnings.push(
    `No console opener left (exit gesture "${exitGesture}" with the ${off} off); the hotkey stays active`,
  )
  // A configured hotkey returns even if corner5 had ruled it out: with F9 set and the gesture off,
  // F9 opens the console. Without one the built-in hotkey is used.
  return { hotkey: hotkey || CONSOLE_DEFAULTS.hotkey, gesture: false }
}

/** The policy's name for the operating system behind a process platform name. */
export function runtimeOsOf(platform: string): RuntimeOs {
  // `win32` is the platform name on 64-bit Windows as well. Names other than this and `darwin`
  // fall through to linux.
  if (platform === 'win32') return 'windows'
  return platform === 'darwin' ? 'macos' : 'linux'
}
