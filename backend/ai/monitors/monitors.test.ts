import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { MonitorWake } from '@shared/ai/monitors.ts'
import type { ActivityItem } from '@shared/contract/app.ts'
import type { PullRequestSummary } from '@shared/pull-requests/records.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openBackend } from '../../service.ts'
import type { Threads } from '../threads.ts'
import { createMonitorTools } from '../tools/monitor-tools.ts'
import { MonitorNews } from './monitor-news.ts'
import { MonitorTargets } from './monitor-targets.ts'
import { Monitors } from './monitors.ts'

function openMonitors(isAllowed: () => boolean = () => true) {
  const folder = mkdtempSync(join(tmpdir(), 'monitors-'))
  vi.stubEnv('ORVO_DATA', folder)
  const backend = openBackend(() => {})
  const wakes: MonitorWake[] = []
  const monitors = new Monitors(backend, (_, wake) => wakes.push(wake), isAllowed)
  onTestFinished(() => {
    monitors.close()
    vi.useRealTimers()
    backend.close()
    rmSync(folder, { recursive: true, force: true })
  })
  return { backend, monitors, wakes }
}

test('monitors wake in time, rest while the person wants none, and end when they wake too often', () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) })
  let isAllowed = true
  const { monitors, wakes } = openMonitors(() => isAllowed)
  const add = (label: string, delayMs: number, type: 'once' | 'recurring' = 'once') =>
    monitors.create('t1', { label, source: { type: 'time', delayMs }, repeat: { type }, wakeOnExpiry: true })
  const told = () => wakes.splice(0).map(({ kind, label, payload }) => [label, kind, payload?.late ?? false])

  add('soon', 5000)
  vi.advanceTimersByTime(7000)
  expect(told()).toEqual([['soon', 'fired', false]])

  isAllowed = false
  add('later', 5000)
  vi.advanceTimersByTime(120_000)
  expect(told()).toEqual([])
  isAllowed = true
  vi.advanceTimersByTime(1000)
  expect(told()).toEqual([['later', 'fired', true]])

  add('often', 1000, 'recurring')
  vi.advanceTimersByTime(60_000)
  expect(told().map(([, kind]) => kind)).toEqual([...Array<string>(10).fill('fired'), 'paused'])
})

test.each([
  ['while the computer sleeps', { cron: '0 9 * * *' }, 'sleep'],
  ['while Orvo is closed', { cron: '0 9 * * *' }, 'close'],
  ['while Orvo is closed', { atMs: new Date(2026, 0, 1, 9).getTime() }, 'close'],
])('an agent whose time comes %s is woken once afterwards: %j', (_when, source, gap) => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 8, 59, 30) })
  const { backend, monitors, wakes } = openMonitors()
  const told = () => wakes.splice(0).map(({ kind, payload }) => [kind, payload])
  const repeat = { type: 'recurring' } as const
  const expiresInMs = 20 * 24 * 60 * 60_000
  monitors.create('t1', {
    label: 'tea',
    source: { type: 'time', ...source },
    repeat,
    expiresInMs,
    wakeOnExpiry: true,
  })
  vi.advanceTimersByTime(10_000)
  if (gap === 'close') monitors.close()
  vi.setSystemTime(new Date(2026, 0, 3, 10, 20))
  const later =
    gap === 'close'
      ? new Monitors(
          backend,
          (_, wake) => wakes.push(wake),
          () => true,
        )
      : monitors
  expect(told()).toEqual([])
  vi.advanceTimersByTime(120_000)
  expect(told()).toEqual([['fired', { late: true }]])

  // The clock is set back to before the last wake.
  vi.setSystemTime(new Date(2026, 0, 2, 8, 58))
  vi.advanceTimersByTime(5 * 60_000)
  expect(told()).toEqual('cron' in source ? [['fired', { late: false }]] : [])
  later.close()
})
test('an expired monitor does not wake its agent at the next time of its schedule', () => {
  vi.useFakeTimers({ now: new Date(2026, 0, 1, 10) })
  const { monitors, wakes } = openMonitors()
  const source = { type: 'time', cron: '0 9 * * *' } as const
  const repeat = { type: 'once' } as const
  monitors.create('t1', { label: 'tea', source, repeat, expiresInMs: 60 * 60_000, wakeOnExpiry: true })
  vi.setSystemTime(new Date(2026, 0, 3, 10))
  vi.advanceTimersByTime(1000)
  expect(wakes).toMatchObject([{ kind: 'expired' }])
})

test("an agent asks before it gets lines of the person's terminal, and not before those of a script", () => {
  const { backend, monitors } = openMonitors()
  const threads = { findProjectId: () => 'p', get: () => ({ record: { view: { cwd: '/shop' } } }) }
  const targets = new MonitorTargets(threads as unknown as Threads, backend)
  targets.follow(
    async () => null as never,
    () =>
      (['shell', 'script'] as const).map(
        kind => ({ key: kind, kind, label: kind, cwd: '/shop' }) as ActivityItem,
      ),
  )
  const [create] = createMonitorTools(monitors, targets)
  const ask = (paneKey: string, type = 'output') =>
    create!.questionFor!('t1', { source: { type, paneKey, pattern: '.*' } })
  expect(ask('shell')).toBe('Read lines with “.*” in the terminal “shell”')
  expect([ask('script'), ask('shell', 'process')]).toEqual([undefined, undefined])
})

test('an agent is woken by its pull request, and by none of another project', async () => {
  const { backend, monitors, wakes } = openMonitors()
  const threads = { findProjectId: () => 'p' } as unknown as Threads
  new MonitorNews(monitors, threads).follow(backend, async () => null as never)
  const [create] = createMonitorTools(monitors, new MonitorTargets(threads, backend))
  const watch = (kind: string) =>
    create!.run('t1', { label: kind, source: { type: 'pullRequest', kind, number: 7 } })
  await expect(watch('closed')).rejects.toThrow('one of opened')
  await watch('merged')
  const tell = (projectId: string, number: number, kind: 'merged' | 'checksFailed' = 'merged') =>
    backend.emit('git:pull-request-news', {
      projectId,
      kind,
      pullRequest: { number, title: `#${number}` } as PullRequestSummary,
      isOwn: true,
    })
  tell('p', 8)
  tell('other', 7)
  tell('p', 7, 'checksFailed')
  expect(wakes).toEqual([])
  tell('p', 7)
  expect(wakes).toMatchObject([{ kind: 'fired', payload: { number: 7, title: '#7' } }])
})
