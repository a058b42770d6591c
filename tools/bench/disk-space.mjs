/*
 * Measures how long the backend takes to scan the disk space of eight projects, and how well it
 * answers other requests meanwhile. The projects are created and registered one by one; then the
 * scan and a series of small requests run side by side.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startBackend } from './ai-threads.mjs'

export const title = 'Disk space'

const PROJECTS = 8
const FILES = Number(process.env.BENCH_FILES ?? 1_000_000)
const IN_EACH = 5
const ms = value => `${value.toFixed(0)} ms`
const pause = time => new Promise(done => setTimeout(done, time))

/** Creates a project with as many installed files as on a busy machine. */
function fill(root) {
  // With a million files this makes 25,000 folders of five files in each project, spread over `p0`
  // to `p249` with a hundred folders in each.
  for (let n = 0; n < FILES / PROJECTS / IN_EACH; n++) {
    const inner = join(root, 'node_modules', `p${Math.floor(n / 100)}`, `d${n % 100}`)
    mkdirSync(inner, { recursive: true })
    for (let file = 0; file < IN_EACH; file++) writeFileSync(join(inner, `${file}.js`), '')
  }
  writeFileSync(join(root, 'package.json'), '{}')
  spawnSync('git', ['init', '-q'], { cwd: root })
}

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  // The temporary folder also serves as the home directory, in place of the user's own.
  const backend = startBackend(join(folder, 'data'), { HOME: folder })
  try {
    for (let n = 0; n < PROJECTS; n++) {
      const path = join(folder, `project-${n}`)
      fill(path)
      await backend.invoke('trust_git_repository', { cwd: path })
      await backend.invoke('add_project', { path })
    }
    let isOver = false
    const started = performance.now()
    // Not awaited yet: `isOver` ends the loop below, and the promise keeps the duration for the
    // result.
    const scan = backend.invoke('scan_disk', { worktreePaths: null }).then(() => {
      isOver = true
      return performance.now() - started
    })
    const answers = []
    // Asks one question at a time, with a short pause, until the scan has ended.
    while (!isOver) {
      const asked = performance.now()
      await backend.invoke('get_disk_keep', null)
      answers.push(performance.now() - asked)
      await pause(20)
    }
    // Of 100 sorted answers this takes the one at index 95.
    const slow = answers.toSorted((a, b) => a - b)[Math.floor(answers.length * 0.95)]
    return [
      [`${FILES.toLocaleString('en')} files measured (aim: 4 s a million)`, ms(await scan)],
      ['an answer of the backend meanwhile, 95 % (aim: 50 ms)', ms(slow)],
    ]
  } finally {
    await backend.end()
    rmSync(folder, { recursive: true, force: true })
  }
}
