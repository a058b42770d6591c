// Builds the page, the host and the backend, each only when something it is made of has changed.
import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { installPackages } from './install.mjs'
import { giveUp, root, toolFile } from './root.mjs'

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
      // The build of the page leaves files of its own there.
      if (name !== 'node_modules') yield* files(join(path, name))
}

function fingerprint(inputs) {
  const hash = createHash('sha256')
  for (const input of inputs) for (const file of files(join(root, input))) hash.update(file).update('\n')
  return hash.digest('hex')
}

async function buildOne(name) {
  const { inputs, result, command } = outputs[name]
  const stamp = join(root, 'dist', `.${name}-built`)
  const wanted = fingerprint(inputs)
  if (existsSync(join(root, result)) && existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return
  console.log(`Building the ${name} …`)
  const [tool, ...args] = command
  const child = spawn(process.execPath, [toolFile(tool), ...args], { cwd: root, stdio: 'inherit' })
  const code = await new Promise(resolve => child.on('close', resolve))
  if (code !== 0) giveUp(`The ${name} could not be built; the messages above say why.`)
  writeFileSync(stamp, wanted)
}

export async function build(names = Object.keys(outputs)) {
  mkdirSync(join(root, 'target', 'debug'), { recursive: true })
  mkdirSync(join(root, 'dist', 'app'), { recursive: true })
  // Host and backend are CommonJS, and their names don't tell.
  for (const folder of ['dist/app', 'target'])
    writeFileSync(join(root, folder, 'package.json'), '{"type":"commonjs"}\n')
  await Promise.all(names.map(buildOne))
  if (process.platform !== 'win32') chmodSync(join(root, outputs.programs.result), 0o755)
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await installPackages()
  await build()
}
