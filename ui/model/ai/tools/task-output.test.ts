/*
 * Pins down the text handling for background tasks: cutting long output, joining a newer tail to
 * kept output, and wording labels and states.
 */
import type { AiBackgroundTask } from '@shared/ai/thread-work.ts'
import { expect, it } from 'vitest'
import {
  backgroundTaskShortLabel,
  backgroundTaskStatusText,
  keepOutputTail,
  MAX_OUTPUT_BYTES,
  mergeTaskOutput,
} from './task-output.ts'

it('cuts a long output at a whole character', () => {
  // € takes three bytes in UTF-8, so the text has 300,003 bytes and the cut would fall at byte
  // 37,859, inside a character. The rest of that character is skipped, leaving 262,143 bytes.
  const kept = keepOutputTail(`${'€'.repeat(100_000)}end`)
  expect(kept.endsWith('€end')).toBe(true)
  expect(kept).not.toContain('\uFFFD')
  expect(new TextEncoder().encode(kept).length).toBeLessThanOrEqual(MAX_OUTPUT_BYTES)
})

it('mergeTaskOutput appends only the new part of the latest output', () => {
  expect(mergeTaskOutput('one two', 'two three')).toBe('one two three')
  expect(mergeTaskOutput('one two', 'two')).toBe('one two')
  // The longest overlap counts: 'aab' is already known, so the last three characters are appended.
  expect(mergeTaskOutput('aab', 'aabaab')).toBe('aabaab')
  expect(mergeTaskOutput('one', '')).toBe('one')
  expect(mergeTaskOutput('', 'one')).toBe('one')
  expect(mergeTaskOutput('one', 'two')).toBeNull()
})

it('labels a task with its port, its run or its last line', () => {
  // Two ports occur, and the later one wins.
  expect(backgroundTaskShortLabel({ outputTail: 'on :3000\non http://localhost:5173/\nready' })).toBe(':5173')
  expect(backgroundTaskShortLabel({ outputTail: 'x\nRun 12 of many\n' })).toBe('Run 12')
  expect(backgroundTaskShortLabel({ outputTail: 'y'.repeat(200) })).toHaveLength(80)
  expect(backgroundTaskShortLabel({ outputTail: null })).toBe('')
})

it('describes how a task ended', () => {
  const text = (change: Partial<AiBackgroundTask>) =>
    backgroundTaskStatusText({
      id: '1',
      taskType: 'shell',
      state: 'completed',
      canStop: false,
      showInList: true,
      ...change,
    })
  // A known exit code takes the place of 'Failed', but 'Stopped' stays beside it.
  expect(text({ state: 'failed', exitCode: 2 })).toBe('Exit code 2')
  expect(text({ state: 'stopped', exitCode: 2 })).toBe('Stopped · Exit code 2')
  expect(text({ state: 'unknown' })).toBe('Ended with the app')
  expect(text({ state: 'unknown', endedAtMs: 1 })).toBe('Ended')
  expect(text({ summary: 'All built' })).toBe('Completed · All built')
})
