// `npm test`: installs what is missing, builds, and runs all checks and tests. Arguments are passed to the test runner.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { build } from './build.mjs'
import { installPackages } from './install.mjs'
import { root } from './root.mjs'
import { prepareTests } from './system-packages.mjs'

await prepareTests()
await installPackages()
const node = (...args) =>
  new Promise(done =>
    spawn(process.execPath, args, { cwd: root, stdio: 'inherit' }).on('close', code => done(code === 0)),
  )
const args = process.argv.slice(2)
await build()
// The type checks use one processor for minutes, which the test configuration leaves free.
const results = await Promise.all([
  args.length > 0 || node(join(root, 'tools', 'check.mjs')),
  node(join(root, 'tools', 'run-tests.mjs'), ...args),
])
process.exit(results.every(Boolean) ? 0 : 1)
