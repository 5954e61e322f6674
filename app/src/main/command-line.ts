import { dirname, posix, win32 } from 'node:path'
import { isRecord } from '@zelmora/basics'
import { isFileArgument } from './incoming-files.ts'
import { FROM_LOGIN_ARG } from './start-at-login.ts'

type Environment = Record<string, string | undefined>

/** What the arguments and the environment say about this station. */
export interface CommandLine {
  /**
   * Whether the command line asks for a kiosk, which counts more than every setting of the project and the site file.
   */
  kiosk: boolean
  updateUrl: string | undefined
  sitePath: string | undefined
  userData: string | undefined
  /** The engine's data folder. Where it is absent, that is a folder in the user-data folder. */
  dataDir: string | undefined
  /** The address of a development build's page server. */
  devAddress: string | undefined
  /** The maker's platform, for releases and updates. */
  platform: PlatformSettings
}

interface PlatformSettings {
  url: string | undefined
  /** Headers that are sent with every request. */
  headers: Record<string, string> | undefined
  updateCheckMs: number | undefined
  remotePollMs: number | undefined
}

export function readCommandLine(argv: readonly string[], env: Environment): CommandLine {
  return {
    kiosk: argv.includes('--kiosk') || env.ZM_KIOSK === '1',
    updateUrl: env.ZM_UPDATE_URL,
    sitePath: siteArgument(argv) ?? env.ZM_SITE,
    userData: env.ZM_USER_DATA || undefined,
    dataDir: env.ZM_DATA_DIR || undefined,
    devAddress: env.ZM_DEV_PAGES || undefined,
    platform: {
      url: env.ZM_PLATFORM_URL || undefined,
      headers: headersIn(env.ZM_PLATFORM_HEADERS),
      updateCheckMs: periodIn(env.ZM_UPDATE_CHECK_MS),
      remotePollMs: periodIn(env.ZM_REMOTE_POLL_MS),
    },
  }
}

/** The headers in the text of a JSON object; `undefined` for any other text. */
function headersIn(text: string | undefined): Record<string, string> | undefined {
  try {
    const headers: unknown = JSON.parse(text ?? '')
    return isRecord(headers) ? (headers as Record<string, string>) : undefined
  } catch {
    return undefined
  }
}

function periodIn(text: string | undefined): number | undefined {
  const milliseconds = Number(text)
  return milliseconds > 0 ? milliseconds : undefined
}

function siteArgument(argv: readonly string[]): string | undefined {
  const index = argv.findIndex((argument) => argument === '--site' || argument.startsWith('--site='))
  const argument = argv[index]
  return argument === '--site' ? argv[index + 1] : argument?.slice('--site='.length)
}

/** The arguments for the program after an update. What only this start was for is over: the login, and files to open. */
export function lastingArguments(args: readonly string[]): string[] {
  return args.filter(
    (argument, index) => argument !== FROM_LOGIN_ARG && !isFileArgument(argument, index, args),
  )
}

export interface Installation {
  platform: string
  packaged: boolean
  execPath: string
  /** The folder of a portable build on Windows. */
  portableDir?: string | undefined
  /** The path of a Linux AppImage. */
  appImage?: string | undefined
}

/** Where a site file may lie beside the application. */
export function siteDirsFor(installation: Installation): string[] {
  const { platform, packaged, execPath, portableDir, appImage } = installation
  const folderOf =
    platform === 'win32' ? win32.dirname : platform === process.platform ? dirname : posix.dirname
  // On macOS the program lies in a bundle, which every update replaces.
  const installed = packaged && platform !== 'darwin' ? folderOf(execPath) : undefined
  return [portableDir, appImage && folderOf(appImage), installed].filter((folder) =>
    Boolean(folder),
  ) as string[]
}
