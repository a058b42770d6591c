import { spawn } from 'node:child_process'
import { lstatSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { expect, test, vi } from 'vitest'
import { ForeignLockError, killLeftBrowser, refuseOtherComputer, removeRenamedLock } from './profile-lock.ts'

const disk = vi.hoisted(() => ({ isOnNetwork: false }))
vi.mock('@system/disks.ts', () => ({ isOnNetwork: async () => disk.isOnNetwork }))

test.each([
  { lock: 'earlier-name-812', usedBy: 'this', isLeft: false },
  { lock: 'other-computer-812', usedBy: 'other', isLeft: true },
  { lock: 'other-computer-812', usedBy: null, isLeft: true },
  // If the lock has the current host name, the browser removes it itself once the process has ended.
  { lock: `${hostname()}-812`, usedBy: 'this', isLeft: true },
])('keeps the lock $lock of a profile last used by $usedBy computer: $isLeft', given => {
  const profile = mkdtempSync(join(tmpdir(), 'orvo-lock-'))
  const lock = join(profile, 'SingletonLock')
  try {
    if (given.usedBy) removeRenamedLock(profile, given.usedBy)
    symlinkSync(given.lock, lock)
    let isRefused = false
    try {
      removeRenamedLock(profile, 'this')
    } catch (error) {
      isRefused = error instanceof ForeignLockError
    }
    const isLeft = !!lstatSync(lock, { throwIfNoEntry: false })
    expect({ isLeft, isRefused }).toEqual({ isLeft: given.isLeft, isRefused: given.lock.startsWith('other') })
  } finally {
    rmSync(profile, { recursive: true })
  }
})

test('a start is only refused if another computer can have the records open', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'orvo-lock-'))
  const path = join(profile, 'orvo.db')
  const backend = new Sqlite(path)
  backend.pragma('journal_mode = WAL')
  backend.exec('CREATE TABLE document (name)')
  const start = () => refuseOtherComputer(profile, path, 'this')
  try {
    removeRenamedLock(profile, 'other')
    symlinkSync('other-name-812', join(profile, 'SingletonLock'))
    disk.isOnNetwork = true
    await expect(start()).rejects.toThrow(ForeignLockError)
    // The folder was restored from another computer's backup.
    disk.isOnNetwork = false
    await start()
    // This computer was renamed, or has the same id as another one.
    disk.isOnNetwork = true
    await expect(start()).rejects.toThrow(ForeignLockError)
    backend.close()
    await start()
    removeRenamedLock(profile, 'this')
  } finally {
    backend.close()
    rmSync(profile, { recursive: true })
  }
})

test.runIf(process.platform === 'linux')(
  'a browser is killed if its instance has ended, but no other program with its id',
  () => {
    const profile = mkdtempSync(join(tmpdir(), 'orvo-lock-'))
    const lock = join(profile, 'SingletonLock')
    // A detached process has a group of its own, like one whose parent has ended.
    const start = (argument: string, detached: boolean) =>
      spawn(process.execPath, ['-e', 'setTimeout(() => {}, 60_000)', argument], { detached })
    const programs = [start(profile, false), start('other', true), start(profile, true)]
    try {
      const killed = programs.map(({ pid }) => {
        rmSync(lock, { force: true })
        symlinkSync(`${hostname()}-${pid}`, lock)
        return killLeftBrowser(profile)
      })
      expect(killed).toEqual([false, false, true])
    } finally {
      for (const program of programs) program.kill()
      rmSync(profile, { recursive: true })
    }
  },
)
