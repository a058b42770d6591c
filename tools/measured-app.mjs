// Builds the application with access to the page's store, so that measurements can perform many actions quickly.
import { spawn, spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build, mergeConfig, loadConfigFromFile } from 'vite'
import { root } from './root.mjs'

/**
 * The rebuilt page and the copied programs both lie here, apart from `dist/app`, so a measured
 * build never overwrites the ordinary one.
 */
const folder = join(root, 'dist', 'measured')
export const pause = time => new Promise(done => setTimeout(done, time))

/**
 * Appends code to the page's entry module that puts the store on `window`, where `openMeasuredApp`
 * waits for it. For other modules null leaves the code as it is.
 */
const giveStore = {
  name: 'give-store',
  transform: (code, id) =>
    id.endsWith('/ui/main.ts')
      ? `${code}\nimport { useVelmora } from '@/store/useVelmora.ts'\nwindow.store = useVelmora()\n`
      : null,
}
export async function buildMeasuredApp() {
  const { config } = await loadConfigFromFile(
    { command: 'build', mode: 'production' },
    join(root, 'vite.config.ts'),
  )
  const outDir = join(folder, '.output', 'public')
  // The store makes the first window larger than its allowed size.
  const plugins = config.plugins.flat().filter(plugin => plugin?.name !== 'limit-first-window')
  // `mergeConfig` joins the two plugin lists, so `giveStore` is added to the remaining ones. With
  // `configFile: false` Vite doesn't load the configuration a second time, which would bring the
  // removed plugin back.
  await build(
    mergeConfig(
      { ...config, plugins },
      { configFile: false, logLevel: 'error', build: { outDir }, plugins: [giveStore] },
    ),
  )
  // The programs come from `dist/app`, which must have been built before: without that folder
  // `readdirSync` throws.
  mkdirSync(folder, { recursive: true })
  const app = join(root, 'dist', 'app')
  for (const name of readdirSync(app))
    if (/\.js(on)?$/.test(name)) cpSync(join(app, name), join(folder, name))
}

/** Memory of a process in megabytes, and its number of open files. */
export function readProcess(pid) {
  try {
    // The kernel gives Pss in kB, so 204800 becomes 200.
    const pss = /Pss:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))[1]
    return { memory: Number(pss) / 1024, files: readdirSync(`/proc/${pid}/fd`).length }
  } catch {
    // Without `/proc`, or when the process has ended, both values are NaN instead of an error.
    return { memory: NaN, files: NaN }
  }
}
/**
 * `pgrep` ends its list with a line break; unfiltered, the empty rest would become process 0.
 */
export const childrenOf = pid =>
  spawnSync('pgrep', ['-P', String(pid)], { encoding: 'utf8' })
    .stdout.split('\n')
    .filter(Boolean)
    .map(Number)

export async function openMeasuredApp(home, connectAfter = 0, more = {}) {
  const endpoint = join(home, 'endpoint')
  // An endpoint left by an earlier run would end the waiting loop below at once, with an old
  // address.
  rmSync(endpoint, { force: true })
  const { NODE_EXTRA_CA_CERTS: _, ...env } = process.env
  const started = performance.now()
  const host = spawn(process.execPath, [join(folder, 'main.js')], {
    stdio: 'ignore',
    env: {
      ...env,
      HOME: home,
      SHELL: '/bin/bash',
      XDG_RUNTIME_DIR: home,
      ORVO_PROFILE: join(home, 'profile'),
      ORVO_HEADLESS: '1',
      ORVO_TEST_ENDPOINT: endpoint,
      ORVO_SCRIPTED_AGENT: join(root, 'tests', 'support', 'scripted-agent.mjs'),
      ORVO_SCRIPTED_STEP_MS: '0',
      SIDECAR_PATH: join(root, 'target', 'debug', 'velmora-sidecar'),
      ...more,
    },
  })
  let address = ''
  while (!address) {
    if (host.exitCode !== null) throw new Error('The application ended while it started.')
    await pause(5)
    try {
      address = readFileSync(endpoint, 'utf8')
    } catch {
      // The endpoint doesn't exist yet.
    }
  }
  await pause(connectAfter)
  const browser = await chromium.connectOverCDP(address, { timeout: 120_000 })
  const page = browser.contexts()[0].pages()[0]
  await page.waitForFunction(() => window.store?.state.ready && !window.store.state.initializing, null, {
    timeout: 120_000,
  })
  // Page and tool count from different origins, so this is an absolute time. `ready` subtracts
  // this process's own origin and `started`, which leaves the milliseconds from spawning to the
  // shell's entry.
  const shown = await page.evaluate(
    () => performance.timeOrigin + performance.getEntriesByName('orvo-shell')[0].startTime,
  )
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })
  const read = async name =>
    (await devTools.send('Performance.getMetrics')).metrics.find(metric => metric.name === name).value

  /** Work of the page's main thread for an action, until it is idle. Hardly affected by other load on the machine. */
  async function work(act) {
    const before = await read('TaskDuration')
    await act()
    let last = before
    for (;;) {
      await pause(250)
      const now = await read('TaskDuration')
      // The metric is in seconds: the page counts as idle once 250 ms have added less than 5 ms of
      // work. Readings of 2.000 before, then 2.300 and 2.303, give about 303 ms.
      if (now - last < 0.005) return (now - before) * 1000
      last = now
    }
  }
  return {
    page,
    host,
    devTools,
    read,
    work,
    ready: shown - performance.timeOrigin - started,
    backend: childrenOf(host.pid).find(pid =>
      readFileSync(`/proc/${pid}/cmdline`, 'latin1').includes('velmora-sidecar'),
    ),
    async quit() {
      await browser.close().catch(() => {})
      // Listens before the signal is sent, so that a quick exit isn't missed.
      const ended = new Promise(done => host.once('exit', done))
      const asked = performance.now()
      host.kill()
      await ended
      return performance.now() - asked
    },
  }
}
