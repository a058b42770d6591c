import { randomUUID } from 'node:crypto'
import { type ChildProcess, spawn, type StdioOptions } from 'node:child_process'
import { existsSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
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
    // A release has it beside the host.
    join(applicationFolder, name),
    ...builds.map(build => join(applicationFolder, '..', '..', 'target', build, name)),
  ].filter((path): path is string => Boolean(path))
  return candidates.find(path => existsSync(path)) ?? candidates[0]!
}

const LAUNCH = randomUUID()

export function spawnSidecarProcess(path: string, args: string[], dataFolder: string): ChildProcess {
  // The backend may be started anew while the application runs on.
  const env = { ...process.env, ORVO_DATA: dataFolder, ORVO_LAUNCH: LAUNCH }
  const stdio: StdioOptions = ['pipe', 'pipe', 'inherit']
  if (isFlatpak())
    return spawn(FLATPAK_SPAWN, flatpakSidecarArgs(stageFlatpakSidecar(path), args, env), { stdio })
  // Windows starts no script by its first line.
  const [program, ...before] = process.platform === 'win32' ? [process.execPath, path] : [path]
  return spawn(program!, [...before, ...args], {
    stdio,
    windowsHide: true,
    env: {
      ...env,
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
