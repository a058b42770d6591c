import { expect, test, vi } from 'vitest'
import { createPromptHistoryNavigator } from './prompt-history-navigator.ts'

const entries = (...commands: string[]) => commands.map(command => ({ command }))
vi.mock('@/platform/backend-bridge.ts', () => ({
  hasBackend: () => true,
  invokeBackend: async () => ({
    runtimeEntries: entries('git merge main', 'npm test'),
    projectEntries: entries('tail price.js', 'npm test', 'git merge main'),
    globalEntries: entries('make', 'tail price.js'),
  }),
}))

test('the history lists commands of this terminal, then of its project, then all others', async () => {
  const history = createPromptHistoryNavigator({ runtimeKey: () => 'a', projectId: () => 'shop' })
  const seen = ['']
  for (let next; (next = await history.previous(seen.at(-1)!)) !== null;) seen.push(next)
  expect(seen).toEqual(['', 'git merge main', 'npm test', 'tail price.js', 'make'])
  expect(history.next('make')).toBe('tail price.js')
})
