import type { Reporter, TestModule } from 'vitest/node'

/** Ends a run with one plain line that people and machines can read: "N passed, N failed, N skipped". */
export default class ClosingLineReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[], errors: readonly unknown[]): void {
    const count = { passed: 0, failed: errors.length, skipped: 0 }
    for (const module of modules) {
      let tests = 0
      for (const test of module.children.allTests()) {
        tests += 1
        const state = test.result().state
        count[state === 'pending' ? 'skipped' : state] += 1
      }
      // A test file that cannot be loaded has no tests, but counts as a failure.
      if (tests === 0 && module.state() === 'failed') count.failed += 1
    }
    process.once('exit', () => {
      process.stdout.write(`\n${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped\n`)
    })
  }
}
