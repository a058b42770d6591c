// `npm test`: installs what is missing, builds, and runs every check and test. Arguments go to the test runner.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { build } from './build.mjs'
import { installPackages } from './install.mjs'
import { root, toolFile } from './root.mjs'
import { prepareTests } from './system-packages.mjs'

await prepareTests()
await installPackages()
const node = (...args) => spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit' }).status === 0
const args = process.argv.slice(2)
await build()
const checked = args.length > 0 || node(join(root, 'tools', 'check.mjs'))
const passed = node(toolFile('vitest'), 'run', ...args)
process.exit(checked && passed ? 0 : 1)
