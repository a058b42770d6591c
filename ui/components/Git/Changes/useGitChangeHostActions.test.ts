import { expect, test, vi } from 'vitest'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { useGitChangeHostActions } from './useGitChangeHostActions.ts'

const staged: string[] = []
const answers: (() => void)[] = []
const discarded: string[] = []
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({
    stageGitPath: (_: string, path: string) => {
      staged.push(path)
      return new Promise<void>(done => answers.push(done))
    },
    state: { aiThreadSummaries: {} },
    getProjectById() {},
    getGitRepoSnapshot() {},
    refreshGitWorktree: async () => null,
    revertGitPath: async (projectId: string) => void discarded.push(projectId),
  }),
}))

vi.mock('@/store/git/git-action-outcome.ts', () => ({ useGitOutcomeToasts: () => ({}) }))

test('who stages file after file is quicker than git, and loses none', async () => {
  const { actions, isActing } = useGitChangeHostActions({
    host: () => ({ projectId: 'shop', worktreePath: null, cwd: '/shop' }),
    isBusy: () => false,
    hasConflicts: () => false,
    unstaged: () => [],
  })
  const all = ['a', 'b', 'b', 'c'].map(path => actions.stagePath(path))
  for (const count of [1, 2, 3]) {
    await expect.poll(() => staged.length).toBe(count)
    answers.at(-1)!()
  }
  await Promise.all(all)
  expect(staged).toEqual(['a', 'b', 'c'])
  expect(isActing.value).toBe(false)
})

test('changes are discarded where the person was asked, also when the pane has followed them elsewhere', async () => {
  let projectId = 'shop'
  const { actions } = useGitChangeHostActions({
    host: () => ({ projectId, worktreePath: null, cwd: `/${projectId}` }),
    isBusy: () => false,
    hasConflicts: () => false,
    unstaged: () => [{ path: 'a', contentKey: '1' } as never],
  })
  setConfirmationPresenter(async () => {
    projectId = 'blog'
    return true
  })
  await actions.revertPath('a')
  expect(discarded).toEqual(['shop'])
})
