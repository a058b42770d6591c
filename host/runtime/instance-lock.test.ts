import { spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { lockInstance } from './instance-lock.ts'

const take = () => true

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-test-'))
  // The folder in this variable may be gone, as after "su", or in a terminal that is older than the current login.
  vi.stubEnv('XDG_RUNTIME_DIR', '/run/user/gone')
})
afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

test('a later start passes on its arguments, and fails if the first instance hangs', async () => {
  const received: string[][] = []
  expect(await lockInstance(folder, [], argv => received.push(argv) > 0)).toContain('orvo-')
  expect(await lockInstance(folder, ['orvo://inbox'], take)).toBeNull()
  expect(received).toEqual([['orvo://inbox']])

  const [name] = readdirSync(folder)
  rmSync(join(folder, name!))
  const silent = createServer(() => vi.advanceTimersByTime(60_000))
  await new Promise<void>(done => silent.listen(join(folder, name!), done))
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await expect(lockInstance(folder, [], take)).rejects.toThrow("doesn't answer")
  silent.close()
})

test("the lock isn't in a folder in which other users can write", async () => {
  const shared = readdirSync(tmpdir())
  expect(await lockInstance(folder, [], take)).toContain('orvo-')
  vi.stubEnv('XDG_RUNTIME_DIR', '')
  expect(await lockInstance(folder, [], take)).toBeNull()
  expect(readdirSync(folder)).toHaveLength(1)
  expect(
    readdirSync(tmpdir()).filter(name => /^\.?orvo-[\da-f-]{20,}/.test(name) && !shared.includes(name)),
  ).toEqual([])
})

test("the socket of a killed instance doesn't block a start, and only one new instance runs", async () => {
  expect(await lockInstance(folder, [], take)).toContain('orvo-')
  const address = join(folder, readdirSync(folder)[0]!)
  rmSync(address)
  const leave = `require('net').createServer().listen(${JSON.stringify(address)}, () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', leave])
  const starts = await Promise.all([1, 2, 3].map(() => lockInstance(folder, [], take)))
  expect(starts.filter(isFirst => isFirst)).toHaveLength(1)
  expect(readdirSync(folder)).toHaveLength(1)
})

test("if the disk doesn't support sockets, every start uses the same other folder", async () => {
  vi.stubEnv('HOME', folder)
  // Simulates such a disk: the path for the socket can't be created.
  const profile = join(folder, 'profile')
  expect(await lockInstance(profile, [], take)).toContain('orvo-')
  expect(await lockInstance(profile, [], take)).toBeNull()
})
