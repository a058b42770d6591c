// All static checks: import directions, key listeners, lint, format and types. With file names it only lints and formats those.
import { join } from 'node:path'
import { root, runQuietly, toolFile } from './root.mjs'
import { findWrongImports } from './import-directions.mjs'
import { findPageHooks } from './page-hooks.mjs'
import { findStoreCircles } from './store-circles.mjs'

const named = process.argv.slice(2)

async function run(title, tool, ...args) {
  const { passed, output } = await runQuietly(process.execPath, [toolFile(tool), ...args])
  console.log(passed ? `ok      ${title}` : `FAILED  ${title}\n${output}`)
  return passed
}

function tell(title, faults) {
  console.log(faults.length ? `FAILED  ${title}\n${faults.join('\n')}` : `ok      ${title}`)
  return faults.length === 0
}
if (!named.length) {
  // The UI library generates types for its colours and sizes when its configuration is read.
  const { resolveConfig } = await import('vite')
  await resolveConfig({ configFile: join(root, 'vite.config.ts') }, 'build')
}
const results = [
  tell('import directions', findWrongImports()),
  tell('no circles in the store', findStoreCircles()),
  tell('keys and prototypes of the page', findPageHooks()),
  ...(await Promise.all([
    run('lint', 'oxlint', '--type-aware', '--report-unused-disable-directives-severity=error', ...named),
    run('format', 'oxfmt', '--check', ...named),
    ...(named.length
      ? []
      : [
          run('types of host, backend, tests', 'tsc', '-p', 'tsconfig.node.json'),
          // This check takes longest, so it starts early. The window tests at the end need the whole machine.
          run('types of the page', 'vue-tsc', '--noEmit'),
        ]),
  ])),
]
process.exit(results.every(Boolean) ? 0 : 1)
