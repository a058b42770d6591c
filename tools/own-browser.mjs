// Fetches the newest "Chrome for Testing" for Orvo, or does nothing if that is there already. `npm start` runs this after the
// person has agreed, and an open Orvo each day, because such a browser doesn't update itself. The next start uses the new one.
import { readdirSync, rmSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import tls from 'node:tls'
import { Browser, detectBrowserPlatform, install, resolveBuildId } from '@puppeteer/browsers'
import { choose, ownBrowserFolder, readChoice } from '../system/browsers.mjs'
import { tryBrowser } from './try-browser.mjs'

const folder = ownBrowserFolder()
const MEGABYTE = 1_000_000

// The company's certificates, which newer versions of Node.js find by themselves.
tls.setDefaultCACertificates?.([...tls.getCACertificates('default'), ...tls.getCACertificates('system')])

/** Deletes what earlier runs have left, but not the browser in use. */
function clean() {
  const [, used] = relative(folder, readChoice() ?? folder).split(sep)
  const parent = join(folder, Browser.CHROME)
  rmSync(join(folder, 'unfinished'), { recursive: true, force: true })
  for (const name of readIfThere(parent))
    if (name !== used) rmSync(join(parent, name), { recursive: true, force: true, maxRetries: 5 })
}
function readIfThere(path) {
  try {
    return readdirSync(path)
  } catch {
    return []
  }
}

let shown = ''
function showProgress(done, all) {
  const text = `Fetching the browser: ${Math.round(done / MEGABYTE)} of ${Math.round(all / MEGABYTE)} MB`
  if (process.stdout.isTTY && text !== shown) process.stdout.write(`\r${text}`)
  shown = text
}

async function fetchNewest() {
  const platform = detectBrowserPlatform()
  const buildId = await resolveBuildId(Browser.CHROME, platform, 'stable')
  const own = { browser: Browser.CHROME, platform, buildId, cacheDir: folder }
  if (readChoice()?.startsWith(join(folder, Browser.CHROME, `${platform}-${buildId}`) + sep)) return
  clean()
  const { executablePath: path } = await install({ ...own, downloadProgressCallback: showProgress })
  if (process.stdout.isTTY) console.log()
  const { works, rule, complaint } = await tryBrowser({ path, confinedTo: null })
  if (rule)
    throw new Error(
      `the rules of your organisation forbid it, too: "${rule}". Ask who manages this computer to allow it for "Chrome for Testing", which has rules of its own`,
    )
  if (!works) throw new Error(`it doesn't start here: ${complaint.trim().split('\n').at(-1)}`)
  choose(path)
}

let isDone = false
process.once('exit', () => {
  if (isDone) return
  // The library waits forever for the rest of a download that broke off, and then nothing is left to wait for.
  console.error('\nThe browser could not be fetched: the connection broke off.')
  process.exitCode = 1
})
fetchNewest()
  .catch(error => {
    clean()
    const [reason] = error.message.match(/(?<=Provider: ).*/) ?? [error.message]
    console.error(`\nThe browser could not be fetched: ${reason}.`)
    process.exitCode = 1
  })
  .finally(() => (isDone = true))
