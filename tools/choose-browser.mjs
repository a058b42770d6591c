// Chooses the browser that shows Orvo's window, before minutes are spent on building. A browser that was chosen once is kept, so
// later starts only read its name.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { choose, findBrowser, listBrowsers, ownBrowserFolder, readChoice } from '../system/browsers.mjs'
import { ask, giveUp, readIfThere, root } from './root.mjs'
import { hasBrowserPackage, installBrowser } from './system-packages.mjs'
import { tryBrowser } from './try-browser.mjs'

const OTHERWISE =
  process.platform === 'darwin'
    ? 'Name another browser of the Chromium family, but not the one that you use, in the variable ORVO_BROWSER, then start again.'
    : 'Install Chromium or Google Chrome, or name another such browser in the variable ORVO_BROWSER, then start again.'

/**
 * Whether "Chrome for Testing" runs here. On Linux it exists for one kind of processor, and Ubuntu lets only the browsers that it
 * knows confine their pages.
 */
const canHaveOwn = () =>
  process.platform !== 'linux' ||
  (process.arch === 'x64' &&
    readIfThere('/proc/sys/kernel/apparmor_restrict_unprivileged_userns').trim() !== '1')

/** Takes the first installed browser that no rule keeps from it. Otherwise, returns why each one was refused. */
async function tryInstalled() {
  const refused = []
  for (const browser of listBrowsers()) {
    const { rule } = await tryBrowser(browser)
    if (!rule) {
      choose(browser.path)
      return null
    }
    refused.push(`The rules of your organisation keep ${browser.path} from showing Orvo's window: "${rule}".`)
  }
  return refused
}

async function fetchOwn() {
  const child = spawn(process.execPath, [join(root, 'tools', 'own-browser.mjs')], { stdio: 'inherit' })
  const [code] = await once(child, 'close')
  if (code !== 0) process.exit(1)
}

/** Returns what remains to be done once the packages are installed, which fetch a browser. */
export async function chooseBrowser() {
  const { DISPLAY, ORVO_BROWSER, ORVO_HEADLESS, WAYLAND_DISPLAY } = process.env
  if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY && ORVO_HEADLESS !== '1')
    giveUp(
      'Orvo opens a window, and there is no desktop here: start it from a terminal on a graphical desktop.',
    )
  try {
    if (ORVO_BROWSER ? findBrowser() : readChoice()) return async () => {}
  } catch (error) {
    giveUp(error.message)
  }
  let refused = await tryInstalled()
  if (refused?.length === 0 && process.platform === 'linux' && hasBrowserPackage()) {
    await installBrowser()
    refused = await tryInstalled()
  }
  if (!refused) return async () => {}

  const why =
    process.platform === 'darwin'
      ? 'Orvo shows its window with a browser of its own, so that macOS never mixes it up with yours.'
      : refused.join(' ') || 'Orvo shows its window with a Chromium-family browser, and none is installed.'
  if (!canHaveOwn()) giveUp(`${why} ${OTHERWISE}`)
  const isWanted = await ask(
    `${why} Fetch "Chrome for Testing" for it, some 150 MB, into ${ownBrowserFolder()}?`,
  )
  if (isWanted === null) giveUp(`${why} Run "npm start" in a terminal: it offers to fetch one.`)
  if (!isWanted) giveUp(OTHERWISE)
  return fetchOwn
}
