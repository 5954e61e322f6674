// Types, lint, formatting, layering and import cycles, side by side.
import { spawn } from 'node:child_process'

const checks = [
  ['tsc', '-p', 'tsconfig.node.json'],
  ['tsc', '-p', 'tsconfig.web.json'],
  ['tsc', '-p', 'tsconfig.browser-tests.json'],
  ['biome', 'check', '.'],
  ['node', 'tools/package-borders.mjs'],
]

/**
 * The commands run at once, but each gathers its own output, so that their messages do not mix.
 */
const results = await Promise.all(
  checks.map(
    ([command, ...args]) =>
      new Promise((resolve) => {
        const output = []
        // On Windows, npm installs commands as .cmd files, which spawn starts only through a
        // shell.
        const child = spawn(command, args, { shell: process.platform === 'win32' })
        child.stdout.on('data', (data) => output.push(data))
        child.stderr.on('data', (data) => output.push(data))
        // Resolves instead of rejecting, so that one command that cannot start does not hide the
        // results of the others.
        child.on('error', (error) => resolve({ code: 1, output: String(error) }))
        child.on('close', (code) => resolve({ code, output: Buffer.concat(output).toString() }))
      }),
  ),
)

// A child killed by a signal has the code null, which counts as a failure too.
for (const { code, output } of results) if (code !== 0) console.log(output)
const failed = results.some((result) => result.code !== 0)
console.log(failed ? 'The check found faults.' : 'Types, lint, formatting and layering are in order.')
process.exit(failed ? 1 : 0)
