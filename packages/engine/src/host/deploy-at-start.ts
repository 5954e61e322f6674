/*
 * Turns the `--project` argument of a headless start into a deployment on a running engine. The
 * file's ending picks the route: a kit gets its passwords looked up first and reports failures as
 * a `StartRefused` with its own exit code, while anything else is deployed as a package whose
 * errors pass through unchanged. Without `--project` nothing happens.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { messageOf } from '@zelmora/basics'
import { RpcError } from '../base/errors.ts'
import type { Engine } from '../engine.ts'
import { type CommandLine, StartRefused } from './command-line.ts'

const ACTOR = 'cli'
/** The project that ran before may still be loading at this moment: the deployment waits for it. */
const WAIT = { wait: true }
const KIT_ENDING = '.zmdeploy'

/** The exit code for a kit that was refused. */
const KIT_REFUSED = 3

/** Deploys the file that the command line names: a deploy kit or a station package. */
export async function deployAtStart(engine: Engine, commandLine: CommandLine, env: NodeJS.ProcessEnv) {
  const path = commandLine.arg('project')
  if (!path) return
  const bytes = await readFile(resolve(path))
  if (path.endsWith(KIT_ENDING)) {
    // Everything `deployKit` throws ends up here, a passwords file that cannot be read included.
    // Only the project file itself is read before, so a missing one is not reported as a refused
    // kit.
    try {
      await deployKit(engine, path, bytes, commandLine, env)
    } catch (error) {
      const isLocked = error instanceof RpcError && error.code === 'unlock_code_required'
      const reason = isLocked
        ? 'its passwords are locked. Set ZM_UNLOCK_CODE to their unlock code.'
        : messageOf(error)
      throw new StartRefused(`[deploy] Refused to run ${path}: ${reason}`, KIT_REFUSED)
    }
    return
  }
  // Problems are only printed; whether the package is taken is decided by `deployPackage`.
  for (const problem of (await engine.inspectPackage(bytes)).problems) {
    console.log(`[project:${problem.severity}] ${problem.path}: ${problem.message}`)
  }
  await engine.deployPackage(bytes, ACTOR, commentFor(path), WAIT)
}

async function deployKit(
  engine: Engine,
  path: string,
  bytes: Uint8Array,
  commandLine: CommandLine,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  const station = commandLine.arg('kit-station')
  // A file named with `--secrets` wins over one that lies beside the kit.
  const passwordsFile = commandLine.arg('secrets') ?? passwordsBeside(path)
  const secrets = passwordsFile === undefined ? undefined : await readFile(passwordsFile, 'utf8')
  if (passwordsFile !== undefined) {
    console.log(`[secrets] using ${passwordsFile}`)
  } else if ((await engine.inspectKit(bytes)).kit?.secretsSource === 'kit') {
    console.log('[secrets] using the passwords file inside the kit')
  } else {
    const fingerprint = engine.sealIdentity().fingerprint ?? 'unavailable'
    console.log(`[secrets] no passwords file; this engine's seal key is ${fingerprint}`)
  }
  // An empty ZM_UNLOCK_CODE counts as none.
  const options = { secrets, unlockCode: env.ZM_UNLOCK_CODE || undefined, ...WAIT }
  await engine.deployKit(bytes, station, ACTOR, commentFor(path), options)
}

function passwordsBeside(kitPath: string): string | undefined {
  // Only the ending changes: `pumps.zmdeploy` looks for `pumps.zmsecrets` in the same folder.
  const path = `${resolve(kitPath).slice(0, -KIT_ENDING.length)}.zmsecrets`
  return existsSync(path) ? path : undefined
}

function commentFor(path: string): string {
  return `headless start: ${path}`
}
