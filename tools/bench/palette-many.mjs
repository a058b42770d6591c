/*
 * Measures the main thread's work for opening the command palette and for typing in it, with 30
 * repositories that have many worktrees, branches, tasks and threads. Repositories are made on
 * disk and registered through the backend first, then the page is reloaded and given simulated
 * threads. A first opening that isn't counted loads the git data, and the counted openings follow
 * once it has arrived. Work is read from a counter of the browser instead of a clock, so idle
 * waiting doesn't add to the results.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildMeasuredApp, openMeasuredApp, pause } from '../measured-app.mjs'

export const title = 'Command palette with many projects'

const PROJECTS = 30
const WORKTREES = 10
const BRANCHES = 20
const THREADS = 30
const TASKS = 50
const OPENINGS = 5
/**
 * The palette gets these texts letter by letter, which makes 37 timed inputs for each opening: 13,
 * 5, 8 and 11.
 */
const WORDS = ['deploy shop 4', 'merge', 'new task', 'open folder']
const ms = value => `${value.toFixed(1)} ms`
const median = values => values.toSorted((a, b) => a - b)[values.length >> 1]

/**
 * Creates a repository with 31 branches: main, 20 topics and one for each of the 10 worktrees. A
 * git command that fails throws and ends the run.
 */
function makeRepository(path) {
  // The identity is given with each command, so committing works on a machine where git has none
  // configured.
  const git = (...args) =>
    execFileSync('git', ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.org', ...args], {
      cwd: path,
      stdio: 'ignore',
    })
  mkdirSync(path, { recursive: true })
  const scripts = Object.fromEntries(['build', 'test', 'deploy', 'lint'].map(name => [name, 'true']))
  writeFileSync(join(path, 'package.json'), JSON.stringify({ scripts }))
  git('init', '-qb', 'main')
  git('add', '.')
  // Branches and worktrees need a commit to start from, so this comes before both loops.
  git('commit', '-qm', 'Begin')
  for (let n = 0; n < BRANCHES; n++) git('branch', `topic-${n}`)
  // Worktrees lie beside the repository, not in it: project-3 gets project-3-work-0 and so on.
  for (let n = 0; n < WORKTREES; n++) git('worktree', 'add', '-qb', `work-${n}`, `${path}-work-${n}`)
}
/** Adds repositories with worktrees, branches and tasks. */
async function fill(page, projects) {
  for (const path of projects) {
    makeRepository(path)
    await page.evaluate(
      async ([path, count]) => {
        const { invoke } = window.sidecar
        await invoke('trust_git_repository', { cwd: path })
        const { projects } = await invoke('add_project', { path })
        // The answer lists all projects, not just the new one, so the id is found by the path.
        const { id: projectId } = projects.find(project => project.path === path)
        await invoke('scan_project', { projectId })
        // Tasks are created one after another, 50 for each project and 1,500 in all.
        for (let n = 0; n < count; n++) {
          const draft = { title: `Task ${n} for the shop`, body: '', status: 'backlog', size: null }
          await invoke('create_task', { projectId, draft })
        }
      },
      [path, TASKS],
    )
  }
}
/** Simulates the backend's events for threads in all projects. */
function tellThreads(count, projects) {
  // Runs in the page from its source text, so whatever it needs from this module must come in as
  // an argument.
  const updatedAt = new Date().toISOString()
  for (let i = 0; i < count; i++) {
    // Goes through the projects in turn, so 900 threads give each of the 30 projects 30.
    const cwd = projects[i % projects.length]
    window.store.handleAiThreadSummaryChanged({
      summary: {
        threadId: `t${i}`,
        title: `Thread number ${i} about the shop`,
        provider: 'scripted',
        cwd,
        projectRootPath: cwd,
        purpose: 'default',
        archived: false,
        unreadBadge: null,
        agentNotification: null,
        lastTurnId: null,
        activity: 'idle',
        busy: false,
        snippet: '',
        links: [],
        fileChanges: null,
        subagents: { total: 0, running: 0, needsYou: 0 },
        background: { running: 0 },
        backgroundTop: [],
        grid: [],
        tools: [],
        updatedAt,
        createdAt: updatedAt,
        pending: [],
      },
    })
  }
}
/** Work of the page's main thread for opening the palette or typing a letter, including layout. */
async function timeOf({ page, read }, text) {
  // An empty text means that the palette is to be opened; other text replaces the content of the
  // focused input. The counter is in seconds and the result in milliseconds.
  const before = await read('TaskDuration')
  await page.evaluate(async text => {
    if (text) {
      const input = document.activeElement
      input.value = text
      // Setting the value from a script fires no event, so the page would not notice the new text
      // without this one.
      input.dispatchEvent(new InputEvent('input', { bubbles: true }))
      // Options of the previous text may still be visible, so the page gets a turn to react before
      // the check below can succeed.
      await new Promise(done => setTimeout(done))
    } else {
      const key = { key: 'k', code: 'KeyK', ctrlKey: true, bubbles: true, cancelable: true }
      document.activeElement.dispatchEvent(new KeyboardEvent('keydown', key))
    }
    do await new Promise(done => setTimeout(done))
    while (!document.querySelector('[role=option]')?.checkVisibility())
    // Asking for a rectangle forces pending layout to happen now, so that its cost falls within
    // the measurement.
    document.body.getBoundingClientRect()
  }, text)
  return ((await read('TaskDuration')) - before) * 1000
}

export async function measure() {
  await buildMeasuredApp()
  const home = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const projects = Array.from({ length: PROJECTS }, (_, n) => join(home, 'work', `project-${n}`))
  const app = await openMeasuredApp(home)
  const { page } = app
  try {
    await fill(page, projects)
    await page.reload()
    await page.waitForFunction(() => window.store?.state.ready && !window.store.state.initializing)
    // Has to follow the reload, which gives the page a new store without these threads.
    await page.evaluate(`(${tellThreads.toString()})(${THREADS * PROJECTS}, ${JSON.stringify(projects)})`)
    // The first opening reads branches and worktrees of all repositories.
    await page.keyboard.press('Control+k')
    // Waits until all 30 projects have both their worktrees and their branches. Otherwise the work
    // of loading them would leak into the counted openings.
    await page.waitForFunction(
      count => {
        const { linkedWorktrees, repoSnapshots } = window.store.state.git
        return (
          Object.values(linkedWorktrees).filter(list => list.length).length === count &&
          Object.values(repoSnapshots).filter(one => one?.branches).length === count
        )
      },
      PROJECTS,
      { timeout: 60_000 },
    )
    await pause(3000)
    await page.keyboard.press('Escape')
    await pause(500)

    const opened = []
    const first = []
    const keys = []
    for (let n = 0; n < OPENINGS; n++) {
      opened.push(await timeOf(app, ''))
      await page.locator('input[role=combobox]:focus').waitFor()
      // The minimum time that a person needs between the shortcut and the first letter.
      await pause(200)
      for (const text of WORDS)
        for (let end = 1; end <= text.length; end++) {
          // The slice has at least one letter, so timeOf takes it as typing. The first letter of a
          // later word replaces the whole previous word.
          const time = await timeOf(app, text.slice(0, end))
          // Only the very first letter after an opening counts as first. Five openings give 5 such
          // times and 180 in the other list.
          if (end === 1 && text === WORDS[0]) first.push(time)
          else keys.push(time)
        }
      await page.keyboard.press('Escape')
      // The next opening must start from a closed palette, or its check would find the old
      // options.
      await page.locator('input[role=combobox]').waitFor({ state: 'detached' })
      await pause(700)
    }
    return [
      [
        `opening it with ${PROJECTS} projects and ${PROJECTS * WORKTREES} worktrees, median`,
        ms(median(opened)),
      ],
      ['  the first time', ms(opened[0])],
      ['the first letter, median (aim: 50 ms)', ms(median(first))],
      ['  the first time', ms(first[0])],
      ['from each further letter to its results, median (aim: 16 ms)', ms(median(keys))],
      ['  the slowest', ms(Math.max(...keys))],
    ]
  } finally {
    await app.quit()
    rmSync(home, { recursive: true, force: true })
  }
}
