// Fetches the newest "Chrome for Testing" for Orvo, or does nothing if that is there already. `npm start` runs this after the
// person has agreed, and an open Orvo each day, because such a browser doesn't update itself. The next start uses the new one. An open
// Orvo names its own browser, which it may need for weeks.
import { readdirSync, rmSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import tls from 'node:tls'
import { Browser, detectBrowserPlatform, install, resolveBuildId } from '@puppeteer/browsers'
import { choose, ownBrowserFolder, readChoice } from '../system/browsers.mjs'
import { tryBrowser } from './try-browser.mjs'

const folder = ownBrowserFolder()
const MEGABYTE = 1_000_000
/** After such a silence, for example because the computer has slept, nothing more comes of a download. */
const SILENCE_MS = 60_000

// The company's certificates, which newer versions of Node.js find by themselves.
tls.setDefaultCACertificates?.([...tls.getCACertificates('default'), ...tls.getCACertificates('system')])

/** Deletes what earlier runs have left, but not the browsers in use. */
function clean() {
  const parent = join(folder, Browser.CHROME)
  const used = [readChoice(), process.argv[2]].map(path => path && relative(parent, path).split(sep)[0])
  for (const name of readIfThere(parent))
    if (!used.includes(name)) rmSync(join(parent, name), { recursive: true, force: true, maxRetries: 5 })
}
function readIfThere(path) {
  try {
    return readdirSync(path)
  } catch {
    return []
  }
}

let shown = ''
let silence
function showProgress(done, all) {
  clearTimeout(silence)
  if (done < all) silence = setTimeout(() => process.exit(1), SILENCE_MS).unref()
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
  advice = ''
  if (process.stdout.isTTY) console.log()
  const { works, rule, complaint } = await tryBrowser({ path, confinedTo: null })
  if (rule)
    throw new Error(
      `the rules of your organisation forbid it, too: "${rule}". Ask who manages this computer to allow it for "Chrome for Testing", which has rules of its own`,
    )
  if (!works) throw new Error(`it doesn't start here: ${complaint.trim().split('\n').at(-1)}`)
  choose(path)
}

let advice = ' Check the network connection, the proxy and the free disk space, then start again.'
const tell = reason =>
  console.error(
    `\n${readChoice() ? 'A newer browser' : 'The browser'} could not be fetched: ${reason}.${advice}`,
  )
let isDone = false
process.once('exit', () => {
  if (isDone) return
  // The library waits forever for the rest of a download that broke off, and then nothing is left to wait for.
  tell('the connection broke off')
  process.exitCode = 1
})
fetchNewest()
  .catch(error => {
    clean()
    const [reason] = error.message.match(/(?<=Provider: ).*/) ?? [error.message]
    tell(reason)
    process.exitCode = 1
  })
  .finally(() => (isDone = true))
