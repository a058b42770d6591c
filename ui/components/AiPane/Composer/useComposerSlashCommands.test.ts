import { expect, test } from 'vitest'
import { findCommands } from './useComposerSlashCommands.ts'

const row = (label: string, heading = 'Agent', disabled = false) => ({
  key: label,
  label,
  heading,
  disabled,
  pick() {},
})
const rows = [
  ...['autocompact', 'update-config', 'team:review', 'compact', 'config', 'context', 'review-branch'].map(
    label => row(label),
  ),
  row('Clear', 'Thread'),
  row('Plan mode', 'Thread', true),
]

test.each([
  ['compact', 'compact', ['compact', 'autocompact']],
  ['config', 'config', ['config', 'update-config']],
  ['co', 'compact', ['compact', 'config', 'context', 'autocompact', 'update-config']],
  ['review', 'review-branch', ['review-branch', 'team:review']],
  ['CLEAR', 'Clear', ['Clear']],
  ['plan', undefined, ['Plan mode']],
  ['deploy', undefined, []],
])('after "/%s", Enter takes %s', (typed, taken, listed) => {
  const found = findCommands(rows, typed)
  expect(found.map(({ label }) => label)).toEqual(listed)
  expect(found.find(({ isBestMatch }) => isBestMatch)?.label).toBe(taken)
})
