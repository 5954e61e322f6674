import { availableParallelism, totalmem } from 'node:os'
import { defineConfig } from 'vitest/config'

// With its browser, engine and devices, a test file takes 0.4 GB, and the largest 1.1 GB. Two at a time fit into 2 GB.
const WORKER_BYTES = 0.8 * 2 ** 30
// A container may use less memory than its machine has. Without a limit, this value is 0 or larger than any machine.
const memory = Math.min(totalmem(), process.constrainedMemory() || Number.POSITIVE_INFINITY)

export default defineConfig({
  test: {
    include: [
      '{packages,plugins}/*/{src,test}/**/*.test.{ts,tsx}',
      'app/{src,test}/**/*.test.{ts,tsx}',
      'tools/**/*.test.ts',
    ],
    reporters: ['default', './tools/closing-line-reporter.ts'],
    maxWorkers: Math.max(1, Math.min(availableParallelism() - 1, Math.floor(memory / WORKER_BYTES))),
    // Without this, each test file that bundles something keeps a bundler of 0.3 GB until it ends.
    env: { ESBUILD_WORKER_THREADS: '0' },
    // These limits only end tests that hang: on a busy machine, a test that starts whole stations takes a minute.
    expect: { poll: { timeout: 30_000 } },
    testTimeout: 180_000,
    hookTimeout: 180_000,
  },
})
