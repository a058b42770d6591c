import { expect, test, vi } from 'vitest'
import type { SeenFiles } from '@/model/git/change-sections.ts'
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
    stageAllGitChanges: async (_: string, seen: SeenFiles) => void staged.push(seen.only.join()),
    state: { aiThreadSummaries: {} },
    getProjectById() {},
    getGitRepoSnapshot() {},
    refreshGitWorktree: async () => null,
    revertGitPath: async (projectId: string) => void discarded.push(projectId),
  }),
}))

vi.mock('@/store/git/git-action-outcome.ts', () => ({ useGitOutcomeToasts: () => ({}) }))

test('files that are staged faster than git answers are all staged, each once', async () => {
  const { actions, isActing } = useGitChangeHostActions({
    host: () => ({ projectId: 'shop', worktreePath: null, cwd: '/shop' }),
    hasConflicts: () => false,
    changes: () => null,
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

test('a queued “Stage all” leaves out files written meanwhile, but not one that is being unstaged', async () => {
  const list = (...paths: string[]) => paths.map(path => ({ path }) as never)
  let changes = { staged: list('a'), unstaged: list('b') }
  const { actions } = useGitChangeHostActions({
    host: () => ({ projectId: 'shop', worktreePath: null, cwd: '/shop' }),
    hasConflicts: () => false,
    changes: () => changes,
  })
  const first = actions.stagePath('b')
  await expect.poll(() => staged.at(-1)).toBe('b')
  const all = actions.stageAll()
  changes = { staged: [], unstaged: list('a', 'b', 'late') }
  answers.at(-1)!()
  await Promise.all([first, all])
  expect(staged.at(-1)).toBe('a,b')
})

test('changes are discarded in the project that the question was about, also if the pane shows another one by then', async () => {
  let projectId = 'shop'
  const { actions } = useGitChangeHostActions({
    host: () => ({ projectId, worktreePath: null, cwd: `/${projectId}` }),
    hasConflicts: () => false,
    changes: () => ({ staged: [], unstaged: [{ path: 'a', contentKey: '1' } as never] }),
  })
  setConfirmationPresenter(async () => {
    projectId = 'blog'
    return true
  })
  await actions.revertPath('a')
  expect(discarded).toEqual(['shop'])
})
