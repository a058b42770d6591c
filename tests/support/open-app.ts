import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { chromium, type Page } from 'playwright-core'
import { trustRepository } from '../../backend/git/trust.ts'
import { BackendClient, NO_AGENTS } from './backend-client.ts'
import { makePersonHome, personVariables, watchPerson } from './person-home.ts'

export interface OpenApp {
  page: Page
  host: ChildProcess
  backendPid: () => number
  /** Folder of this test, which contains the profile and the home folder. Deleted at the end. */
  folder: string
  /** Error output of the host and the backend. */
  output: () => string
  quit: () => Promise<void>
}

const root = resolve(import.meta.dirname, '..', '..')

export function makeTestFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orvo-test-'))
  makePersonHome(join(folder, 'home'))
  return folder
}

/** Ends the application when the tests are killed. It would otherwise run on unseen, with its browser. */
function endWithTests(host: ChildProcess): void {
  // The pipe to this shell closes with the process that runs the tests.
  const watcher = spawn('sh', ['-c', 'read _; kill "$1"', 'sh', String(host.pid)], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  host.once('exit', () => watcher.kill('SIGKILL'))
}

export function startHost(folder: string, args: string[] = [], env: NodeJS.ProcessEnv = {}): ChildProcess {
  const home = join(folder, 'home')
  const host = spawn(process.execPath, [join(root, 'dist', 'app', 'main.js'), ...args], {
    stdio: ['ignore', 'ignore', 'pipe'],
    env: {
      ...personVariables(home),
      XDG_RUNTIME_DIR: folder,
      ORVO_BROWSER: process.env.ORVO_BROWSER,
      ORVO_PROFILE: join(folder, 'profile'),
      ORVO_HEADLESS: '1',
      ORVO_TEST_ENDPOINT: join(folder, 'endpoint'),
      ORVO_AGENT_REGISTRY: NO_AGENTS,
      ...env,
    },
  })
  endWithTests(host)
  return host
}

/** Connects to the window whose host has written its address to the test's folder. */
export async function connectPage(folder: string): Promise<Page> {
  const browser = await chromium.connectOverCDP(readFileSync(join(folder, 'endpoint'), 'utf8'))
  const [page] = browser.contexts()[0]!.pages()
  if (!page) throw new Error('The window has no page.')
  return page
}

/** Says yes for the person to the files of all folders that they have so far. About a repository, they are still asked. */
export function trustOwnFolders(folder: string): void {
  const { ORVO_DATA } = process.env
  process.env.ORVO_DATA = join(folder, 'profile', 'data')
  const home = join(folder, 'home')
  for (const name of readdirSync(home))
    if (!name.startsWith('.') && !existsSync(join(home, name, '.git'))) trustRepository(join(home, name))
  if (ORVO_DATA === undefined) delete process.env.ORVO_DATA
  else process.env.ORVO_DATA = ORVO_DATA
}

interface AppStart {
  folder?: string
  env?: NodeJS.ProcessEnv
  settings?: Partial<AppSettings>
  /** Folders of projects that are already added. */
  projects?: string[]
}

/** Starts the built application with a real backend and browser, in its own home folder. */
export async function openApp({
  folder = makeTestFolder(),
  env = {},
  settings,
  projects = [],
}: AppStart = {}): Promise<OpenApp> {
  trustOwnFolders(folder)
  // Settings and projects are added before the start, as the page would need a reload otherwise.
  if (settings || projects.length) {
    const backend = new BackendClient(join(folder, 'profile', 'data'), { HOME: join(folder, 'home'), ...env })
    if (settings) await backend.invoke('save_settings', { settings: settings as AppSettings })
    for (const path of projects) await backend.invoke('add_project', { path })
    await backend.end()
  }
  const endpoint = join(folder, 'endpoint')
  rmSync(endpoint, { force: true })
  const browserProfile = join(folder, 'profile', 'browser')
  const { ORVO_TEST_BROWSER_PROFILE: installed } = process.env
  if (installed && !existsSync(browserProfile)) cpSync(installed, browserProfile, { recursive: true })
  const checkPerson = watchPerson(join(folder, 'home'))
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
      if (host.exitCode === null) {
        const ended = new Promise(done => host.once('exit', done))
        host.kill('SIGTERM')
        await ended
      }
      checkPerson()
    },
  }
}
