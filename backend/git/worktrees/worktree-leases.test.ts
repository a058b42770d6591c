import { mkdirSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../test-repository.ts'
import { type WorktreeChange, WorktreeLeases } from './worktree-leases.ts'
import { readWorktree } from './worktree-changes.ts'

let repo: TestRepository
let notices: WorktreeChange[]
let leases: WorktreeLeases
const isTold = () => expect.poll(() => notices).not.toEqual([])
beforeEach(async () => {
  repo = new TestRepository()
  repo.write('.gitignore', 'built\n')
  repo.write('built/old', '1')
  repo.write('src/file', '1')
  repo.commit('first')
  notices = []
  leases = new WorktreeLeases(change => notices.push(change), { settleMs: 30, betweenMs: 200 })
  await leases.add({ cwd: repo.cwd, leaseId: 'a' })
  // Waits for the notice that every new watch sends, because changes before it may have been missed.
  await isTold()
})
afterEach(async () => {
  await leases.remove({ cwd: repo.cwd, leaseId: 'a' })
  await repo.remove()
})

/** Waits until no more notices come. */
async function quiet(): Promise<void> {
  for (let known = -1; known < notices.length;) {
    known = notices.length
    await sleep(300)
  }
}
/** Returns all notices that follow a change. The first one may take long on a busy machine. */
async function listNotices(change: () => unknown, expectsNotice = true): Promise<WorktreeChange[]> {
  await quiet()
  notices = []
  await change()
  if (expectsNotice) await isTold()
  await quiet()
  return notices
}
/** Returns what the notices say together. On a busy machine, git may work so slowly that a command causes several. */
async function noticesOf(change: () => unknown, expectsNotice = true): Promise<WorktreeChange[]> {
  const [first, ...others] = await listNotices(change, expectsNotice)
  if (!first) return []
  return [{ ...first, refsChanged: [first, ...others].some(({ refsChanged }) => refsChanged) }]
}

test('reports changes of files, branches and new folders, not of ignored files, and not after a read', async () => {
  const files = { cwd: repo.cwd, refsChanged: false }
  const refs = { cwd: repo.cwd, refsChanged: true }
  expect(await noticesOf(() => repo.write('src/file', '2'))).toEqual([files])
  expect(await noticesOf(() => repo.write('built/new', '2'), false)).toEqual([])
  expect(await noticesOf(() => readWorktree(repo), false)).toEqual([])
  expect(await noticesOf(() => repo.git('add', '--all'))).toEqual([files])
  expect(await noticesOf(() => repo.git('commit', '-qm', 'second'))).toEqual([refs])
  expect(await noticesOf(() => repo.git('branch', 'fix/one'))).toEqual([refs])
  // Creates several nested folders with a file at once, before the outer ones can be watched.
  expect(await noticesOf(() => repo.write('a/b/c/file', '1'))).toEqual([files])
  expect(await noticesOf(() => repo.write('a/b/c/file', '2'))).toEqual([files])
  // Deletes folders and creates them again: the new ones need new watchers.
  await noticesOf(async () => {
    await rm(join(repo.cwd, 'a'), { recursive: true })
    repo.write('a/b/c/file', '3')
    repo.git('branch', '-m', 'fix/one', 'other')
    repo.git('branch', 'fix/two')
  })
  expect(await noticesOf(() => repo.write('a/b/c/file', '4'))).toEqual([files])
  expect(await noticesOf(() => repo.git('branch', 'fix/three'))).toEqual([refs])
})

test('a worktree that is created where a former one was is watched again', async () => {
  const cwd = join(repo.cwd, 'built/fix')
  const make = () => {
    repo.git('worktree', 'add', '-fB', 'fix', cwd)
    return leases.add({ cwd, leaseId: 'a' })
  }
  await noticesOf(make)
  await noticesOf(() => repo.git('worktree', 'remove', cwd))
  await noticesOf(make)
  expect(await noticesOf(() => repo.write('built/fix/src/file', '2'))).toEqual([{ cwd, refsChanged: false }])
  await leases.remove({ cwd, leaseId: 'a' })
})

test('steady writing causes few notices, and none without a lease', async () => {
  const write = async () => {
    for (let n = 0; n < 30; n++) {
      repo.write('src/file', `${n}`)
      await sleep(20)
    }
  }
  const start = Date.now()
  const { length } = await listNotices(write)
  expect(length).toBeGreaterThanOrEqual(2)
  // Allows three more notices than one every 200 ms, because the first ones follow each other faster.
  expect(length).toBeLessThanOrEqual(3 + (Date.now() - start) / 200)
  await leases.remove({ cwd: repo.cwd, leaseId: 'a' })
  expect(await noticesOf(() => repo.write('src/file', 'x'), false)).toEqual([])
})

test('reports when a folder gets a repository, as by `git init` in a terminal', async () => {
  const cwd = join(repo.folder, 'Mein Spiel')
  mkdirSync(cwd)
  await leases.add({ cwd, leaseId: 'b' })
  notices = []
  repo.git('init', '-q', cwd)
  await expect.poll(() => notices).toContainEqual({ cwd, refsChanged: true })
  await leases.remove({ cwd, leaseId: 'b' })
})
