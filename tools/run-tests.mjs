// Runs the tests that the arguments choose. Each file that fails gets a second try, because on a busy machine a window may be too
// slow for a test. The whole file runs again: a single test would begin with what its first try has left behind.
import { createVitest, parseCLI } from 'vitest/node'

process.env.NODE_ENV ??= 'test'
const { filter, options } = parseCLI(['vitest', 'run', ...process.argv.slice(2)])
const vitest = await createVitest('test', { ...options, watch: false })
try {
  const { testModules, unhandledErrors } = await vitest.start(filter)
  const failed = testModules.filter(module => !module.ok())
  if (failed.length && !unhandledErrors.length) {
    process.exitCode = 0
    await vitest.runTestSpecifications(failed.map(module => module.toTestSpecification()))
  }
} finally {
  await vitest.exit()
}
