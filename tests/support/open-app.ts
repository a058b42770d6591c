import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { chromium, type Locator, type Page } from 'playwright-core'

export interface OpenApp {
  page: Page
  host: ChildProcess
  /** The process id of the backend that runs now. */
  backendPid: () => number
  /** A folder of this test alone, removed at its end; the profile and the home folder lie in it. */
  folder: string
  /** What the host and the backend wrote to their error output. */
  output: () => string
  quit: () => Promise<void>
}

const root = resolve(import.meta.dirname, '..', '..')

export function makeTestFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-test-'))
  mkdirSync(join(folder, 'home'))
  return folder
}

export function startHost(folder: string, args: string[] = [], env: NodeJS.ProcessEnv = {}): ChildProcess {
  const home = join(folder, 'home')
  return spawn(process.execPath, [join(root, 'dist', 'app', 'main.js'), ...args], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: {
      PATH: process.env.PATH,
      LANG: 'C.UTF-8',
      HOME: home,
      XDG_RUNTIME_DIR: folder,
      ORVO_PROFILE: join(folder, 'profile'),
      ORVO_HEADLESS: '1',
      ORVO_TEST_ENDPOINT: join(folder, 'endpoint'),
      ...env,
    },
  })
}

const pointers = new WeakMap<Page, { x: number; y: number }>()
type Click = (this: Locator, options: Parameters<Locator['click']>[0]) => Promise<void>

type Watched = typeof globalThis & { sentAt?: number; heard?: Record<string, boolean> }
function watchSending(): void {
  addEventListener('keydown', ({ key }) => key === 'Enter' && ((globalThis as Watched).sentAt = Date.now()), {
    capture: true,
  })
}
/** A hand comes from the keyboard. */
const REACH_MS = 750
/** And nobody answers an agent before they have read what it asks. */
const ANSWERS = '[data-shortcut-scope="aiPendingInput"]'

/** Whoever sees that nothing happened presses once more. */
const pressUntilHeard = (press: Click, event = 'pointerdown'): Click =>
  async function (options) {
    const watch = (_: unknown, event: string) => {
      const heard = ((globalThis as Watched).heard ??= {})
      if (!(event in heard)) document.addEventListener(event, () => (heard[event] = true), { capture: true })
      heard[event] = false
      return window === window.top
    }
    const isHeard = (event: string) => (globalThis as Watched).heard?.[event] !== false
    for (let tries = 0; tries < 4; tries++) {
      const isWatched = await this.evaluate(watch, event, options)
      await press.call(this, options)
      // A press may also close the page.
      if (
        !isWatched ||
        (await this.page()
          .evaluate(isHeard, event)
          .catch(() => true))
      )
        return
      // Sooner it would be the second half of a double click.
      await this.page().waitForTimeout(600)
    }
  }

/**
 * The application leaves out a press on what has only just come under the resting pointer, or in the way of a hand: people
 * see it first.
 */
function pressAsAHand(page: Page): void {
  const locators = Object.getPrototypeOf(page.locator('html')) as {
    click: Click
    dblclick: Click
    tap: Click
    pressAtOnce?: Click
  }
  if (locators.pressAtOnce) return
  const pressAtOnce = (locators.pressAtOnce = pressUntilHeard(locators.click))
  locators.tap = pressUntilHeard(locators.tap)
  locators.dblclick = pressUntilHeard(locators.dblclick, 'dblclick')
  locators.click = async function (options) {
    const shownIn = this.page()
    const box = await this.boundingBox(options)
    const centre = box && { x: box.x + box.width / 2, y: box.y + box.height / 2 }
    const pointer = pointers.get(shownIn)
    if (
      pointer &&
      centre &&
      Math.abs(pointer.x - centre.x) <= box.width / 2 &&
      Math.abs(pointer.y - centre.y) <= box.height / 2
    )
      await shownIn.waitForTimeout(950)
    const sentAt = await shownIn.evaluate(() => (globalThis as Watched).sentAt ?? 0)
    if (await this.evaluate((element, answers) => element.closest(answers) !== null, ANSWERS))
      await shownIn.waitForTimeout(REACH_MS)
    const left = sentAt + REACH_MS - Date.now()
    if (left > 0) await shownIn.waitForTimeout(left)
    await pressAtOnce.call(this, options)
    if (centre) pointers.set(shownIn, centre)
  }
}

/** The page of the window whose host has told its address in the test's folder. */
export async function connectPage(folder: string): Promise<Page> {
  const browser = await chromium.connectOverCDP(readFileSync(join(folder, 'endpoint'), 'utf8'))
  const [page] = browser.contexts()[0]!.pages()
  if (!page) throw new Error('The window has no page.')
  await page.addInitScript(watchSending)
  await page.evaluate(watchSending)
  pressAsAHand(page)
  return page
}

/** The built application with a real backend and browser, in a home folder of its own. */
export async function openApp({
  folder = makeTestFolder(),
  env = {} as NodeJS.ProcessEnv,
} = {}): Promise<OpenApp> {
  const endpoint = join(folder, 'endpoint')
  rmSync(endpoint, { force: true })
  const host = startHost(folder, [], env)
  let output = ''
  host.stderr!.on('data', chunk => (output += chunk))
  const started = Date.now()
  while (!existsSync(endpoint) || !readFileSync(endpoint, 'utf8')) {
    if (host.exitCode !== null || Date.now() - started > 60_000) {
      host.kill()
      throw new Error(`The host did not start.\n${output}`)
    }
    await new Promise(done => setTimeout(done, 20))
  }
  const page = await connectPage(folder)
  return {
    page,
    host,
    folder,
    output: () => output,
    backendPid: () =>
      Number(
        spawnSync('pgrep', ['-P', String(host.pid), '-f', 'velmora-sidecar'], { encoding: 'utf8' }).stdout,
      ),
    async quit() {
      await page
        .context()
        .browser()
        ?.close()
        .catch(() => {})
      if (host.exitCode !== null) return
      const ended = new Promise(done => host.once('exit', done))
      host.kill('SIGTERM')
      await ended
    },
  }
}
