// Generates the API descriptions beside this file from the published ones. Run it after changing our requests or the lists below:
// node tests/forge/descriptions/describe.mjs
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runnerImport } from 'vite'
import { describeRecords, describeTypes } from './describe-types.mjs'
import { extractApi } from './extract-api.mjs'
import { extractSchema } from './extract-schema.mjs'

const here = import.meta.dirname
const root = join(here, '..', '..', '..')

/** Only downloads the archive and extracts these files, as one of the packages unpacks to 400 MB. */
function withPackage(name, files, use) {
  // Each package gets a folder of its own, which is removed even if downloading or `use` throws.
  const folder = mkdtempSync(join(tmpdir(), 'orvo-describe-'))
  try {
    const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
    // npm prints the name of the archive it has written to the folder; trimming removes the line
    // break, so the name can be passed to tar.
    const archive = execFileSync(npm, ['pack', name, '--silent'], { cwd: folder, encoding: 'utf8' }).trim()
    execFileSync('tar', ['xzf', archive, ...files.map(file => `package/${file}`)], { cwd: folder })
    // The texts are passed in the order of `files`, so the callbacks can take them by position.
    return use(...files.map(file => readFileSync(join(folder, 'package', file), 'utf8')))
  } finally {
    rmSync(folder, { recursive: true })
  }
}
const operationsOf = name =>
  readFileSync(join(here, `${name}-operations.txt`), 'utf8')
    .split('\n')
    .filter(line => line && !line.startsWith('#'))
function write(name, text) {
  writeFileSync(join(here, name), text)
  console.log(`${name}: ${Math.ceil(text.length / 1024)} KB`)
}

withPackage('@octokit/openapi@24.0.0', ['generated/api.github.com.json'], text =>
  write('github-api.json', JSON.stringify(extractApi(JSON.parse(text), operationsOf('github')))),
)
/**
 * The queries live in a TypeScript module of the backend, so Vite loads it, without the project's
 * configuration.
 */
const { module } = await runnerImport(join(root, 'backend/pull-requests/forges/github/questions.ts'), {
  configFile: false,
  logLevel: 'error',
})
withPackage('@octokit/graphql-schema@16.0.0', ['schema.graphql'], text =>
  write('github.graphql', extractSchema(text, module.QUESTIONS)),
)
if (existsSync(join(here, 'gitea-operations.txt')))
  withPackage('gitea-js@1.23.0', ['dist/index.d.ts'], text =>
    write('gitea-api.json', JSON.stringify(describeTypes(text, operationsOf('gitea')))),
  )
/**
 * The order matters: if two of these files declare the same name, `readTypes` keeps the first.
 */
const records = ['Git', 'Policy', 'common/VSS', 'Core', 'Graph', 'Locations', 'Identities']
const files = records.map(name => `interfaces/${name}Interfaces.d.ts`)
withPackage('azure-devops-node-api@17.0.1', files, (...texts) =>
  write('azure-devops-api.json', JSON.stringify(describeRecords(texts, operationsOf('azure-devops')))),
)
// Runs last, because it formats the files written above.
execFileSync(process.execPath, [join(root, 'node_modules', '.bin', 'oxfmt'), here], { stdio: 'inherit' })
