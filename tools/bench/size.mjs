/*
 * Compares the application on two generated profiles, made with the factors 1 and 10, to show
 * which costs grow with the data. Both are opened in turn for STARTS + 1 rounds, and round 0 only
 * prepares them. The later rounds collect start, quit and health check times. The last one also
 * runs with the loop monitor, and adds memory and the actions in ACTS. Stops of the processes pass
 * through one shared file, which is emptied before each phase and read after it.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { makeProfile } from '../make-profile.mjs'
import { buildMeasuredApp, openMeasuredApp, pause, readProcess } from '../measured-app.mjs'
import { root } from '../root.mjs'
import { median } from './start.mjs'

export const title = 'Ten times the data of an ordinary profile'
/**
 * Counted rounds. It must be at least 1, as round 0 isn't counted and a median of no values is
 * undefined.
 */
const STARTS = Number(process.env.BENCH_STARTS ?? 5)

/** Many enough for the median to leave out what the page still does for an earlier action, such as when a late answer arrives. */
const NAMES = [1, 2, 3, 4, 5, 6, 7, 8, 9]
/** Actions and their arguments; the median of the page's work is reported. */
const ACTS = {
  'switching tabs': [[1, 2, 3, 1, 2, 3, 1, 2, 3], n => window.store.activateTab(`tab-${n}`)],
  // Both projects are in the same tab in either profile.
  'switching projects': [
    [5, null, 7, null, 5, null, 7, null, 5, null, 7, null],
    n => window.store.setActiveSpace(n && window.store.state.data.projects[n].id),
  ],
  'renaming a tab': [NAMES, n => void window.store.renameTab('tab-1', `Name ${n}`)],
  'renaming a dashboard': [NAMES, n => void window.store.renameDashboard(window.dashboardTab, `Name ${n}`)],
  'news of a thread': [NAMES, n => void window.store.renameAiSession('thread-7', `Name ${n}`)],
  'opening and closing a tab': [
    [1, 2, 3],
    async () => {
      // The values 1, 2 and 3 aren't used here; they set the number of repetitions.
      await window.store.closeTab(window.store.newWorkspace().tabId)
    },
  ],
}

async function measureActs({ page, work }) {
  const figures = {}
  await page.evaluate(async () => {
    // The action that renames a dashboard runs in a later call and can't see these variables, so
    // the tab's id is kept on the window. It is read after the await, when the dashboard's tab is
    // the active one.
    const { openDashboard, state } = window.store
    await openDashboard(state.data.dashboards[0].id)
    window.dashboardTab = state.activeTabId
  })
  for (const [name, [values, act]] of Object.entries(ACTS)) {
    const times = []
    // The browser gets an action as source text, so it can use its argument and the page's
    // globals, but nothing from this module. Values run one after the other, as each builds on the
    // state that the one before left.
    for (const value of values) times.push(await work(() => page.evaluate(act, value)))
    figures[name] = median(times)
  }
  const opened = []
  const keys = []
  for (let n = 0; n < 4; n++) {
    opened.push(await work(() => page.keyboard.press('Control+k')))
    for (const key of ['d', 'e', 'p']) keys.push(await work(() => page.keyboard.press(key)))
    await page.keyboard.press('Escape')
    await page.keyboard.press('Escape')
    await pause(500)
  }
  // Of the four openings the first is left out; all twelve key presses count.
  return { ...figures, 'opening the palette': median(opened.slice(1)), 'a key in it': median(keys) }
}

/**
 * Asks the backend 100 times with pauses of 20 ms, so it watches for at least two seconds after
 * the start. The clock is the page's: a reply that waits because the page is busy counts as slow
 * too.
 */
async function measureHealth({ page }) {
  return page.evaluate(async () => {
    let slowest = 0
    for (let n = 0; n < 100; n++) {
      const asked = performance.now()
      await window.sidecar.invoke('health_check')
      slowest = Math.max(slowest, performance.now() - asked)
      await new Promise(done => setTimeout(done, 20))
    }
    return slowest
  })
}

/** The longest time for which a program didn't respond. */
const longestStop = (stops, program) =>
  Math.max(0, ...stops.filter(line => line.startsWith(program)).map(line => Number(line.split(' ')[1])))

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const stopsFile = join(folder, 'stops')
  // Node.js loads the module given with --import before the program itself, in every Node.js
  // process that receives these variables.
  const monitored = {
    NODE_OPTIONS: `--import ${pathToFileURL(join(root, 'tools', 'loop-monitor.mjs')).href}`,
    LOOP_MONITOR_FILE: stopsFile,
  }
  const homes = { small: join(folder, 'small'), large: join(folder, 'large') }
  // Nothing is timed yet, so the three can run side by side.
  await Promise.all([makeProfile(homes.small, 1), makeProfile(homes.large, 10), buildMeasuredApp()])
  const starts = { small: [], large: [] }
  const quits = { small: [], large: [] }
  const health = { small: [], large: [] }
  const memory = {}
  const acts = {}
  // A line holds a program's name and a number: from "backend 12" and "backend 62" longestStop
  // takes 62. Without a line for the program it gives 0.
  const readStops = () => readFileSync(stopsFile, 'utf8').split('\n')
  let stopsAfterStart = []
  let stops = []
  try {
    // Both profiles are measured alternately, so that other load affects both. The first start of each fills its caches.
    for (let n = 0; n <= STARTS; n++)
      for (const size of ['small', 'large']) {
        const app = await openMeasuredApp(homes[size], 1500, n === STARTS ? monitored : {})
        // Round 0 stores a dashboard instead, because measureActs opens the first one in the
        // profile.
        if (n) {
          starts[size].push(app.ready)
          // Drops the stops of the start itself. It also creates the file in rounds without the
          // monitor, where readStops would otherwise fail.
          writeFileSync(stopsFile, '')
          health[size].push(await measureHealth(app))
          // Each round replaces the value, so the one from the last, monitored round remains.
          if (size === 'large') stopsAfterStart = readStops()
        } else
          await app.page.evaluate(() =>
            window.sidecar.invoke('upsert_dashboard', {
              dashboardId: null,
              name: 'Day',
              icon: null,
              attachedProjectId: null,
              root: null,
            }),
          )
        if (n === STARTS) {
          // Read before the actions, so that what they allocate doesn't count.
          memory[size] = readProcess(app.backend).memory + readProcess(app.host.pid).memory
          // From here on the file holds stops during the actions, without those during the health
          // checks.
          writeFileSync(stopsFile, '')
          acts[size] = await measureActs(app)
          if (size === 'large') stops = readStops()
        }
        const quit = await app.quit()
        if (n) quits[size].push(quit)
        await pause(500)
      }
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
  const ms = value => `${value.toFixed(0)} ms`
  // With 400 ms and 500 ms this gives "1.25 times (400 ms, 500 ms)".
  const ratio = (small, large) => `${(large / small).toFixed(2)} times (${ms(small)}, ${ms(large)})`
  return [
    ['start (aim: at most 1.3 times)', ratio(median(starts.small), median(starts.large))],
    ['quit (aim: under 1 s)', ms(median(quits.large))],
    [
      'longest stop of the backend after a start (aim: under 50 ms)',
      ms(longestStop(stopsAfterStart, 'backend')),
    ],
    ['  slowest health check as the busy page hears it', ms(median(health.large))],
    ['its longest during all that follows (aim: under 50 ms)', ms(longestStop(stops, 'backend'))],
    ['longest stop of the process that runs git meanwhile', ms(longestStop(stops, 'git-process'))],
    [
      'memory of host and backend (aim: at most twice)',
      `${(memory.large / memory.small).toFixed(2)} times ${memory.small.toFixed(0)} MB`,
    ],
    ...Object.keys(acts.small).map(name => [
      `${name} (aim: at most 1.5 times)`,
      ratio(acts.small[name], acts.large[name]),
    ]),
  ]
}
