// Installs the packages if the lock file has changed. Needs only Node.js.
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { changeFolder } from './change-folder.mjs'
import { giveUp, readIfThere, root, runQuietly, shorten } from './root.mjs'
import { prepareCompiler } from './system-packages.mjs'

const packages = join(root, 'node_modules')
const stamp = join(packages, '.installed')
/** The new packages are installed in this folder. Without a network or on a full disk, those that worked stay as they are. */
const beside = join(root, 'dist', 'new-packages')

/** Limits the retries, because without a network npm's defaults would take minutes. */
const RETRIES = ['--fetch-retries=3', '--fetch-retry-mintimeout=1000', '--fetch-retry-maxtimeout=5000']
/** Overrides settings by which people have npm leave out some kinds of packages, or put them into other folders. */
const WHOLE = [
  '--include=dev',
  '--include=optional',
  '--include=peer',
  '--legacy-peer-deps=false',
  '--install-strategy=hoisted',
]
const isWindows = process.platform === 'win32'
const ENDING = ['SIGINT', 'SIGTERM', 'SIGHUP']
const optimise = process.env.CI ? { CFLAGS: '-O1', CXXFLAGS: '-O1' } : {}

/**
 * Returns a setting for npm by which a compiler uses the headers that are installed with Node.js. Without it, npm would download
 * them, which not every network allows.
 */
function findHeaders() {
  const folder = resolve(process.execPath, '../..')
  const file = `${folder}/include/node/node_version.h`
  // Headers of another version may be left there. A package built with them couldn't be loaded.
  const isSame =
    existsSync(file) && readFileSync(file, 'utf8').includes(`NODE_MODULE_VERSION ${process.versions.modules}`)
  return isSame ? { npm_config_nodedir: folder } : {}
}

/**
 * Runs npm in a folder, and kills it if this command is ended. npm would otherwise go on for a while after Ctrl+C and then delete the packages,
 * also those that the next command has begun to install.
 */
export async function npm(folder, ...args) {
  const stopping = new AbortController()
  const end = () => {
    stopping.abort()
    process.exit(130)
  }
  for (const signal of ENDING) process.on(signal, end)
  const done = await runQuietly(isWindows ? 'npm.cmd' : 'npm', args, {
    cwd: folder,
    shell: isWindows,
    env: { ...findHeaders(), ...process.env, ...optimise },
    signal: stopping.signal,
    killSignal: 'SIGKILL',
  })
  for (const signal of ENDING) process.off(signal, end)
  return done
}

/**
 * Lists packages of the lock file that npm left out. npm also passes if the network fails or the disk is full: it takes the programs
 * for this system for optional, and npm 10 can end early without an error.
 */
export function listLeftOut(folder = beside) {
  const { packages } = JSON.parse(readFileSync(join(folder, 'package-lock.json'), 'utf8'))
  const libc = process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl'
  const isForHere = ({ os = [process.platform], cpu, libc: library = [libc] }) =>
    os.includes(process.platform) && cpu?.includes(process.arch) && library.includes(libc)
  return Object.entries(packages)
    .filter(([, entry]) => !entry.optional || isForHere(entry))
    .map(([path]) => path)
    .filter(path => !existsSync(join(folder, path, 'package.json')))
}

/** Packages that load a compiled part: the database and the terminals. */
const COMPILED = ['better-sqlite3', '@lydell/node-pty']
const LOAD = `new (require('${COMPILED[0]}'))(':memory:'); require('${COMPILED[1]}')`
/** Whether the packages in a folder can be used with this version of Node.js. */
export const load = folder => runQuietly(process.execPath, ['-e', LOAD], { cwd: folder })

/** Installs all packages. Passes only if the compiled ones load, because npm also passes without having compiled them. */
async function install() {
  const done = await npm(beside, 'ci', ...WHOLE, ...RETRIES)
  // npm only warns of files that it couldn't write.
  if (!done.passed || done.output.includes('TAR_ENTRY_ERROR')) {
    if (/^npm \S+ code \S*(NOTFOUND|AGAIN|CONN|TIMEDOUT|TIMEOUT|UNREACH|E5\d\d)/m.test(done.output)) {
      console.error(shorten(done.output))
      giveUp(
        "The packages that Orvo is built with can't be reached. Check the network connection and the proxy, then run the same command again.",
      )
    }
    return { ...done, passed: false }
  }
  const leftOut = listLeftOut()
  if (leftOut.length > 0)
    giveUp(
      `npm left out packages that Orvo needs (${leftOut.length}, such as ${leftOut[0].replace('node_modules/', '')}). Check the network connection and the free disk space, then run the same command again.`,
    )
  if ((await load(beside)).passed) return done
  const built = await npm(beside, 'rebuild', '--ignore-scripts=false', ...COMPILED)
  return built.passed ? load(beside) : built
}

/**
 * Replaces the packages by the new ones. Folders can only be copied if they belong to the image of a container, or on Windows while an
 * antivirus reads them.
 */
function exchange() {
  rmSync(stamp, { force: true })
  mkdirSync(packages, { recursive: true })
  for (const name of readdirSync(packages))
    rmSync(join(packages, name), { recursive: true, force: true, maxRetries: 5 })
  const from = join(beside, 'node_modules')
  for (const name of readdirSync(from))
    try {
      renameSync(join(from, name), join(packages, name))
    } catch {
      cpSync(join(from, name), join(packages, name), { recursive: true, verbatimSymlinks: true })
    }
}

const readLock = () =>
  createHash('sha256')
    .update(readFileSync(`${root}package-lock.json`))
    .update(process.versions.modules)
    .digest('hex')
export const isInstalled = () => readIfThere(stamp) === readLock()

/** On an Apple chip, macOS also runs the Node.js for Intel, but slowly, and doesn't say so. */
export async function warnOfTranslation() {
  if (process.platform !== 'darwin' || process.arch !== 'x64') return
  const { output } = await runQuietly('sysctl', ['-n', 'sysctl.proc_translated'])
  if (output.trim() === '1')
    console.warn(
      'This Node.js is made for Intel, and this Mac has an Apple chip: Orvo would be slow. Get the one for Apple chips at https://nodejs.org/en/download, then start again.',
    )
}

export async function installPackages() {
  await changeFolder(isInstalled, async () => {
    await warnOfTranslation()
    console.log('Installing packages. The first time this takes two to three minutes …')
    const clean = () => rmSync(beside, { recursive: true, force: true, maxRetries: 5 })
    clean()
    // `giveUp` exits without running `finally`.
    process.once('exit', clean)
    mkdirSync(beside, { recursive: true })
    for (const name of ['package.json', 'package-lock.json', '.npmrc'])
      copyFileSync(join(root, name), join(beside, name))
    let done = await install()
    // Only packages that are built here need a compiler. A full disk or a refused certificate has another remedy.
    if (!done.passed && done.output.includes('gyp ERR!') && (await prepareCompiler())) {
      console.log('Building the package. This takes a few minutes …')
      done = await install()
    }
    if (!done.passed) {
      console.error(shorten(done.output))
      giveUp('The packages could not be installed; the messages above say why.')
    }
    exchange()
    writeFileSync(stamp, readLock())
    process.off('exit', clean)
    clean()
  })
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) await installPackages()
