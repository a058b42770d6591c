/*
 * Runs the supervisor against real child processes: each test writes a small Node script as the
 * backend, starts a Sidecar with short timeouts and polls its health. The script's answer function
 * decides which requests get a reply, which simulates slow, silent or mismatched backends. Every
 * health snapshot is collected in seen, so tests can check the states passed through as well as
 * the last one.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { BackendHealthSnapshot } from '@shared/backend-health.ts'
import { Sidecar, type SidecarOptions } from './sidecar.ts'

/**
 * vi.mock is moved above the imports, so the state its factory uses must be hoisted as well.
 */
const disk = vi.hoisted(() => ({ isAway: false }))
vi.mock('@system/processes.ts', async importOriginal => ({
  ...(await importOriginal<object>()),
  waitsForDisk: () => disk.isAway,
}))

let folder: string
let sidecar: Sidecar
let seen: BackendHealthSnapshot[]
const program = () => join(folder, 'backend.mjs')

/** Writes a backend that replies with the result of `answer`; `undefined` means no reply. */
function writeBackend(answer: string): void {
  // The path is spawned directly, without naming node, so the script needs both its first line and
  // the executable mode.
  writeFileSync(
    program(),
    `#!/usr/bin/env node
    import { createInterface } from 'node:readline'
    const answer = ${answer}
    for await (const line of createInterface({ input: process.stdin })) {
      const { id, name } = JSON.parse(line)
      const result = id && answer(name)
      if (result !== undefined) process.stdout.write(JSON.stringify({ id, result }) + '\\n')
    }`,
    { mode: 0o755 },
  )
}

function supervise(options: Partial<SidecarOptions> = {}): void {
  sidecar = new Sidecar({
    spawnProcess: path => spawn(path, { stdio: ['pipe', 'pipe', 'ignore'] }),
    binaryPath: program,
    pingIntervalMs: 100,
    pingTimeoutMs: 1000,
    startTimeoutMs: 10_000,
    restartDelayMs: 50,
    exitTimeoutMs: 500,
    savingTimeoutMs: 500,
    ...options,
  })
  seen = []
  // Subscribed before start, so that the first starting snapshot is recorded too.
  sidecar.onHealth(health => seen.push(health))
  sidecar.start()
}
const reached = (status: string) => expect.poll(() => sidecar.getHealth().status).toBe(status)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvo-sidecar-'))
})
afterEach(async () => {
  // Stopping comes first, because a running supervisor would go on starting a program whose folder
  // is gone.
  await sidecar.stop()
  rmSync(folder, { recursive: true, force: true })
})

test('a missing backend is started as soon as it exists', async () => {
  supervise()
  await expect.poll(() => sidecar.getHealth().restartCount).toBeGreaterThan(2)
  expect(sidecar.getHealth()).toMatchObject({ status: 'restarting', reason: 'Backend reconnecting' })
  await expect(sidecar.invoke('anything')).rejects.toThrow('Backend is not ready (status: restarting).')
  writeBackend(`() => ({ ok: true })`)
  await reached('ready')
  expect(sidecar.getHealth()).toMatchObject({ restartCount: 0, lastError: null })
})

test("a healthy backend isn't restarted if the host was busy for longer than the timeout", async () => {
  writeBackend(`() => ({ ok: true })`)
  // With a timeout of 300 ms, a check counts as late once it overruns by more than 75 ms (300 /
  // 4). So 302 and 330 stay below that limit and 900 exceeds it.
  const busyMs = [0, 302, 330, 900]
  supervise({
    pingTimeoutMs: 300,
    spawnProcess(path) {
      const child = spawn(path, { stdio: ['pipe', 'pipe', 'ignore'] })
      const write = child.stdin.write.bind(child.stdin) as (...args: unknown[]) => boolean
      child.stdin.write = (...args: unknown[]) => {
        const written = write(...args)
        // Blocks only after the first ready snapshot, one value per write. The request's timer is
        // already running by then, so it is overdue when the host continues, while the reply may
        // already be in the pipe.
        const until = performance.now() + (seen.at(-1)?.status === 'ready' ? (busyMs.shift() ?? 0) : 0)
        while (performance.now() < until);
        return written
      }
      return child
    },
  })
  await expect.poll(() => busyMs.length).toBe(0)
  await new Promise(resolve => setTimeout(resolve, 400))
  const ready = seen.findIndex(({ status }) => status === 'ready')
  expect(seen.slice(ready).filter(({ status }) => status !== 'ready')).toEqual([])
})

test('a backend has more time for its first reply than for later ones', async () => {
  // The script blocks for 700 ms while loading, longer than the 300 ms for later checks but well
  // within the start timeout. It answers two checks and then stays silent.
  writeBackend(`(() => {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 700)
    let asked = 0
    return () => (++asked < 3 ? { ok: true } : undefined)
  })()`)
  supervise({ pingTimeoutMs: 300, startTimeoutMs: 10_000 })
  await reached('ready')
  expect(sidecar.getHealth()).toMatchObject({ generation: 1, restartCount: 0 })
  // A backend that has replied before gets one check and 14 more, so replacing it takes about 15 ×
  // 300 ms = 4.5 s.
  await expect.poll(() => sidecar.getHealth().generation).toBe(2)
})

test('a backend that misses many checks is considered busy and keeps running', async () => {
  // Checks 2 to 13 get no reply. These 12 misses use up 12 of the 14 further tries, so check 14
  // still arrives in time.
  writeBackend(`(() => {
    let asked = 0
    return () => (++asked > 1 && asked < 14 ? undefined : { ok: true, asked })
  })()`)
  supervise({ pingTimeoutMs: 100 })
  await reached('ready')
  // Two starting snapshots and the first ready make three. Each successful check reports ready
  // again, so a fourth snapshot means that the silence is over.
  await expect.poll(() => seen.length).toBeGreaterThan(3)
  const ready = seen.findIndex(({ status }) => status === 'ready')
  expect(seen.slice(ready).filter(({ status }) => status !== 'ready')).toEqual([])
})

test('a backend that waits for a disk is kept with its requests, and the person is told', async () => {
  // Checks 2 to 24 are missed, more than the 14 further tries, but misses during a disk wait don't
  // use those up. The 15th miss reports unresponsive, and check 25 is answered. Other requests get
  // a reply throughout.
  writeBackend(`(() => {
    let asked = 0
    return name => (name !== 'health_check' ? 'saved' : ++asked > 1 && asked < 25 ? undefined : { ok: true })
  })()`)
  disk.isAway = true
  // The flag is shared by all tests here, so it is reset even if this one fails.
  onTestFinished(() => void (disk.isAway = false))
  supervise({ pingTimeoutMs: 100 })
  await reached('ready')
  await reached('unresponsive')
  expect(await sidecar.invoke('save')).toBe('saved')
  await reached('ready')
  expect(sidecar.getHealth()).toMatchObject({ generation: 1, restartCount: 0 })
})

test('a backend that stops responding is replaced, and its pending requests fail', async () => {
  writeBackend(
    `name => (name === 'health_check' && !globalThis.stuck ? { ok: true } : (globalThis.stuck = true, undefined))`,
  )
  supervise({ pingTimeoutMs: 100 })
  await reached('ready')
  // This request has no timeout of its own; it rejects when the supervisor gives up on the health
  // checks and terminates the backend.
  await expect(sidecar.invoke('get_stuck')).rejects.toThrow('Backend stopped responding. Reconnecting.')
  await expect.poll(() => sidecar.getHealth()).toMatchObject({ status: 'ready', generation: 2 })
  // Restarting appears twice: once when the restart is scheduled and once when the new process is
  // spawned.
  expect(seen.map(({ status }) => status).join(' ')).toMatch(/ready unresponsive restarting restarting ready/)
})

test("a packaged host refuses a backend of another version and doesn't restart it", async () => {
  writeBackend(`() => ({ ok: true, appVersion: '1.0.0' })`)
  supervise({ requiredVersion: '2.0.0' })
  await reached('unresponsive')
  // Six times the restart delay of 50 ms, so a scheduled restart would have raised the generation
  // by now.
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(sidecar.getHealth()).toMatchObject({
    status: 'unresponsive',
    generation: 1,
    lastError: 'Orvo 2.0.0 requires a matching backend; found 1.0.0. Reinstall Orvo.',
  })
})

test('two simultaneous restarts start one backend, after the old one has ended', async () => {
  writeBackend(`() => ({ ok: true })`)
  const children: ReturnType<typeof spawn>[] = []
  supervise({
    spawnProcess(path) {
      expect(children.every(({ exitCode, signalCode }) => exitCode !== null || signalCode !== null)).toBe(
        true,
      )
      const child = spawn(path, { stdio: ['pipe', 'pipe', 'ignore'] })
      children.push(child)
      return child
    },
  })
  await reached('ready')
  // The second call finds no child and awaits the same exit as the first. Whichever continues
  // first spawns; the other sees the new child and returns.
  await Promise.all([sidecar.restart(), sidecar.restart()])
  await reached('ready')
  expect(children).toHaveLength(2)
})
