import * as z from 'zod'
import { ColorValue } from './paint-and-text-style.ts'
import { Anchor, ScaleMode, ScreenSize } from './screens.ts'
import { id, limitedText, wholeNumber } from './vocabulary.ts'

/** The target display. */
export const DisplaySettings = z.object({
  width: ScreenSize.default(1280),
  height: ScreenSize.default(800),
  /** Stored only: each screen applies its own. */
  scaleMode: ScaleMode.default('fit'),
  /** These are the defaults for screens that set none. */
  anchor: Anchor.default('c'),
  letterbox: ColorValue.optional(),
  layoutId: id.optional(),
})
export type DisplaySettings = z.infer<typeof DisplaySettings>

export const LoginSettings = z.object({
  /** Stored only: a sign-in is needed when the project has no `anonymousRole`. */
  required: z.boolean().default(false),
  /** A screen with a sign-in form. */
  screenId: id.optional(),
  /** Screens shown after a sign-in and after a sign-out. */
  afterLogin: id.optional(),
  afterLogout: id.optional(),
  /** The on-screen keyboard; "auto" shows it on touch screens. */
  keyboard: z.enum(['auto', 'on', 'off']).default('auto'),
})
export type LoginSettings = z.infer<typeof LoginSettings>

export const CONSOLE_DEFAULTS = { hotkey: 'Ctrl+Alt+Shift+F10', gesture: true }

/** How operators open the station console. */
export const ConsoleSettings = z.object({
  hotkey: limitedText(1, 64).default(CONSOLE_DEFAULTS.hotkey),
  /** The corner-tap gesture. */
  gesture: z.boolean().default(CONSOLE_DEFAULTS.gesture),
})
export type ConsoleSettings = z.infer<typeof ConsoleSettings>

export function resolveConsole(project: {
  settings: { console?: ConsoleSettings | undefined }
}): ConsoleSettings {
  return { ...CONSOLE_DEFAULTS, ...project.settings.console }
}

/** Where notices appear. */
export const TOAST_CORNERS = ['bottom-right', 'bottom-left', 'top-right', 'top-left'] as const
export const ToastCorner = z.enum(TOAST_CORNERS)
export type ToastCorner = z.infer<typeof ToastCorner>

export const KIOSK_EXIT_GESTURES = ['corner5', 'hotkey', 'both'] as const
export const UPDATE_INSTALL_MODES = ['onRestart', 'window', 'notify', 'off'] as const
export const REMOTE_DEPLOY_MODES = ['confirm', 'auto', 'window'] as const

export const MAINTENANCE_WINDOW_RE = /^(?:[01]\d|2[0-3]):[0-5]\d-(?:[01]\d|2[0-3]):[0-5]\d$/
const maintenanceWindow = z.string().regex(MAINTENANCE_WINDOW_RE, 'Use HH:MM-HH:MM, e.g. 02:00-04:00')

/** One layer of the station policy: an absent key leaves the value to the next layer. */
export const RuntimePolicy = z.object({
  kiosk: z
    .object({
      enabled: z.boolean().optional(),
      exitGesture: z.enum(KIOSK_EXIT_GESTURES).optional(),
      /** For commissioning: anyone may close the runtime. */
      allowExitWithoutEngineer: z.boolean().optional(),
    })
    .optional(),
  autoStart: z
    .object({ enabled: z.boolean().optional(), delaySec: wholeNumber.min(0).max(600).optional() })
    .optional(),
  update: z
    .object({ install: z.enum(UPDATE_INSTALL_MODES).optional(), window: maintenanceWindow.optional() })
    .optional(),
  /** How a release published from the platform reaches the station. */
  remoteDeploy: z.enum(REMOTE_DEPLOY_MODES).optional(),
  /** Absent: the update window. */
  deployWindow: maintenanceWindow.optional(),
})
export type RuntimePolicy = z.infer<typeof RuntimePolicy>

export const RuntimeSettings = z.object({
  ...RuntimePolicy.shape,
  toastCorner: ToastCorner.optional(),
  /** Wins over the project-wide keys on that operating system. */
  perOs: z
    .object({
      windows: RuntimePolicy.optional(),
      macos: RuntimePolicy.optional(),
      linux: RuntimePolicy.optional(),
    })
    .optional(),
})
export type RuntimeSettings = z.infer<typeof RuntimeSettings>

/**
 * A station account of the project. Unknown keys are refused, so that no password, PIN or hash can hide in a project:
 * credentials come only from the package's users file.
 */
export const SeedUser = z.strictObject({
  username: limitedText(1, 64),
  displayName: limitedText(0, 128).optional(),
  roles: z.array(id).default([]),
})
export type SeedUser = z.infer<typeof SeedUser>

/** Which writes ask for confirmation: by the tag's own mode alone, or by its risk class as well. */
export const WritePolicy = z.object({ mode: z.enum(['none', 'riskClasses', 'custom']).default('none') })
export type WritePolicy = z.infer<typeof WritePolicy>

export const PaletteRef = z.object({
  id: limitedText(1, 64),
  source: z.enum(['preset', 'custom']).default('custom'),
})
export type PaletteRef = z.infer<typeof PaletteRef>
