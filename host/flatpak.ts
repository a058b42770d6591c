import { createHash, randomUUID } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join } from 'node:path'

// In a Flatpak the window runs in a sandbox. The person's scripts must run outside, and so does the backend.

const flatpakAppId = 'app.orvo.Orvo'
export const FLATPAK_SPAWN = '/usr/bin/flatpak-spawn'
/** Environment variables that are passed to the backend; it gets no others from the sandbox. */
const PASSED_ON = ['VELMORA_WEB_URL', 'ORVO_DATA']

export function isFlatpak(): boolean {
  return process.platform === 'linux' && process.env.FLATPAK_ID === flatpakAppId
}

function stagingArea(): string {
  return process.env.XDG_CACHE_HOME || join(homedir(), '.var', 'app', flatpakAppId, 'cache')
}

/** Copies the backend to a folder that is also visible outside the sandbox, named after its hash. */
export function stageFlatpakSidecar(executable: string, area = stagingArea()): string {
  if (!isAbsolute(area)) throw new Error('Flatpak sidecar cache must be absolute.')
  const bytes = readFileSync(executable)
  const digest = createHash('sha256').update(bytes).digest('hex')
  const staged = join(area, 'host-sidecar', digest, 'velmora-sidecar')
  mkdirSync(dirname(staged), { recursive: true, mode: 0o700 })
  try {
    if (readFileSync(staged).equals(bytes)) {
      chmodSync(staged, 0o700)
      return staged
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
  }
  const fresh = join(dirname(staged), `.stage-${randomUUID()}`)
  try {
    writeFileSync(fresh, bytes, { flag: 'wx', mode: 0o700 })
    renameSync(fresh, staged)
  } finally {
    rmSync(fresh, { force: true })
  }
  return staged
}

/** Arguments for starting the backend outside the sandbox, including the command that starts Orvo. */
export function flatpakSidecarArgs(staged: string, args: string[], env: NodeJS.ProcessEnv): string[] {
  return [
    '--host',
    '--watch-bus',
    '--directory=/',
    '--env=VELMORA_HOST_EXECUTABLE=/usr/bin/flatpak',
    `--env=VELMORA_LINUX_APP_ID=${flatpakAppId}`,
    `--env=VELMORA_HOST_ARGS=${JSON.stringify(['run', '--user', flatpakAppId])}`,
    ...PASSED_ON.flatMap(name => (env[name] === undefined ? [] : [`--env=${name}=${env[name]}`])),
    staged,
    ...args,
  ]
}
