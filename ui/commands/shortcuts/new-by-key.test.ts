import { expect, test, vi } from 'vitest'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { askWhatWasBegun, noteNewByKey } from './new-by-key.ts'

vi.mock('./shortcut-labels.ts', () => ({
  formatShortcutLabel: () => 'Ctrl+N',
  useShortcutBindings: () => ({ value: {} }),
}))

test('a thread that may be taken for a new task is asked about, until somebody has answered', async () => {
  const answers = [false, 'secondary'] as const
  let asked = 0
  setConfirmationPresenter(() => Promise.resolve(answers[asked++]!))
  noteNewByKey('thread')
  expect(askWhatWasBegun()).toBeNull()
  noteNewByKey('task')
  noteNewByKey('thread')
  expect([await askWhatWasBegun(), await askWhatWasBegun()]).toEqual([null, 'thread'])
  noteNewByKey('task')
  noteNewByKey('thread')
  expect(askWhatWasBegun()).toBeNull()
})
