import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { MonitorWake } from '@shared/ai/monitors.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openBackend } from '../../service.ts'
import { Monitors } from './monitors.ts'

test('monitors wake in time, rest while the person wants none, and end when they wake too often', () => {
  const folder = mkdtempSync(join(tmpdir(), 'monitors-'))
  vi.stubEnv('ORVO_DATA', folder)
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) })
  const backend = openBackend(() => {})
  const wakes: MonitorWake[] = []
  let isAllowed = true
  const monitors = new Monitors(
    backend,
    (_, wake) => wakes.push(wake),
    () => isAllowed,
  )
  onTestFinished(() => {
    monitors.close()
    vi.useRealTimers()
    backend.close()
    rmSync(folder, { recursive: true, force: true })
  })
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
