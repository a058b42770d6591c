import { expect, test, vi } from 'vitest'
import { useCommitActionItems } from './useCommitActionItems.ts'

let branch = 'main'
const done: unknown[] = []
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({ state: { settings: {} }, getGitRepoSnapshot: () => ({ summary: { branch } }) }),
}))
vi.mock('@/store/git/useGitCommitActions.ts', () => ({
  useGitCommitActions: () => ({
    cherryPickCommit: async (...[, , on]: string[]) => void done.push(on),
    resetToCommit: async (...[, , , on]: unknown[]) => void done.push(on),
  }),
}))
vi.mock('@/commands/shortcuts/shortcut-labels.ts', () => ({ useShortcutKbds: () => () => [] }))
vi.mock('@/components/PullRequest/useHasForgeRepo.ts', () => ({ useHasForgeRepo: () => ({ value: false }) }))
vi.mock('@/store/pull-requests/link-routing.ts', () => ({}))
vi.mock('../useGitFileActions.ts', () => ({ useGitFileActions: () => ({}) }))

test('a commit’s menu acts on the branch that it names, also if another one was checked out while it was open', async () => {
  const menu = useCommitActionItems({ projectId: () => 'shop', surface: 'commit' })
  const items = menu.itemsOf({ sha: 'a1', shortSha: 'a1', subject: 'First', head: false }).flat()
  const find = (name: string) => items.find(({ label }) => label === name)
  branch = 'private'
  for (const item of [find('Reset main to here')?.children?.[0], find('Cherry pick')]) {
    ;(item as { onSelect: () => void }).onSelect()
    await new Promise(resolve => setTimeout(resolve))
  }
  expect(done).toEqual(['main', 'main'])
})
