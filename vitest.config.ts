import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: [
      '{packages,plugins}/*/{src,test}/**/*.test.{ts,tsx}',
      'app/{src,test}/**/*.test.{ts,tsx}',
      'tools/**/*.test.ts',
    ],
    reporters: ['default', './tools/closing-line-reporter.ts'],
    // As long as a busy machine needs.
    expect: { poll: { timeout: 30_000 } },
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
