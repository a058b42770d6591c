/*
 * Tests when git commands ask before they change files that a working agent uses, and what the
 * question or the message of success then says. The tests open a page on a fake backend through
 * one helper, which puts a single thread into the state and declines the questions it records. A
 * test then runs real store actions and compares the questions with the commands that reached the
 * backend. Tests that need consent set another presenter after the helper has run.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { KnownError } from '@shared/errors.ts'
import { expect, test, vi } from 'vitest'
import { FakeBackend } from '../app/fake-adapter.ts'

/**
 * Hoisted because vitest moves the mock below above the imports, and its factory refers to this
 * array.
 */
const toasts = vi.hoisted((): { title: string; description?: string }[] => [])
vi.mock('@/platform/toast-queue.ts', () => ({
  useToastQueue: () => ({ add: (toast: never) => toasts.push(toast), remove() {} }),
}))

const main = { name: 'refs/heads/main', shortName: 'main', kind: 'local' as const }
const commit = { sha: 'a1', shortSha: 'a1', subject: 'First' }

/**
 * Opens a project at /shop/web whose repository starts at /shop, with one linked worktree inside
 * it. The thread's `cwd` and `busy` decide whether its agent counts as working in the project's
 * checkout.
 */
async function openShop({ cwd, busy = true }: { cwd: string; busy?: boolean }) {
  const backend = new FakeBackend()
  backend.addProject('/shop/web')
  const store = await backend.openPage()
  await store.init()
  const projectId = 'id:/shop/web'
  const { git, aiThreadSummaries } = store.state
  // The root lies above the project, so an agent in /shop is affected by a checkout although it is
  // outside of /shop/web.
  git.repoSnapshots[projectId] = {
    summary: { branch: 'hours', rootPath: '/shop' },
    recentCommits: [],
  } as never
  // Lies inside /shop but has its own checkout, so agents in it must not count for the project.
  git.linkedWorktrees[projectId] = [{ path: '/shop/.worktrees/login' }] as never
  aiThreadSummaries.t = { title: 'Sort the cart', turnCount: 0, pending: [], busy, cwd } as never
  const questions: string[] = []
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  // `push` returns the new length, which is at least 1, so the comparison is false and the
  // question is declined once it is recorded.
  setConfirmationPresenter(async ({ description }) => questions.push(description ?? '') < 0)
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const { checkoutPullRequest } = await import('../pull-requests/pull-request-envs.ts')
  // The keys are the names of the backend commands, so that a test can run an action and count its
  // calls by the same name.
  const actions = {
    checkout_git_reference: () => useGitBranchActions().checkoutBranch(projectId, main),
    create_git_branch: () => useGitBranchActions().createBranchFromPicker(projectId, 'plums', null),
    merge_git_branch: () => useGitBranchActions().mergeBranch(projectId, 'main'),
    rebase_git_branch: () => useGitBranchActions().rebaseBranch(projectId, 'main'),
    checkout_git_commit: () => useGitCommitActions().checkoutCommit(projectId, commit),
    cherry_pick_git_commit: () => useGitCommitActions().cherryPickCommit(projectId, 'b2'),
    checkout_pull_request: () =>
      checkoutPullRequest(projectId, pullRequestId({ repoFullName: 'ann/shop', number: 7 })),
  }
  return { actions, backend, questions }
}

test('commands that change files under a working agent ask first', async () => {
  const { actions, backend, questions } = await openShop({ cwd: '/shop' })
  const asked = []
  for (const [command, act] of Object.entries(actions)) {
    await act()
    // Empties the list, so that the next command is judged by its own question alone.
    const question = questions.splice(0).join()
    asked.push([
      command,
      /“Sort the cart” works (in this folder|on hours) and/.test(question),
      backend.countCalls(command),
    ])
  }
  // Zero calls show that declining stops the command before it reaches the backend.
  expect(asked).toEqual(Object.keys(actions).map(command => [command, true, 0]))
})

test('a pull asks before merging under a working agent, and names the conflicts to expect', async () => {
  const { backend, questions } = await openShop({ cwd: '/shop' })
  const { useGitActions } = await import('./useGitActions.ts')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const { useVelmora } = await import('../useVelmora.ts')
  const snapshot = useVelmora().state.git.repoSnapshots['id:/shop/web']
  backend.answers.get_git_repo_snapshot = () => snapshot
  backend.answers.foresee_git_change = () => ({ conflicts: ['till.ts'] })
  const news: unknown[] = []
  // Refuses with `newsWaits` as long as the request says "waits", which makes the store ask about
  // the incoming commits. Only a request with "known" gets a snapshot.
  backend.answers.sync_git_repository = ({ news: asked }: { news?: string }) => {
    news.push(asked)
    if (asked === 'waits') throw new KnownError('They wait.', 'newsWaits')
    return snapshot
  }
  await useGitActions().sync('id:/shop/web')
  // The question was declined, so no second request with "known" follows.
  expect([questions.length, news]).toEqual([1, ['waits']])
  expect(questions[0]).toMatch(/“Sort the cart” works on hours.* in till.ts\.$/)
  setConfirmationPresenter(() => Promise.resolve(true))
  await useGitActions().sync('id:/shop/web')
  // The first "waits" is left from the declined sync. The other two entries are the agreed one:
  // refused first, then sent again as "known".
  expect(news.splice(0)).toEqual(['waits', 'waits', 'known'])
  // Automations can't answer a question. Their pull fails instead if it would bring conflicts.
  const { doByItself } = await import('@/platform/hand.ts')
  expect(await doByItself(() => useGitActions().sync('id:/shop/web'))).toBe(false)
  expect(news).toEqual(['waits'])
})

test('known incoming commits are asked about before the remote is contacted, and only once', async () => {
  const { backend, questions } = await openShop({ cwd: '/shop' })
  const { useGitActions } = await import('./useGitActions.ts')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const { useVelmora } = await import('../useVelmora.ts')
  const snapshot = useVelmora().state.git.repoSnapshots['id:/shop/web']!
  // With two incoming commits known already, the question can come before any request to pull.
  snapshot.summary.behind = 2
  backend.answers.get_git_repo_snapshot = () => snapshot
  let conflicts: string[] = []
  backend.answers.foresee_git_change = () => ({ conflicts })
  const sent: unknown[] = []
  backend.answers.pull_git_repository = ({ asked, news }) => {
    sent.push([news, asked])
    // By now, the remote has more commits than the person has agreed to pull.
    if (news === 'waits') throw new KnownError('They wait.', 'newsWaits')
    return snapshot
  }
  const pull = () => useGitActions().pull('id:/shop/web')
  // The second press comes before the question is shown, so there is only one question.
  await Promise.all([pull(), pull()])
  // The helper's presenter declines, so neither press sends a request.
  expect([questions.length, sent]).toEqual([1, []])
  let count = 0
  // Counts the questions and agrees to them, since the raised count is above 0.
  setConfirmationPresenter(() => Promise.resolve(++count > 0))
  await pull()
  // One question covers both requests, because no conflicts are foreseen for the commits that came
  // in addition. Both requests carry the 2 commits that were agreed to.
  expect([count, sent.splice(0)]).toEqual([
    1,
    [
      ['waits', 2],
      ['known', 2],
    ],
  ])
  conflicts = ['till.ts']
  await pull()
  // With a conflict foreseen, this pull asks twice, once before the request and once after
  // `newsWaits`, so the count goes from 1 to 3.
  expect(count).toBe(3)
})

test('a pull into a worktree frees the worktree while the person is asked, then continues for the branch it was started on', async () => {
  const { backend } = await openShop({ cwd: '/shop/tree' })
  const { useGitActions } = await import('./useGitActions.ts')
  const { commandUnderWay } = await import('./command-news.ts')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const asked: unknown[] = []
  backend.answers.pull_git_repository = ({ news }: { news?: string }) => {
    asked.push(news)
    if (news === 'waits') throw new KnownError('They wait.', 'newsWaits')
    return null
  }
  // The pull's merge makes a new commit.
  const readHead = () => (asked.includes('known') ? 'b2' : 'a1')
  backend.answers.get_git_worktree = () =>
    ({ summary: { branch: 'tree', headSha: readHead() }, staged: [], unstaged: [] }) as never
  let answer = false
  setConfirmationPresenter(() => {
    // Records which command holds the worktree at the moment of the question. The expected
    // `undefined` means that none does, so other commands aren't blocked while the person thinks.
    asked.push(commandUnderWay('/shop/tree'))
    return Promise.resolve(answer)
  })
  const pull = () => useGitActions().pull('id:/shop/web', { worktreePath: '/shop/tree' })
  expect([await pull(), asked.splice(0)]).toEqual([false, ['waits', undefined]])
  answer = true
  expect([await pull(), asked]).toEqual([true, ['waits', undefined, 'known']])
})

test('a command that git would refuse is tried without a question, and its failure is shown', async () => {
  const { actions, backend, questions } = await openShop({ cwd: '/shop' })
  backend.answers.foresee_git_change = () => ({ conflicts: ['till.ts', 'cart.ts'] })
  await actions.merge_git_branch()
  // Two conflicts are foreseen, and only the first is named: "till.ts and 1 more".
  expect(questions.splice(0)).toEqual([
    expect.stringMatching(/Conflicts are to be resolved in till.ts and 1 more\.$/),
  ])
  // Null means that git would refuse the command, unlike an empty list of conflicts, which still
  // leads to a question.
  backend.answers.foresee_git_change = () => null
  for (const command of ['checkout_git_reference', 'merge_git_branch', 'rebase_git_branch'] as const) {
    await actions[command]()
    // One call each, also for the merge, because the one declined above never reached the backend.
    expect([questions, backend.countCalls(command)]).toEqual([[], 1])
  }
  // If commits would be lost, the question is shown even if git would refuse the checkout.
  await actions.checkout_git_commit()
  expect([questions.length, backend.countCalls('checkout_git_commit')]).toEqual([1, 0])
})

test('the end of a bisect names the commits that it would leave behind', async () => {
  // The agent is elsewhere, so the question can only come from the commits that would be lost.
  const { backend, questions } = await openShop({ cwd: '/elsewhere' })
  const { useVelmora } = await import('../useVelmora.ts')
  const { summary } = useVelmora().state.git.repoSnapshots['id:/shop/web']!
  // Commits are looked up only for a detached HEAD, so `detached` is needed as well as the bisect.
  Object.assign(summary, { detached: true, operation: { kind: 'bisect', conflictedPaths: [] } })
  // The text begins with "One", which is why the question ends with "keep it" and not "keep them".
  backend.answers.describe_detached_git_commits = () => 'One commit is on no branch:\nf0ae7e5 Mend the till'
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  expect(await useGitCommitActions().abortOperation('id:/shop/web', '/shop/web')).toBe(false)
  expect(questions).toEqual([
    expect.stringMatching(/f0ae7e5 Mend the till\n\nMake a branch first to keep it\.$/),
  ])
})

test("a checkout asked for in a worktree's pane says that it switches the project's own folder", async () => {
  // No agent is affected here either, so the questions are due to the pane's worktree alone.
  const { backend, questions } = await openShop({ cwd: '/elsewhere' })
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { checkoutBranch, createBranchFromPicker } = useGitBranchActions()
  await checkoutBranch('id:/shop/web', main, '/shop/.worktrees/login')
  await createBranchFromPicker('id:/shop/web', 'plums', null, '/shop/.worktrees/login')
  expect(questions).toEqual(Array(2).fill(expect.stringContaining("switches the project's own folder")))
  expect(backend.countCalls('checkout_git_reference') + backend.countCalls('create_git_branch')).toBe(0)
})

test.each([true, false])(
  'a command that does not ask first names the agents whose files it has changed: %s',
  async busy => {
    const { backend, questions } = await openShop({ cwd: '/shop', busy })
    const repoSnapshot = { summary: { branch: 'hours', headSha: 'b2', rootPath: '/shop' }, recentCommits: [] }
    backend.answers.get_git_repo_snapshot = () => repoSnapshot
    backend.answers.pull_git_repository = () => repoSnapshot
    backend.answers.pop_git_stash = () => []
    const { useGitActions } = await import('./useGitActions.ts')
    const { useGitStashActions } = await import('./useGitStashActions.ts')
    // The array is shared by the tests of this file, so toasts from before must not be counted.
    toasts.length = 0
    await useGitActions().pull('id:/shop/web')
    await useGitStashActions().popStash('id:/shop/web', { id: 's1', message: 'Half' } as never)
    // The branch name "hours" comes from the snapshot. Both toasts name the agent if it is busy,
    // and neither does if it is idle.
    const telling = toasts.filter(({ description }) =>
      description?.includes('“Sort the cart” works on hours'),
    )
    expect(toasts.map(({ title }) => title)).toEqual(['Pulled from origin', 'Popped stash'])
    expect([questions, telling.length]).toEqual([[], busy ? 2 : 0])
  },
)

// The agent is idle in the first case and in the linked worktree in the second. In the third,
// /shopping begins with the same letters as /shop but isn't inside it, so comparing the paths as
// plain text would ask wrongly.
test.each([{ cwd: '/shop', busy: false }, { cwd: '/shop/.worktrees/login' }, { cwd: '/shopping' }])(
  'an agent that is idle or works in another folder causes no question: %o',
  async thread => {
    const { actions, backend, questions } = await openShop(thread)
    for (const command of ['checkout_git_reference', 'checkout_pull_request'] as const) {
      await actions[command]()
      // The command runs at once, without waiting for an answer.
      expect(backend.countCalls(command)).toBe(1)
    }
    expect(questions).toEqual([])
  },
)
