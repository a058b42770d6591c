import { spawn, spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { root } from '../root.mjs'

export const title = 'Start, requests and memory'

export const median = list => list.toSorted((a, b) => a - b)[Math.floor(list.length / 2)]
/** Adds a project whose files belong to the person, so that nothing waits for a question. */
export const addOwnProject = (page, path) =>
  page.evaluate(async cwd => {
    await window.sidecar.invoke('trust_git_repository', { cwd })
    return await window.sidecar.invoke('add_project', { path: cwd })
  }, path)
const ms = value => `${value.toFixed(value < 10 ? 2 : 0)} ms`

/**
 * Starts the built application with its own profile. `ready`: time until the window can be used. For an exact value connect
 * later, as rendering is slower while a debugger is connected.
 */
export async function openApp(folder, connectAfter = 0, more = {}) {
  const endpoint = join(folder, 'endpoint')
  rmSync(endpoint, { force: true })
  const started = performance.now()
  // Additional certificates would take Node.js 30 ms to read at every start.
  const { NODE_EXTRA_CA_CERTS: _, ...env } = process.env
  const host = spawn(process.execPath, [join(root, 'dist', 'app', 'main.js')], {
    stdio: 'ignore',
    env: {
      ...env,
      HOME: folder,
      XDG_RUNTIME_DIR: folder,
      ORVO_PROFILE: join(folder, 'profile'),
      ORVO_HEADLESS: '1',
      ORVO_TEST_ENDPOINT: endpoint,
      ...more,
    },
  })
  let address = ''
  while (!address) {
    await new Promise(done => setTimeout(done, 5))
    try {
      address = readFileSync(endpoint, 'utf8')
    } catch {
      // The endpoint doesn't exist yet.
    }
  }
  await new Promise(done => setTimeout(done, connectAfter))
  const browser = await chromium.connectOverCDP(address)
  const page = browser.contexts()[0].pages()[0]
  await page.getByLabel('Project explorer', { exact: true }).waitFor()
  const shown = await page.evaluate(
    () => performance.timeOrigin + performance.getEntriesByName('orvo-shell')[0].startTime,
  )
  return {
    page,
    host,
    ready: shown - performance.timeOrigin - started,
    async quit() {
      await browser.close().catch(() => {})
      const ended = new Promise(done => host.once('exit', done))
      host.kill()
      await ended
    },
  }
}

/** Scrolls an element with the wheel, and counts rendered and dropped frames. */
export async function measureScrolling(page, place, step) {
  await place.hover()
  await page.evaluate(() => {
    window.frameTimes = []
    const frame = time => {
      window.frameTimes.push(time)
      window.framing = requestAnimationFrame(frame)
    }
    window.framing = requestAnimationFrame(frame)
  })
  for (let i = 0; i < 120; i++) {
    await page.mouse.wheel(0, step)
    await new Promise(done => setTimeout(done, 16))
  }
  return page.evaluate(() => {
    cancelAnimationFrame(window.framing)
    const gaps = window.frameTimes.slice(1).map((time, i) => time - window.frameTimes[i])
    const dropped = gaps.reduce((sum, gap) => sum + Math.max(0, Math.round(gap / (1000 / 60)) - 1), 0)
    return { drawn: gaps.length, dropped, longest: Math.max(...gaps) }
  })
}

/** Starts the same browser with a minimal page that reports when it was rendered. */
async function openBare(folder, port, drawn) {
  const started = performance.now()
  const child = spawn(
    process.env.ORVO_BROWSER ?? 'chromium',
    [
      `--app=http://127.0.0.1:${port}/`,
      `--user-data-dir=${join(folder, 'bare')}`,
      '--headless=new',
      '--no-first-run',
      '--disable-background-networking',
      '--remote-debugging-port=0',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
    { stdio: 'ignore' },
  )
  await new Promise(done => (drawn.done = done))
  const time = performance.now() - started
  const ended = new Promise(done => child.once('exit', done))
  child.kill()
  await ended
  return time
}

/** Size of the files that the browser needs for the first frame. */
function sizeOfFirstFiles() {
  const page = join(root, 'dist', 'app', '.output', 'public')
  const files = readFileSync(join(page, 'index.html'), 'utf8').matchAll(/\/assets\/[^"]+/g)
  return [...files].reduce((sum, [file]) => sum + statSync(join(page, file)).size, 0)
}

/** Processor time of a process in milliseconds; Linux counts in hundredths of a second. */
function readWork(pid) {
  const [, fields] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')
  const [user, system] = fields.split(' ').slice(11, 13).map(Number)
  return (user + system) * 10
}
/** After this time the page has loaded the code of all panes, and host and backend are idle. */
const IDLE_MS = 6000

/** The backend stores its compiled code ten seconds after its start. */
const FIRST_MS = 12_000

/** Waits until processes that were just ended are gone. */
const settle = () => new Promise(done => setTimeout(done, 1000))

export async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-bench-'))
  const drawn = { done: () => {} }
  const server = createServer((request, response) => {
    if (request.url === '/drawn') drawn.done()
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(
        '<body>Hello<script>requestAnimationFrame(()=>requestAnimationFrame(()=>fetch("/drawn")))</script>',
      )
  })
  await new Promise(done => server.listen(0, '127.0.0.1', done))

  const bare = []
  const ours = []
  let app
  for (let n = 0; n < 6; n++) {
    // The first start creates the profile and the backend's compile cache.
    if (n === 1) await new Promise(done => setTimeout(done, FIRST_MS))
    await app?.quit()
    await settle()
    bare.push(await openBare(folder, server.address().port, drawn))
    await settle()
    app = await openApp(folder, 1000)
    ours.push(app.ready)
  }
  server.close()
  const [static_, shell] = [median(bare.slice(1)), median(ours.slice(1))]

  const backend = spawnSync('pgrep', ['-P', String(app.host.pid), '-f', 'velmora-sidecar'])
    .stdout.toString()
    .trim()
  await new Promise(done => setTimeout(done, IDLE_MS))
  const isLinux = process.platform === 'linux'
  const work = isLinux ? [app.host.pid, backend].map(readWork) : [NaN, NaN]

  const requests = await app.page.evaluate(async () => {
    const times = []
    for (let n = 0; n < 500; n++) {
      const asked = performance.now()
      await window.sidecar.invoke('health_check')
      times.push(performance.now() - asked)
    }
    return times
  })
  const memory = pid =>
    Number(/Pss:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))[1]) / 1024
  const [host, sidecar] = isLinux ? [memory(app.host.pid), memory(backend)] : [NaN, NaN]
  await app.quit()
  rmSync(folder, { recursive: true, force: true })
  return [
    ['browser alone with a static page', ms(static_)],
    [
      'from start to a usable shell (aim: at most 1.5 times that)',
      `${ms(shell)}, ${(shell / static_).toFixed(2)} times`,
    ],
    ['files of the first window (aim: under 2 MB)', `${(sizeOfFirstFiles() / 1e6).toFixed(2)} MB`],
    ['page to backend and back, median (aim: under 2 ms)', ms(median(requests))],
    ['work of host and backend until they rest', work.map(ms).join(' + ')],
    ['memory of host and backend (aim: under 150 MB)', `${host.toFixed(0)} + ${sidecar.toFixed(0)} MB`],
  ]
}
