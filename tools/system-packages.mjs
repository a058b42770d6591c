// Installs required system packages: asks in a terminal, or installs directly if run as root without one. Otherwise prints the
// command.
import { existsSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { listBrowsers, readChoice } from '../system/browsers.mjs'
import { ask, giveUp, readIfThere, shorten, runQuietly } from './root.mjs'

/** Install commands of package managers; the package names are the same for all. */
const MANAGERS = {
  'apt-get': ['install', '-y', '--no-install-recommends'],
  dnf: ['install', '-y'],
  zypper: ['--non-interactive', 'install'],
  pacman: ['-S', '--noconfirm'],
}
/** Packages that only tests need, with a program or file that shows whether they are installed. */
const OF_TESTS = {
  git: 'git',
  procps: 'pgrep',
  zsh: 'zsh',
  fish: 'fish',
  tmux: 'tmux',
  vim: 'vim',
  htop: 'htop',
  'fonts-noto-color-emoji': '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf',
}

/** Debian has the browser's sandbox in a separate package. Without it, the browser doesn't start on some machines. */
const SANDBOX = 'chromium-sandbox'

const isThere = name =>
  isAbsolute(name)
    ? existsSync(name)
    : (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, name)))

/** The packages of a browser for Orvo's window; none if one is installed. */
const missingBrowser = () =>
  process.env.ORVO_BROWSER || readChoice() || listBrowsers().length > 0
    ? []
    : ['chromium', ...(isThere('apt-get') ? [SANDBOX] : [])]

/** `without` is called with the command if the person says no, or can't be asked and isn't root. */
async function install(
  packages,
  why,
  without = command => giveUp(`${why}: run "${command}" as root, then start again.`),
) {
  if (!packages.length) return
  const names = packages.join(' ')
  const manager = Object.keys(MANAGERS).find(isThere)
  if (!manager)
    giveUp(`${why}: install ${names} from your system's packages, then run the same command again.`)
  const isRoot = process.getuid() === 0
  const command = [manager, ...MANAGERS[manager], ...packages]
  const text = command.join(' ')
  if (!isRoot && !isThere('sudo')) return without(text)
  if (!isRoot) command.unshift('sudo')
  const answer = await ask(`${why}. Install ${names} with "${command.join(' ')}"?`)
  if (answer === false || (answer === null && !isRoot)) return without(text)
  if (answer === null) console.log(`${why}.`)
  console.log(`Installing ${names} …`)

  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const run = ([program, ...args]) => runQuietly(program, args, { env })
  let last = await run(command)
  // A new machine has no package list yet, and an old list may contain packages that are gone.
  if (!last.passed && manager === 'apt-get') {
    const update = await run([...(isRoot ? [] : ['sudo']), 'apt-get', 'update'])
    // Some systems based on Debian have the sandbox in the browser's own package.
    const hasSandbox = (await runQuietly('apt-cache', ['show', SANDBOX])).passed
    last = update.passed ? await run(command.filter(part => part !== SANDBOX || hasSandbox)) : update
  }
  if (last.passed) return
  console.error(shorten(last.output))
  giveUp(`${names} could not be installed; the messages above say why.`)
}

/** On Ubuntu the browser is only available as a snap, which isn't in the package list. */
export const hasBrowserPackage = () =>
  Object.keys(MANAGERS).some(isThere) && !/^ID=ubuntu$/m.test(readIfThere('/etc/os-release'))
/** Installs a browser from the system's packages, unless the person says no or isn't root. */
export const installBrowser = () =>
  install(
    missingBrowser(),
    'Orvo shows its window with a Chromium-family browser, and none is installed',
    () => {},
  )
/** Installs the programs that the tests need, too. */
export async function prepareTests() {
  if (process.platform !== 'linux') return
  const missing = Object.keys(OF_TESTS).filter(name => !isThere(OF_TESTS[name]))
  await install([...missingBrowser(), ...missing], 'The tests use programs that are not installed')
}
/** Installs a compiler for packages without a prebuilt binary; false if it was installed already. */
export async function prepareCompiler() {
  if (process.platform !== 'linux') return false
  const missing = Object.entries({ python3: 'python3', make: 'make', 'g++': 'g++' }).filter(
    ([, by]) => !isThere(by),
  )
  await install(
    missing.map(([name]) => name),
    'A package has to be built on this machine, which takes a compiler',
  )
  return missing.length > 0
}
