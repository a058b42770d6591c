import { randomUUID } from 'node:crypto'
import { type ChildProcess, spawn, type StdioOptions } from 'node:child_process'
import { closeSync, existsSync, openSync, readSync, statSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { OWN_NODE } from '@system/own-start.ts'
import { FLATPAK_SPAWN, flatpakSidecarArgs, isFlatpak, stageFlatpakSidecar } from './flatpak.ts'

const applicationFolder = dirname(fileURLToPath(import.meta.url))
/** URL of the development server. */
export const RENDERER_URL = process.env.ORVO_DEV_SERVER || undefined
export const isDev = RENDERER_URL !== undefined

/** Path of the backend; if it isn't built yet, the path where it will be. */
export function resolveSidecarBinaryPath(): string {
  const name = 'velmora-sidecar'
  const builds = isDev ? ['debug', 'release'] : ['release', 'debug']
  const candidates = [
    process.env.SIDECAR_PATH,
    // In a release it is an executable beside the host.
    join(applicationFolder, process.platform === 'win32' ? `${name}.exe` : name),
    ...builds.map(build => join(applicationFolder, '..', '..', 'target', build, name)),
  ].filter((path): path is string => Boolean(path))
  return candidates.find(path => existsSync(path)) ?? candidates[0]!
}

const LAUNCH = randomUUID()

/** Whether the backend is a script for Node.js, as when built from source; in a release it is an executable. */
function isNodeScript(path: string): boolean {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const head = Buffer.alloc(80)
    readSync(file, head)
    return /^#!.*\bnode\n/.test(head.toString())
  } catch {
    // The file is still being built.
    return false
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

/** Adds the folder of our own Node.js to the search path, as agents need its `npx` if none is installed. */
const searchPath = (): string => [process.env.PATH, dirname(process.execPath)].filter(Boolean).join(delimiter)

/**
 * Size of the thread pool. Accessing a disconnected network drive blocks a thread, and with the default of four, access to all
 * other files would soon be blocked, too.
 */
const THREADS = process.env.UV_THREADPOOL_SIZE ? {} : { UV_THREADPOOL_SIZE: '32', ORVO_THREADS: '32' }

export function spawnSidecarProcess(path: string, args: string[], dataFolder: string): ChildProcess {
  // `ORVO_LAUNCH` stays the same if the backend restarts while the application is running.
  const env = { ...process.env, ...THREADS, ORVO_DATA: dataFolder, ORVO_LAUNCH: LAUNCH }
  const stdio: StdioOptions = ['pipe', 'pipe', 'inherit']
  if (isFlatpak())
    return spawn(FLATPAK_SPAWN, flatpakSidecarArgs(stageFlatpakSidecar(path), args, env), { stdio })
  // The `node` in the search path may be another version, or missing if Orvo was started from the desktop.
  const [program, ...before] = isNodeScript(path) ? [process.execPath, path] : [path]
  return spawn(program!, [...before, ...args], {
    stdio,
    windowsHide: true,
    env: {
      ...env,
      // On Windows, `env` also has this variable as "Path". Node.js then passes on "PATH", the first in alphabetical order.
      PATH: searchPath(),
      // The backend serves the page to paired devices, too.
      ORVO_PAGE: join(applicationFolder, '.output', 'public'),
      VELMORA_HOST_EXECUTABLE: OWN_NODE,
      VELMORA_HOST_ARGS: JSON.stringify([join(applicationFolder, 'main.js')]),
    },
  })
}

/** Resolves when the process has ended; kills it after the timeout. */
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

/** Calls `onRebuilt` when the backend's executable has been replaced. */
export function watchSidecarBinary(path: string, onRebuilt: () => void): () => void {
  const identity = () => {
    const file = statSync(path, { throwIfNoEntry: false })
    return file?.size ? `${file.ino} ${file.mtimeMs} ${file.size}` : null
  }
  let started = identity()
  let seen = started
  const timer = setInterval(() => {
    const now = identity()
    // The build is complete when two checks find the same file.
    if (now && now === seen && now !== started) {
      started = now
      onRebuilt()
    }
    seen = now
  }, 500)
  timer.unref()
  return () => clearInterval(timer)
}
