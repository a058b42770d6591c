import type { Reporter, TestModule } from 'vitest/node'

type Outcome = 'passed' | 'failed' | 'skipped'

/**
 * Prints the number of passed, failed and skipped tests as the last line, which the build server reads. Before it, lists tests
 * that passed only at the second try, so that flaky tests are noticed.
 */
export default class ClosingLineReporter implements Reporter {
  /** The last outcome of each test, and of each file that can't be loaded. */
  private readonly outcomes = new Map<string, Outcome>()
  private readonly firstErrors = new Map<string, string>()

  private note(name: string, outcome: Outcome, error = ''): void {
    this.outcomes.set(name, outcome)
    if (outcome === 'failed' && !this.firstErrors.has(name)) this.firstErrors.set(name, error.split('\n')[0]!)
  }

  /** Runs once for all tests, and again for the files that get a second try. */
  onTestRunEnd(modules: readonly TestModule[]): void {
    for (const module of modules) {
      const file = `${module.project.name} ${module.relativeModuleId}`
      const error = module.errors()[0]?.message
      if (error !== undefined || this.outcomes.has(file))
        this.note(file, error === undefined ? 'passed' : 'failed', error)
      for (const test of module.children.allTests()) {
        const { state, errors } = test.result()
        if (state !== 'pending') this.note(`${file} > ${test.fullName}`, state, errors?.[0]?.message)
      }
    }
    const chancy = [...this.firstErrors].filter(([name]) => this.outcomes.get(name) === 'passed')
    if (chancy.length)
      console.log(
        `\nPassed only at the second try:\n${chancy.map(line => `  ${line.join(': ')}`).join('\n')}`,
      )
    const count = (wanted: Outcome) =>
      [...this.outcomes.values()].filter(outcome => outcome === wanted).length
    console.log(`\n${count('passed')} passed, ${count('failed')} failed, ${count('skipped')} skipped`)
  }
}
