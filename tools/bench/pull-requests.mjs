/*
 * Measures the pull request views against a simulated forge that answers late. The forge is seeded
 * and warmed up before the delay is switched on, and the app is then started with its address.
 * Times are taken in the page from a click until given texts are visible: first for a long list,
 * then for a large pull request that is opened twice, with scrolling in between. At the end more
 * projects are added, and the requests that reach the forge while nobody does anything are counted
 * from its log.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { runnerImport } from 'vite'
import { measureScrolling, openApp } from './start.mjs'

export const title = 'Pull requests, with every answer of the forge 150 ms late'

const LATE_MS = 150
const PROJECTS = 10
const REST_MS = 60_000
const ms = value => `${value.toFixed(0)} ms`
const pause = time => new Promise(done => setTimeout(done, time))

/** Warms up the simulated forge, whose first response to each query is slow, unlike that of a real one. */
async function warmUp(base) {
  // Paths are resolved from this module, so the benchmark can be started from any folder.
  const shared = new URL('../../shared', import.meta.url).pathname
  const file = new URL('../../backend/pull-requests/forges/github/questions.ts', import.meta.url).pathname
  const options = { configFile: false, logLevel: 'error', resolve: { alias: { '@shared': shared } } }
  // The queries come from the backend's own source, so the warm-up sends the same text as the app.
  // The alias is given here because no configuration file is read.
  const { FACTS, listsQuestion, THREADS, VIEWED_FILES } = (await runnerImport(file, options)).module
  const pull = { owner: 'acme', name: 'app', number: 1 }
  const page = { ...pull, after: null, before: null, fromStart: true, fromEnd: true }
  const search = 'repo:acme/busy is:pr is:open archived:false sort:updated-desc'
  // The names of these variables end in 0 because the question is built for a single list, whose
  // parts are numbered from 0.
  const list = { search0: search, after0: null, owner0: 'acme', name0: 'busy', first: 100 }
  const questions = [
    [FACTS, pull],
    [THREADS, page],
    [VIEWED_FILES, page],
    [listsQuestion(1, 1), list],
  ]
  // Sends 20 requests in all, four queries five times, and waits for each one. Reading the text
  // makes sure that an answer has come in completely before the next request.
  for (let times = 0; times < 5; times++)
    for (const [query, variables] of questions)
      await fetch(`${base}/graphql`, {
        method: 'POST',
        headers: { authorization: 'Bearer token-of-bob' },
        body: JSON.stringify({ query, variables }),
      }).then(answer => answer.text())
}

export async function measure() {
  const seeding = await runnerImport(new URL('../../tests/forge/seeded-forge.ts', import.meta.url).pathname, {
    configFile: false,
    logLevel: 'error',
  })
  const { app: large, bin, busy, forge, sample } = await seeding.module.seedForge({ large: true })
  await warmUp(forge.base)
  // Set only after the warm-up, whose 20 requests would otherwise be delayed as well.
  forge.latencyMs = LATE_MS
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  // The folder from the seeding comes first in the path, so its programs are found before the
  // installed ones of the same name.
  const app = await openApp(folder, 0, {
    PATH: `${bin}:${process.env.PATH}`,
    ORVO_GITHUB_ADDRESS: forge.base,
    ORVO_GITHUB_CLIENT_ID: 'stand-in',
  })
  const { page } = app
  await page.setViewportSize({ width: 1500, height: 950 })
  const add = path =>
    page.evaluate(async path => {
      await window.sidecar.invoke('trust_git_repository', { cwd: path })
      await window.sidecar.invoke('add_project', { path })
    }, path)
  await add(large)
  await add(busy)
  await page.reload()
  await page.getByRole('treeitem', { name: 'busy' }).first().waitFor()
  await page.getByRole('tab', { name: 'Pull requests' }).click()
  // Waits until the account has been looked up, which happens only once.
  await pause(3000)

  /** Time from a click until each of the elements is visible. */
  const timed = (button, wanted) =>
    button.evaluate(
      (element, wanted) =>
        new Promise(done => {
          // Runs in the page. Each wanted entry has a name, a selector and a text, and the result
          // holds the time at which that name was first seen.
          const start = performance.now()
          const times = {}
          const isThere = ([selector, text]) =>
            [...document.querySelectorAll(selector)].some(
              found => found.checkVisibility() && found.textContent.includes(text),
            )
          const look = () => {
            // A part that was seen keeps its first time, even if it disappears again later.
            for (const [name, what] of Object.entries(wanted))
              if (!(name in times) && isThere(what)) times[name] = performance.now() - start
            const isDone = Object.keys(times).length === Object.keys(wanted).length
            // Ends when all parts were seen or after 20 seconds. Parts that are still absent then
            // have no time in the result.
            if (isDone || performance.now() - start > 20_000) done(times)
            else setTimeout(look)
          }
          element.click()
          look()
        }),
      wanted,
    )
  const project = name => page.getByRole('treeitem', { name, exact: true })
  // Waiting for the text of number 1000 shows that the newest rows are there, not just the frame
  // of the list.
  const { rows } = await timed(project('busy'), { rows: ['[data-pull-request]', 'Change 1000'] })
  await project('busy').click()
  await project('app').click()

  // The number sign is part of the ending, so this matches number 1 but not 11 or 21.
  const row = page.locator('[data-pull-request$="#1"]').first()
  const changes = row.getByRole('button', { name: 'Files changed' })
  const parts = {
    header: ['[role=tab]', 'Changes 301'],
    files: ['[role=treeitem], [role=option]', 'file-240.txt'],
    threads: ['button', 'Comments (188)'],
    lines: ['[data-diff-code]', 'line 5'],
  }
  // People point at a row before they click, and the page preloads its data then.
  await row.hover()
  // Gives the preloading a head start of 250 ms, a little more than one late answer of 150 ms.
  await pause(250)
  const first = await timed(changes, parts)
  const scrolled = await measureScrolling(page, page.locator('[data-test="diff-continuous-viewer"]'), 240)
  const close = () => page.keyboard.press('Control+Shift+W')
  await close()
  await pause(1000)
  await row.hover()
  // The same parts as before are timed, now with data that was loaded once. The result uses the
  // slowest of them, since the view is complete only then.
  const again = await timed(changes, parts)
  await close()

  // Two projects exist already, so counting from 2 adds eight and makes ten in all.
  for (let n = 2; n < PROJECTS; n++) await add(await sample.clone(forge.base, 'acme/app', `more-${n}`))
  await page.reload()
  // Requests that belong to the loading of the page should be over before the log is first read.
  // Only what comes in during the following minute is counted.
  await pause(10_000)
  const before = forge.log.length
  await pause(REST_MS)
  const asked = forge.log.length - before
  // The app ends first, so it no longer asks the forge when that is closed and its files are
  // removed.
  await app.quit()
  forge.close()
  sample.remove()
  rmSync(folder, { recursive: true, force: true })
  return [
    ['first 100 of 1000 pull requests (aim: within 300 ms)', ms(rows)],
    ['300 files and 500 comments: header (aim: within 500 ms)', ms(first.header)],
    ['  its files (aim: within 500 ms)', ms(first.files)],
    ['  the first lines', ms(first.lines)],
    ['  all threads (aim: within 1 s)', ms(first.threads)],
    ['  all of it when it is opened again (aim: at once)', ms(Math.max(...Object.values(again)))],
    [
      'frames dropped while scrolling through its changes (none)',
      `${scrolled.dropped} of ${scrolled.drawn + scrolled.dropped}, longest ${ms(scrolled.longest)}`,
    ],
    [`requests in a minute for ${PROJECTS} projects at rest (at most 1)`, String(asked)],
  ]
}
