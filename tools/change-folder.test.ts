/*
 * Tests that changes to the build folder exclude each other, survive stale locks, and stop with a
 * helpful message where they can't succeed. Most tests call `changeFolder` directly on a fresh
 * temporary folder, and one runs the build command in a copied project. Where a failure should end
 * the process, `process.exit` is replaced by a function that throws.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { changeFolder } from './change-folder.mjs'

let dist: string
beforeEach(() => {
  dist = mkdtempSync(join(tmpdir(), 'orvo-test-'))
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(dist, { recursive: true, force: true })
})

// Each row gives the lock's content and its file's time. The second names a running process, but
// with another start; the third is recognised only by its time, 1970, before the computer's start.
test.each([
  ['killed', () => spawnSync(process.execPath, ['-e', '']).pid, new Date()],
  // The next command has got the same id.
  ['killed in a container', () => `${process.pid} 1`, new Date()],
  // Since then, another process has got the same id.
  ['cut off with the computer', () => process.ppid, new Date(0)],
])('two simultaneous commands build once, also after a build was %s', async (_, findPid, time) => {
  const file = join(dist, '.changing')
  writeFileSync(file, String(findPid()))
  utimesSync(file, time, time)
  let builds = 0
  // The delay keeps the lock held while the second command arrives. That one must then see `builds
  // > 0` and skip its own build.
  const build = async () => {
    await delay(50)
    builds++
  }
  vi.spyOn(console, 'log').mockReturnValue()
  await Promise.all([1, 2].map(() => changeFolder(() => builds > 0, build, dist)))
  expect(builds).toBe(1)
  expect(existsSync(file)).toBe(false)
})

test("nothing is built while a window is open, but a crashed one doesn't prevent it", async () => {
  mkdirSync(join(dist, 'app'))
  const address = join(dist, 'open')
  writeFileSync(join(dist, 'app', 'open-at'), address)
  const window = createServer().listen(address)
  vi.spyOn(console, 'error').mockReturnValue()
  // Throwing stops the caller as a real exit would. If the mock returned, `changeFolder` would go
  // on to build.
  const exit = vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended')
  })
  const build = vi.fn<() => void>()
  await expect(changeFolder(() => false, build, dist)).rejects.toThrow('ended')
  expect(exit).toHaveBeenCalledWith(1)
  expect(build).not.toHaveBeenCalled()

  // Closing the server leaves `open-at` in place, as a crash does, but nothing responds at its
  // address.
  await new Promise(done => window.close(done))
  await changeFolder(() => false, build, dist)
  expect(build).toHaveBeenCalledOnce()
})

test('a folder in which the build would fail is named before anything is installed', () => {
  const folder = join(dist, 'C#')
  for (const name of ['tools', 'system'])
    cpSync(join(import.meta.dirname, '..', name), join(folder, name), { recursive: true })
  writeFileSync(join(folder, 'package-lock.json'), '{}')
  // An empty `stdout` shows that the command stopped before it announced any work.
  const { status, stderr, stdout } = spawnSync(process.execPath, ['tools/build.mjs'], {
    cwd: folder,
    encoding: 'utf8',
  })
  expect([status, stdout]).toEqual([1, ''])
  expect(stderr).toContain("Orvo can't be built in a folder whose path contains")
})

test("a folder that can't be written is named together with what helps", async () => {
  const said = vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(process, 'exit').mockImplementation(() => {
    throw new Error('ended')
  })
  const refuse = () => {
    throw Object.assign(new Error("EACCES: permission denied, open '/opt/orvo/a'"), { code: 'EACCES' })
  }
  await expect(changeFolder(() => false, refuse, dist)).rejects.toThrow('ended')
  // A dot doesn't match a line break, so the path must end the first line and the advice must be
  // on the second.
  expect(said).toHaveBeenCalledWith(expect.stringMatching(/'\/opt\/orvo\/a'\n.*not root's/))
})
