/*
 * Tests the queue and the confirmation against a mocked store. Staging a path stays pending until
 * the test calls its entry in `answers`, so a test can hold the queue and change the list
 * meanwhile. The arrays are shared by the tests, which is why the second one looks at the last
 * entries.
 */
import { expect, test, vi } from 'vitest'
import type { SeenFiles } from '@/model/git/change-sections.ts'
import { setConfirmationPresenter } from '@/store/app/confirmation.ts'
import { useGitChangeHostActions } from './useGitChangeHostActions.ts'

const staged: string[] = []
const answers: (() => void)[] = []
const discarded: unknown[] = []
vi.mock('@/store/useVelmora.ts', () => ({
  useVelmora: () => ({
    stageGitPath: (_: string, path: string) => {
      staged.push(path)
      return new Promise<void>(done => answers.push(done))
    },
    // Records the paths that may be staged, joined as in 'a,b'.
    stageAllGitChanges: async (_: string, seen: SeenFiles) => void staged.push(seen.only.join()),
    state: { aiThreadSummaries: {} },
    getProjectById() {},
    getGitRepoSnapshot() {},
    revertGitPath: async (projectId: string, _: string, { shown }: SeenFiles) =>
      void discarded.push([projectId, shown]),
  }),
}))

test('files that are staged faster than git answers are all staged, each once', async () => {
  const { actions, isActing } = useGitChangeHostActions({
    host: () => ({ projectId: 'shop', worktreePath: null, cwd: '/shop' }),
    hasConflicts: () => false,
    changes: () => null,
  })
  // The second 'b' comes while the first is still waiting, so four calls lead to three commands.
  const all = ['a', 'b', 'b', 'c'].map(path => actions.stagePath(path))
  // One answer is given per round. The count can't reach 2 before the first command was answered,
  // which shows that they don't overlap.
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
  // At the press 'a' is staged and 'b' is not, and both count as seen.
  let changes = { staged: list('a'), unstaged: list('b') }
  const { actions } = useGitChangeHostActions({
    host: () => ({ projectId: 'shop', worktreePath: null, cwd: '/shop' }),
    hasConflicts: () => false,
    changes: () => changes as never,
  })
  const first = actions.stagePath('b')
  await expect.poll(() => staged.at(-1)).toBe('b')
  const all = actions.stageAll()
  // The list changes before "Stage all" gets its turn. 'a' is unstaged by now but was seen, while
  // 'late' was not.
  changes = { staged: [], unstaged: list('a', 'b', 'late') }
  answers.at(-1)!()
  await Promise.all([first, all])
  expect(staged.at(-1)).toBe('a,b')
})

test('only changes that the question was about are discarded, also if the pane shows others by then', async () => {
  let [projectId, fileKey] = ['shop', 'seen']
  const { actions } = useGitChangeHostActions({
    host: () => ({ projectId, worktreePath: null, cwd: `/${projectId}` }),
    hasConflicts: () => false,
    changes: () => ({ staged: [], unstaged: [{ path: 'a', fileKey }] }) as never,
  })
  // The pane moves to another project while the question is open, and then the answer is yes.
  setConfirmationPresenter(async () => {
    ;[projectId, fileKey] = ['blog', 'later']
    return true
  })
  await actions.revertPath('a')
  // Project and file key are those from before the question.
  expect(discarded).toEqual([['shop', { a: 'seen' }]])
})
