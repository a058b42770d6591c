import type { Reporter, TestModule } from 'vitest/node'

/**
 * Prints the number of passed, failed and skipped tests as the last line, which the build server reads. Before it, lists tests
 * that passed only at the second try, so that flaky tests are noticed.
 */
export default class ClosingLineReporter implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const count = { passed: 0, failed: 0, skipped: 0 }
    const chancy: string[] = []
    for (const module of modules) {
      if (module.state() === 'failed' && module.errors().length) count.failed++
      for (const test of module.children.allTests()) {
        const { state, errors } = test.result()
        if (state !== 'pending') count[state]++
        if (test.diagnostic()?.flaky)
          chancy.push(
            `  ${module.relativeModuleId} > ${test.fullName}: ${errors?.[0]?.message.split('\n')[0]}`,
          )
      }
    }
    if (chancy.length) console.log(`\nPassed only at the second try:\n${chancy.join('\n')}`)
    console.log(`\n${count.passed} passed, ${count.failed} failed, ${count.skipped} skipped`)
  }
}
