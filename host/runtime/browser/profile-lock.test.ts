import { lstatSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ForeignLockError, removeRenamedLock } from './profile-lock.ts'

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
