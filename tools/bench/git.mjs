/*
 * Measures the Git panes of the app on a large generated repository. `history` writes 50,000
 * commits for a single import, some files are edited, and plain `git status` gives the base value.
 * The app is then steered through the commit pane, the commit tree and three special commits, with
 * `timed` measuring inside the page. At the end the backend's processor time at rest is read, on
 * Linux only.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { median, openApp } from './start.mjs'

export const title = 'Git'

const FILES = 20_000
const COMMITS = 50_000
const CHANGED_LINES = 20_000
const EDITED = 50
const ms = value => `${value.toFixed(0)} ms`
const pause = time => new Promise(done => setTimeout(done, time))

/**
 * Spreads the files over 100 parts with 20 folders each. File 12345 lies in `part-45/folder-3`.
 * The number in the file name keeps the paths distinct.
 */
const pathOf = n => `part-${n % 100}/folder-${Math.floor(n / 100) % 20}/file-${n}.ts`
/**
 * Another `word` changes every line of a text, so a diff finds no line in common.
 */
const textOf = (n, lines, word = 'value') =>
  Array.from({ length: lines }, (_, i) => `export const ${word}${i} = compute(${n}, ${i})\n`).join('')

/** Commits as input for `git fast-import`, with merged branches. The last commits are those that are opened. */
function* history() {
  // Counts the commits and is at the same time their mark in the import. `commit` raises it, so
  // code that reads it beforehand gets the previous commit's number.
  let mark = 0
  let time = 1_600_000_000
  const commit = (message, changes, { from, merge, branch = 'main' } = {}) => {
    const lines = [
      `commit refs/heads/${branch}\nmark :${++mark}\ncommitter Ada <ada@example.org> ${(time += 60)} +0000\n`,
    ]
    lines.push(`data ${Buffer.byteLength(message)}\n${message}\n`)
    if (from) lines.push(`from :${from}\n`)
    if (merge) lines.push(`merge :${merge}\n`)
    // The stream format requires parents before file changes. `text.length` can stand for the
    // number of bytes because the generated texts are plain ASCII. Without `from`, a commit
    // continues its branch.
    for (const [path, text] of changes) lines.push(`M 100644 inline ${path}\ndata ${text.length}\n${text}\n`)
    return lines.join('')
  }
  const all = Array.from({ length: FILES }, (_, n) => [pathOf(n), textOf(n, 20)])
  yield commit('Everything', [...all, ['long.ts', textOf(1, CHANGED_LINES / 2, 'long')]])
  // Leaves room for the three commits after the loop, which bring the total to exactly 50,000.
  while (mark < COMMITS - 3) {
    const main = mark
    yield commit(`Change ${mark}`, [[pathOf(mark % FILES), textOf(mark, 20)]], { from: main })
    if (mark % 20) continue
    // After every twentieth mark a side commit and its merge follow. At mark 20 the side commit
    // gets 21 and starts from 19, beside commit 20; the merge gets 22 with the parents 20 and 21.
    // It lists no changes, so it keeps the files of 20.
    const [side, base] = [mark + 1, mark]
    yield commit(`Try ${mark}`, [[pathOf((mark * 7) % FILES), textOf(mark, 21)]], {
      from: main,
      branch: 'side',
    })
    yield commit(`Merge ${mark}`, [], { from: base, merge: side })
  }
  yield commit(
    'Change 300 files',
    Array.from({ length: 300 }, (_, n) => [pathOf(n * 60), textOf(n, 24)]),
  )
  // Replaces all 10,000 lines, which makes 10,000 removed and 10,000 added ones.
  yield commit('Rewrite the long file', [['long.ts', textOf(1, CHANGED_LINES / 2, 'other')]])
  yield commit('Add a long file', [['new.ts', textOf(2, CHANGED_LINES, 'fresh')]])
}

/**
 * Adds up a process and, by recursion, the children it has at that moment.
 */
function processorTime(pid) {
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8')
    .replace(/^.*\) /s, '')
    .split(' ')
  // A process without children gives an empty text, which splits into one empty entry; the filter
  // removes it.
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim().split(' ').filter(Boolean)
  // The kernel counts in hundredths of a second.
  return (
    (Number(fields[11]) + Number(fields[12])) * 10 +
    children.reduce((sum, child) => sum + processorTime(child), 0)
  )
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const cwd = join(folder, 'project')
  mkdirSync(cwd)
  const git = (args, input) => spawnSync('git', args, { cwd, input, maxBuffer: 1e9 })
  git(['init', '-q', '-b', 'main'])
  git(['fast-import', '--quiet'], [...history()].join(''))
  // The import writes only objects and branches; the reset brings the files into the index and the
  // working folder.
  git(['reset', '-q', '--hard'])
  // Edits every 400th file, up to number 19,600, so 50 different files are changed.
  for (let n = 0; n < EDITED; n++) writeFileSync(join(cwd, pathOf(n * 400)), textOf(n, 22))
  const status = median(
    Array.from({ length: 5 }, () => {
      const start = performance.now()
      git(['status', '--porcelain'])
      return performance.now() - start
    }),
  )

  const app = await openApp(folder)
  const { page } = app
  await page.setViewportSize({ width: 1400, height: 900 })
  await page.evaluate(async path => {
    await window.sidecar.invoke('trust_git_repository', { cwd: path })
    await window.sidecar.invoke('add_project', { path })
  }, cwd)
  await page.reload()
  await page.getByRole('treeitem', { name: 'project' }).first().waitFor()
  // Git commands are only available once the repository has been read.
  await page.evaluate(cwd => window.sidecar.invoke('get_git_repo_snapshot', { cwd, limit: 10 }), cwd)
  await pause(2000)

  /** Time from a click until an element is visible, and the longest time for which the page was blocked. */
  async function timed(selector, text, button) {
    // Clicks from within the page, so that the start is exact. `look` calls itself again by a
    // timer at once; a long gap between two calls means that the page was blocked.
    return await button.evaluate(
      (element, [selector, text]) => {
        return new Promise(done => {
          const start = performance.now()
          let longest = 0
          let last = start
          let shown = 0
          const look = () => {
            const now = performance.now()
            longest = Math.max(longest, now - last)
            last = now
            const isThere = () =>
              [...document.querySelectorAll(selector)].some(
                found => found.checkVisibility() && found.textContent.includes(text),
              )
            if (!shown && isThere()) shown = now
            // Later work, such as syntax highlighting, may also block the page.
            if (shown && now - shown > 1500) done([shown - start, longest])
            else setTimeout(look)
          }
          element.click()
          look()
        })
      },
      [selector, text],
    )
  }
  const commitNamed = name => page.locator('[data-git-history-sha]', { hasText: name }).first()

  await page.keyboard.press('Control+k')
  await page.getByRole('combobox', { name: 'Search' }).fill('Open commit pane')
  const open = page.getByRole('option', { name: 'Open commit pane' }).first()
  const [changes] = await timed('[data-git-change-path]', 'file-', open)
  const seen = []
  for (let n = 0; n < 5; n++) {
    await pause(1500)
    const start = performance.now()
    writeFileSync(join(cwd, `seen-${n}.txt`), 'new\n')
    // The count rises with each new file: 51 after the first, as 50 files were already edited.
    await page.getByText(`${EDITED + n + 1} unstaged`).waitFor()
    seen.push(performance.now() - start)
  }
  await page.getByRole('button', { name: 'Pane actions' }).first().click()
  const [graph] = await timed(
    '[data-git-history-sha]',
    '',
    page.getByRole('menuitem', { name: 'Commit tree' }),
  )
  // Keeps the pair from `timed` for each commit: time until shown, then longest stop. The three
  // texts differ, so the diff of the previous commit does not pass for the new one.
  const diffs = {}
  for (const [name, text] of [
    ['Change 300 files', 'value0'],
    ['Rewrite the long file', 'long0'],
    ['Add a long file', 'fresh0'],
  ]) {
    await page
      .getByRole('tab', { name: /Git Tree/ })
      .first()
      .click()
    diffs[name] = await timed('[data-diff-code]', text, commitNamed(name))
  }
  await page
    .getByRole('tab', { name: /^Git · / })
    .first()
    .click()
  // Lets the work of the last diff end before the rest is measured.
  await pause(3000)
  // Stays NaN on other systems, as the figures come from `/proc`.
  let idle = NaN
  if (process.platform === 'linux') {
    // In `stat`, the state and the parent's id follow the name. This finds a sleeping child of the
    // app's host whose command line names the sidecar.
    const sidecar = readdirSync('/proc').find(
      pid =>
        /^\d+$/.test(pid) &&
        readFileSync(`/proc/${pid}/stat`, 'utf8').includes(`) S ${app.host.pid} `) &&
        readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('velmora-sidecar'),
    )
    const before = processorTime(sidecar)
    await pause(10_000)
    idle = processorTime(sidecar) - before
  }
  await app.quit()
  rmSync(folder, { recursive: true, force: true })
  return [
    [`git status in ${FILES} files`, ms(status)],
    [
      '  until the commit pane shows the changes (aim: 1.5 times that)',
      `${ms(changes)}, ${(changes / status).toFixed(2)} times`,
    ],
    [`commit tree of ${COMMITS} commits (aim: under 150 ms)`, ms(graph)],
    ['commit of 300 files (aim: under 300 ms)', ms(diffs['Change 300 files'][0])],
    [
      `longest stop of the page with ${CHANGED_LINES} changed lines (at most 50 ms)`,
      ms(diffs['Rewrite the long file'][1]),
    ],
    [`  with ${CHANGED_LINES} added ones`, ms(diffs['Add a long file'][1])],
    ['a new file until it is seen, median (aim: within 1 s)', ms(median(seen))],
    ['processor time of the backend in 10 s at rest (aim: none)', ms(idle)],
  ]
}
