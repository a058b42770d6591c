// Everything that can be checked without running the program: import directions, listeners, lint, format, types.
// With file names it lints and formats only those.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { root, toolFile } from './root.mjs'
import { findWrongImports } from './import-directions.mjs'
import { findPageHooks } from './page-hooks.mjs'
import { findStoreCircles } from './store-circles.mjs'

const named = process.argv.slice(2)

function run(title, tool, ...args) {
  return new Promise(resolve => {
    const child = spawn(process.execPath, [toolFile(tool), ...args], { cwd: root })
    let output = ''
    child.stdout.on('data', chunk => (output += chunk))
    child.stderr.on('data', chunk => (output += chunk))
    child.on('close', code => {
      console.log(code === 0 ? `ok      ${title}` : `FAILED  ${title}\n${output}`)
      resolve(code === 0)
    })
  })
}

function tell(title, faults) {
  console.log(faults.length ? `FAILED  ${title}\n${faults.join('\n')}` : `ok      ${title}`)
  return faults.length === 0
}
const results = [
  tell('import directions', findWrongImports()),
  tell('no circles in the store', findStoreCircles()),
  tell('keys and prototypes of the page', findPageHooks()),
  ...(await Promise.all([
    run('lint', 'oxlint', '--type-aware', ...named),
    run('format', 'oxfmt', '--check', ...named),
    ...(named.length ? [] : [run('types of host, backend, tests', 'tsc', '-p', 'tsconfig.node.json')]),
  ])),
]
if (!named.length) {
  // The kit writes the types of its colours and sizes when its configuration is read.
  const { resolveConfig } = await import('vite')
  await resolveConfig({ configFile: join(root, 'vite.config.ts') }, 'build')
  results.push(await run('types of the page', 'vue-tsc', '--noEmit'))
}
process.exit(results.every(Boolean) ? 0 : 1)
