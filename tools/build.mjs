// Builds the page, the host and the backend, each only if its sources have changed.
import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { changeFolder } from './change-folder.mjs'
import { installPackages } from './install.mjs'
import { giveUp, root, runQuietly, toolFile } from './root.mjs'

const common = ['shared', 'package-lock.json', 'package.json']
const outputs = {
  page: {
    inputs: [...common, 'ui', 'vite.config.ts', 'tools/composed-icons.mjs'],
    result: 'dist/app/.output/public/index.html',
    command: ['vite', 'build', '--logLevel', 'warn'],
  },
  programs: {
    inputs: [...common, 'system', 'host', 'backend', 'rolldown.config.mjs'],
    result: 'target/debug/velmora-sidecar',
    command: ['rolldown', '-c', '--logLevel', 'warn'],
  },
}

function* files(path) {
  const info = statSync(path)
  if (!info.isDirectory()) yield `${path} ${info.size} ${info.mtimeMs}`
  else
    for (const name of readdirSync(path).toSorted())
      // `node_modules` is left out, because the page's build creates files there.
      if (name !== 'node_modules') yield* files(join(path, name))
}

function fingerprint(inputs) {
  const hash = createHash('sha256')
  for (const input of inputs) for (const file of files(join(root, input))) hash.update(file).update('\n')
  return hash.digest('hex')
}

const stampOf = name => join(root, 'dist', `.${name}-built`)
const isBuilt = name =>
  existsSync(join(root, outputs[name].result)) &&
  existsSync(stampOf(name)) &&
  readFileSync(stampOf(name), 'utf8') === fingerprint(outputs[name].inputs)

async function buildOne(name) {
  const { inputs, command } = outputs[name]
  // The fingerprint is calculated before the build, as files that are saved during the build may be missing in it.
  const built = fingerprint(inputs)
  const [tool, ...args] = command
  const { passed, output } = await runQuietly(process.execPath, [toolFile(tool), ...args])
  if (!passed) {
    console.error(output)
    giveUp(`The ${name} could not be built; the messages above say why.`)
  }
  writeFileSync(stampOf(name), built)
}

/** Whether there is a build, perhaps of an earlier version. */
export const hasBuild = () => Object.values(outputs).every(({ result }) => existsSync(join(root, result)))

export async function build(names = Object.keys(outputs)) {
  await changeFolder(
    () => names.every(isBuilt),
    async () => {
      console.log('Building Orvo …')
      mkdirSync(join(root, 'target', 'debug'), { recursive: true })
      mkdirSync(join(root, 'dist', 'app'), { recursive: true })
      // Host and backend are CommonJS, which their file names don't show.
      for (const folder of ['dist/app', 'target'])
        writeFileSync(join(root, folder, 'package.json'), '{"type":"commonjs"}\n')
      await Promise.all(names.filter(name => !isBuilt(name)).map(buildOne))
      if (process.platform !== 'win32') chmodSync(join(root, outputs.programs.result), 0o755)
    },
  )
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await installPackages()
  await build()
}
