import { expect, it, vi } from 'vitest'
import type { Automation } from '@shared/automations/records.ts'
import { type Start, StartLine } from './start-line.ts'

const startOf = (id: string) => ({ automation: { id } as Automation, seeds: {} }) as Start

it('queues starts beyond the limit, and stops an automation that starts itself in a loop', () => {
  const running: string[] = []
  const refused: string[] = []
  const line = new StartLine(
    () => running.length,
    ({ automation }) => running.push(automation.id),
    (_start, reason) => refused.push(reason),
    () => {},
  )
  for (let n = 0; n < 50; n++) line.add(startOf('many'))
  expect(running).toHaveLength(20)
  let ended = 0
  for (; running.length; ended++) {
    running.shift()
    line.next()
  }
  expect([ended, refused]).toEqual([50, []])

  let loops = 0
  line.add(startOf('loop'))
  for (; running.length; loops++) {
    running.shift()
    line.add(startOf('loop'))
  }
  expect(loops).toBe(100)
  expect(refused).toEqual([expect.stringContaining('100 times within a minute')])
})

it('tells of automations that still wait when Orvo is closed', () => {
  const refused: string[] = []
  const line = new StartLine(
    () => 20,
    () => {},
    ({ automation }, reason) => refused.push(`${automation.id}: ${reason}`),
    () => {},
  )
  line.add(startOf('backup'))
  line.close()
  expect(refused).toEqual(['backup: Orvo ended before this could begin.'])
})

it('reports the number of dropped starts after the others have begun', () => {
  vi.useFakeTimers()
  const running: string[] = []
  const refused: string[] = []
  const line = new StartLine(
    () => running.length,
    ({ automation }) => running.push(automation.id),
    (_start, reason) => refused.push(reason),
    () => {},
  )
  for (let n = 0; n < 200; n++) line.add(startOf('moved'))
  vi.advanceTimersByTime(60_000)
  expect(refused).toHaveLength(1)
  for (let ended = 0; ended < 80; ended++) {
    running.shift()
    line.next()
  }
  expect(refused.slice(1)).toEqual([expect.stringContaining('100 starts were left out.')])
  vi.useRealTimers()
})

it('tells the person once when automations have to wait for long', () => {
  vi.useFakeTimers()
  let running = 0
  let told = 0
  const line = new StartLine(
    () => running,
    () => running++,
    () => {},
    () => told++,
  )
  const end = () => {
    running--
    line.next()
  }
  for (let n = 0; n < 40; n++) line.add(startOf('short'))
  while (running) end()
  vi.advanceTimersByTime(60_000)
  expect(told).toBe(0)
  for (let n = 0; n < 40; n++) line.add(startOf('endless'))
  vi.advanceTimersByTime(60_000)
  end()
  vi.advanceTimersByTime(60_000)
  expect(told).toBe(1)
  vi.useRealTimers()
})
