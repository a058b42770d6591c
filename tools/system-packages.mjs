// Installs from the system's packages what can't come with ours: after a question at a terminal, at once for root without
// one. Everybody else is told the command.
import { existsSync, readFileSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'
import { createInterface } from 'node:readline/promises'
import { giveUp, lastLines, root, runQuietly } from './root.mjs'

/** How each system installs packages; the names of ours are the same in all of them. */
const MANAGERS = {
  'apt-get': ['install', '-y', '--no-install-recommends'],
  dnf: ['install', '-y'],
  zypper: ['--non-interactive', 'install'],
  pacman: ['-S', '--noconfirm'],
}
/** What only tests use: the packages, each with a program or file by which it is known. */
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

const isThere = name =>
  isAbsolute(name)
    ? existsSync(name)
    : (process.env.PATH ?? '').split(delimiter).some(folder => existsSync(join(folder, name)))

function missingBrowser() {
  const commands = JSON.parse(readFileSync(join(root, 'system/browser-commands.json'), 'utf8'))
  if (process.env.ORVO_BROWSER || commands.some(isThere)) return []
  // Debian has what confines its pages in a package of its own, without which the browser doesn't start on some machines.
  return isThere('apt-get') ? ['chromium', 'chromium-sandbox'] : ['chromium']
}

function readRelease() {
  const file = '/etc/os-release'
  return existsSync(file) ? readFileSync(file, 'utf8') : ''
}

async function install(packages, why) {
  if (!packages.length) return
  const names = packages.join(' ')
  const manager = Object.keys(MANAGERS).find(isThere)
  if (!manager)
    giveUp(`${why}: install ${names} from your system's packages, then run the same command again.`)
  const isRoot = process.getuid() === 0
  const command = [manager, ...MANAGERS[manager], ...packages]
  if (!isRoot && !isThere('sudo')) giveUp(`${why}. Run "${command.join(' ')}" as root, then start again.`)
  if (!isRoot) command.unshift('sudo')
  if (process.stdin.isTTY && process.stdout.isTTY) {
    const terminal = createInterface({ input: process.stdin, output: process.stdout })
    const answer = await terminal.question(`${why}. Install ${names} with "${command.join(' ')}"? [Y/n] `)
    terminal.close()
    if (/^\s*n/i.test(answer)) giveUp(`Run "${command.join(' ')}" when you like, then start again.`)
  } else if (!isRoot) giveUp(`${why}: run "${command.join(' ')}", then start again.`)
  else console.log(`${why}.`)
  console.log(`Installing ${names} …`)

  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const run = ([program, ...args]) => runQuietly(program, args, { env })
  let last = await run(command)
  // A new machine has no list of packages yet, an old one a list of what is gone.
  if (!last.passed && manager === 'apt-get') {
    const update = await run([...(isRoot ? [] : ['sudo']), 'apt-get', 'update'])
    last = update.passed ? await run(command) : update
  }
  if (last.passed) return
  console.error(lastLines(last.output))
  giveUp(`${names} could not be installed; the messages above say why.`)
}

/** What the window needs. */
export async function prepareBrowser() {
  if (process.platform !== 'linux') return
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY && process.env.ORVO_HEADLESS !== '1')
    giveUp(
      'Orvo opens a window, and there is no desktop here: start it from a terminal on a graphical desktop.',
    )
  const missing = missingBrowser()
  // Ubuntu has it only as a snap, which its list of packages doesn't name.
  if (missing.length && /^ID=ubuntu$/m.test(readRelease()))
    giveUp(
      'Orvo shows its window with a Chromium-family browser, and none is installed: install the package of Google Chrome from its maker, or run "sudo snap install chromium", then start again.',
    )
  await install(missing, 'Orvo shows its window with a Chromium-family browser, and none is installed')
}
/** What the tests use on top of that. */
export async function prepareTests() {
  if (process.platform !== 'linux') return
  const missing = Object.keys(OF_TESTS).filter(name => !isThere(OF_TESTS[name]))
  await install([...missingBrowser(), ...missing], 'The tests use programs that are not installed')
}
/** What builds the few packages for which there is no binary for this machine. */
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
