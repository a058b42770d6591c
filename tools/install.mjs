// Installs the packages when the lock file has changed since the last time. Node alone is needed to run this.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { giveUp, root } from './root.mjs'
import { prepareCompiler } from './system-packages.mjs'

const stamp = `${root}node_modules/.installed`

// Said before anything is asked or installed.
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19) || major === 21 || (major === 22 && minor < 12))
  giveUp(
    `Orvo needs Node.js 20.19 or 22.12, or newer; this is ${process.version}. Install it from your system's packages and start again.`,
  )

export async function installPackages() {
  const lock = createHash('sha256')
    .update(readFileSync(`${root}package-lock.json`))
    .update(process.versions.modules)
    .digest('hex')
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === lock) return
  console.log('Installing packages. The first time this takes two to three minutes …')
  const optimise = { CFLAGS: '-O1', CXXFLAGS: '-O1' }
  const install = () =>
    spawnSync(process.platform === 'win32' ? 'npm.cmd' : 'npm', ['ci', '--no-progress'], {
      cwd: root,
      stdio: 'inherit',
      shell: process.platform === 'win32',
      env: { ...process.env, ...(process.env.CI ? optimise : {}) },
    }).status === 0
  if (!install() && !((await prepareCompiler()) && install()))
    giveUp(
      'The packages could not be installed. Check the network connection and the messages above, then run the same command again.',
    )
  writeFileSync(stamp, lock)
}
