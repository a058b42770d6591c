import { spawnSync } from 'node:child_process'
import { closeSync, existsSync, openSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { connect } from 'node:net'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { readComputerId } from '@system/computer.ts'
import { isOnNetwork } from '@system/disks.ts'
import { readProcess } from '@system/processes.ts'
import { read, write } from './browser-profile.ts'

function readLink(path: string): string | null {
  try {
    return readlinkSync(path)
  } catch {
    return null
  }
}

const lockPath = (userDataDir: string) => join(userDataDir, 'SingletonLock')
const notePath = (userDataDir: string) => join(userDataDir, 'locked-by')

/** Returns the name of the computer on which a browser has locked the profile. The lock is a link to "<host name>-<process id>". */
const readLockingComputer = (userDataDir: string) =>
  readLink(lockPath(userDataDir))?.replace(/-\d+$/, '') ?? null

/** On Windows, a browser keeps this file from everybody else while it uses the profile. */
function isHeldOnWindows(userDataDir: string): boolean {
  try {
    closeSync(openSync(join(userDataDir, 'lockfile'), 'r+'))
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT'
  }
}
/** Whether a running browser on this computer uses the profile. It then answers at the socket named there. */
function isInUse(userDataDir: string): Promise<boolean> {
  if (process.platform === 'win32') return Promise.resolve(isHeldOnWindows(userDataDir))
  const address = readLink(join(userDataDir, 'SingletonSocket'))
  if (!address) return Promise.resolve(false)
  return new Promise(resolve => {
    const socket = connect(address)
    socket.on('connect', () => {
      socket.destroy()
      resolve(true)
    })
    socket.on('error', () => resolve(false))
  })
}

const CLOSING_MS = 5000
/** Waits for the browser of a previous instance, which may still be closing. Returns false if it doesn't end. */
export async function waitUntilUnused(userDataDir: string): Promise<boolean> {
  for (const until = Date.now() + CLOSING_MS; await isInUse(userDataDir); await delay(50))
    if (Date.now() > until) return false
  return true
}

/** Ends the browser of a profile, unless a running instance is its parent. */
const KILL_ON_WINDOWS = `Get-CimInstance Win32_Process | Where-Object {
  "$($_.CommandLine)".Contains($env:ORVO_FOLDER) -and $_.CommandLine -notmatch '--type=' -and $_.ProcessId -ne $PID -and
  (Get-Process -Id $_.ParentProcessId -ErrorAction SilentlyContinue).Name -ne 'node'
} | ForEach-Object { Stop-Process -Force -Id $_.ProcessId; 'ended' }`

/**
 * Kills the browser that a killed instance has left behind, or that the person has opened by a launcher of the browser's own, and
 * tells if there was one. Its window is empty without Orvo. If it has none, it doesn't close by itself, and would block each start.
 */
export function killLeftBrowser(userDataDir: string): boolean {
  if (process.platform === 'win32') {
    const env = { ...process.env, ORVO_FOLDER: userDataDir }
    const asked = ['-NoProfile', '-Command', KILL_ON_WINDOWS]
    return spawnSync('powershell', asked, { env, windowsHide: true }).stdout?.includes('ended') ?? false
  }
  const browser = readProcess(Number(readLink(lockPath(userDataDir))?.split('-').at(-1)))
  // While the instance runs, it is the browser's parent, and both are in one process group.
  if (!browser || readProcess(browser.parent)?.group === browser.group) return false
  try {
    // A browser in a sandbox of its own, such as Flatpak's, has another id there. Outside, that can be the id of any program.
    if (
      process.platform === 'linux' &&
      !readFileSync(`/proc/${browser.pid}/cmdline`, 'utf8').includes(userDataDir)
    )
      return false
    return process.kill(browser.pid, 'SIGKILL')
  } catch {
    return false
  }
}

/** Whether a backend has the database open, also on another computer: network drives pass on the locks of files. */
async function isDatabaseOpen(path: string): Promise<boolean> {
  if (!existsSync(path)) return false
  const { default: Sqlite } = await import('better-sqlite3')
  let sql
  try {
    sql = new Sqlite(path, { timeout: 0 })
    sql.pragma('locking_mode = EXCLUSIVE')
    sql.prepare('SELECT count(*) FROM sqlite_master').get()
    return false
  } catch (error) {
    return (error as { code?: string }).code?.startsWith('SQLITE_BUSY') ?? false
  } finally {
    sql?.close()
  }
}

export class ProfileInUseError extends Error {
  override readonly name = 'ProfileInUseError'
}

/** Orvo may be open on another computer with the same home folder. Only the person knows if it is, so the lock stays. */
export class ForeignLockError extends Error {
  override readonly name = 'ForeignLockError'

  constructor(computer: string, lock: string) {
    super(
      `Orvo seems to be open on the computer ${computer}: close it there. If it isn't, for example because its data was copied here, delete ${lock} and start again.`,
    )
  }
}

/**
 * Throws if Orvo is open on another computer with the same home folder. Both would write to the same database, which damages it.
 * Call this before anything in the profile is changed. The id of the computer isn't enough, because computers that were set up
 * from one disk image often share it.
 */
export async function refuseOtherComputer(
  userDataDir: string,
  database: string,
  computer = readComputerId(),
): Promise<void> {
  const name = readLockingComputer(userDataDir)
  if (!name || name === hostname()) return
  // No other computer uses a local disk. There, the lock is from before a change of the name, or came with a backup.
  if ((await isOnNetwork(userDataDir)) && !(await isInUse(userDataDir))) {
    const isOurs = read(notePath(userDataDir)) === computer
    if (!isOurs || (await isDatabaseOpen(database))) throw new ForeignLockError(name, lockPath(userDataDir))
  }
  write(notePath(userDataDir), computer)
}

/**
 * Removes the lock that a browser has left in its profile before this computer was renamed. The browser would take it for the lock
 * of another computer with the same home folder, and refuse to start. Only call this while no browser on this computer uses the
 * profile.
 */
export function removeRenamedLock(userDataDir: string, computer = readComputerId()): void {
  const note = notePath(userDataDir)
  const name = readLockingComputer(userDataDir) ?? hostname()
  if (name === hostname()) write(note, computer)
  // Without this note, the lock may be from another computer.
  else if (read(note) === computer) rmSync(lockPath(userDataDir))
  else throw new ForeignLockError(name, lockPath(userDataDir))
}
