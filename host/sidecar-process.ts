import { randomUUID } from 'node:crypto'
import { type ChildProcess, spawn, type StdioOptions } from 'node:child_process'
import { closeSync, existsSync, openSync, readSync, statSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { FLATPAK_SPAWN, flatpakSidecarArgs, isFlatpak, stageFlatpakSidecar } from './flatpak.ts'

const applicationFolder = dirname(fileURLToPath(import.meta.url))
/** Where the page comes from while it is being worked on. */
export const RENDERER_URL = process.env.ORVO_DEV_SERVER || undefined
export const isDev = RENDERER_URL !== undefined

/** The backend to start; when there is none yet, the place where it will be. */
export function resolveSidecarBinaryPath(): string {
  const name = 'velmora-sidecar'
  const builds = isDev ? ['debug', 'release'] : ['release', 'debug']
  const candidates = [
    process.env.SIDECAR_PATH,
    // A release has it beside the host, as a program of its own.
    join(applicationFolder, process.platform === 'win32' ? `${name}.exe` : name),
    ...builds.map(build => join(applicationFolder, '..', '..', 'target', build, name)),
  ].filter((path): path is string => Boolean(path))
  return candidates.find(path => existsSync(path)) ?? candidates[0]!
}

const LAUNCH = randomUUID()

/** Whether it is run by Node.js: built from source it is a script, in a release a program of its own. */
function isNodeScript(path: string): boolean {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const head = Buffer.alloc(80)
    readSync(file, head)
    return /^#!.*\bnode\n/.test(head.toString())
  } catch {
    // It is still being built.
    return false
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** Where the person's search path has no `npx` for the agents, the one beside our own Node.js serves. */
const searchPath = (): NodeJS.ProcessEnv =>
  process.platform === 'win32'
    ? {}
    : { PATH: [process.env.PATH, dirname(process.execPath)].filter(Boolean).join(delimiter) }

/**
 * Whoever looks into a lost network disk keeps a thread until that is back: with the usual four, looks into all other folders
 * would soon wait, too.
 */
const THREADS = process.env.UV_THREADPOOL_SIZE ? {} : { UV_THREADPOOL_SIZE: '32', ORVO_THREADS: '32' }

export function spawnSidecarProcess(path: string, args: string[], dataFolder: string): ChildProcess {
  // The backend may be started anew while the application runs on.
  const env = { ...process.env, ...THREADS, ORVO_DATA: dataFolder, ORVO_LAUNCH: LAUNCH }
  const stdio: StdioOptions = ['pipe', 'pipe', 'inherit']
  if (isFlatpak())
    return spawn(FLATPAK_SPAWN, flatpakSidecarArgs(stageFlatpakSidecar(path), args, env), { stdio })
  // The first `node` of the search path may be another version, or there is none when a desktop starts us.
  const [program, ...before] = isNodeScript(path) ? [process.execPath, path] : [path]
  return spawn(program!, [...before, ...args], {
    stdio,
    windowsHide: true,
    env: {
      ...env,
      ...searchPath(),
      // Paired devices are shown the same page.
      ORVO_PAGE: join(applicationFolder, '.output', 'public'),
      VELMORA_HOST_EXECUTABLE: process.execPath,
      VELMORA_HOST_ARGS: JSON.stringify([join(applicationFolder, 'main.js')]),
    },
  })
}

/** Settles when the process has ended, killing it once the time is over. */
export function waitForChildExit(child: ChildProcess, timeoutMs: number): Promise<void> {
  return new Promise(resolve => {
    if (child.exitCode !== null || child.signalCode !== null || child.pid === undefined) return resolve()
    const forced = setTimeout(() => child.kill('SIGKILL'), timeoutMs)
    const ended = () => {
      clearTimeout(forced)
      resolve()
    }
    child.once('exit', ended)
    child.once('error', ended)
  })
}

/** Calls `onRebuilt` whenever another build of the backend lies at its place. */
export function watchSidecarBinary(path: string, onRebuilt: () => void, pollIntervalMs = 500): () => void {
  const identity = () => {
    const file = statSync(path, { throwIfNoEntry: false })
    return file?.size ? `${file.ino} ${file.mtimeMs} ${file.size}` : null
  }
  let started = identity()
  let seen = started
  const timer = setInterval(() => {
    const now = identity()
    // A build writes for a while; it is over when two looks find the same file.
    if (now && now === seen && now !== started) {
      started = now
      onRebuilt()
    }
    seen = now
  }, pollIntervalMs)
  timer.unref()
  return () => clearInterval(timer)
}
