import { lstatSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import Sqlite from 'better-sqlite3'
import { expect, test } from 'vitest'
import { ForeignLockError, refuseOtherComputer, removeRenamedLock } from './profile-lock.ts'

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

test('tells a renamed computer from one with the same id that has the records open', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'orvo-lock-'))
  const path = join(profile, 'orvo.db')
  const backend = new Sqlite(path)
  backend.pragma('journal_mode = WAL')
  backend.exec('CREATE TABLE document (name)')
  try {
    removeRenamedLock(profile, 'this')
    symlinkSync('other-name-812', join(profile, 'SingletonLock'))
    await expect(refuseOtherComputer(profile, path, 'this')).rejects.toThrow(ForeignLockError)
    backend.close()
    await refuseOtherComputer(profile, path, 'this')
  } finally {
    backend.close()
    rmSync(profile, { recursive: true })
  }
})
