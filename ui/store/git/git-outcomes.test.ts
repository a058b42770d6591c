import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { BackendUnavailableError } from '@shared/backend-health.ts'
import { KnownError } from '@shared/errors.ts'
import { expect, test, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import type { Toast } from '@/platform/toast-queue.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

const toasts = shallowRef<Toast[]>([])
vi.mock('@/platform/toast-queue.ts', async original => {
  const actual = await original<typeof import('@/platform/toast-queue.ts')>()
  const queue = actual.createToastQueue(toasts)
  return { ...actual, useToastQueue: () => queue }
})
const told = () => toasts.value.filter(({ open }) => open).map(({ title }) => title)

test('a push that succeeds removes the earlier failure, and a checkout of the current branch says so', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { commandNews, dismissCommandNews, followCommand } = await import('./command-news.ts')
  const { handleGitWorktreeChanged } = await import('./worktree-watch.ts')
  const { checkoutPullRequest } = await import('../pull-requests/pull-request-envs.ts')
  const { push } = useGitActions()
  backend.answers.push_git_repository = () =>
    Promise.reject(new KnownError('Others were faster', 'pullFirst'))
  await push('id:/shop', { worktreePath: '/shop/login' })
  expect(told()).toEqual(['Push failed'])
  // The failure is also recorded for the git pane, for a person who missed the toast.
  expect(commandNews).toMatchObject([
    {
      cwd: '/shop/login',
      name: 'Push',
      failure: { message: 'Others were faster' },
      remedies: [{ label: 'Pull and push' }],
    },
  ])
  backend.answers.push_git_repository = () => null
  backend.answers.get_git_worktree = () => ({ summary: { branch: 'login' }, staged: [], unstaged: [] })
  await push('id:/shop', { worktreePath: '/shop/login' })
  expect(told()).toEqual(['Pushed to origin'])
  expect(toasts.value.at(-1)!.description).toBe('Published login.')
  expect(commandNews).toEqual([])
  // If the person has stopped a command, it isn't listed as failed.
  backend.answers.push_git_repository = () => Promise.reject(new KnownError('Stopped', 'stopped'))
  await push('id:/shop', { worktreePath: '/shop/login' })
  expect([told(), commandNews]).toEqual([['Push stopped'], []])
  // The next command in the folder removes old failures, but not those that still need an action.
  followCommand('/shop', 'Push')({ message: 'Others were faster' })
  followCommand('/shop', 'Checkout')({ message: 'Not there' })
  followCommand('/shop', 'Merge')({ message: 'In the way: till.ts', reason: 'changedFiles' })
  followCommand('/shop', 'Stash')(null)
  expect(commandNews).toMatchObject([{ name: 'Push' }, { name: 'Merge' }])
  // The merge stays blocked until its file is committed or gone.
  backend.answers.watch_git_worktree = () => null
  for (const [path, isFree] of [
    ['till.ts', false],
    ['other.ts', true],
  ] as const) {
    backend.answers.get_git_worktree = () => ({ staged: [], unstaged: [{ path }] })
    handleGitWorktreeChanged({ cwd: '/shop' })
    await expect.poll(() => commandNews[1]!.isFree).toBe(isFree)
  }
  followCommand('/shop', 'Pop stash')({ message: 'The stash is kept.', reason: 'unresolved' })
  for (const [conflictStatus, left] of [
    ['bothModified', ['Push', 'Pop stash']],
    [null, ['Push']],
  ] as const) {
    backend.answers.get_git_worktree = () => ({ staged: [], unstaged: [{ path: 'till.ts', conflictStatus }] })
    handleGitWorktreeChanged({ cwd: '/shop' })
    await expect.poll(() => commandNews.map(({ name }) => name)).toEqual(left)
  }

  let branch = 'main'
  backend.answers.get_git_repo_snapshot = () => ({ summary: { branch }, recentCommits: [] })
  backend.answers.checkout_pull_request = () => ({ branch: (branch = 'cards'), headSha: 'a1' })
  await store.refreshGitProject('id:/shop')

  // No pane lists this failure, so its toast must stay until it is resolved.
  toasts.value = []
  const refusal = new KnownError('In the way: till.ts', 'changedFiles')
  backend.answers.checkout_git_reference = () => Promise.reject(refusal)
  const cards = { name: 'refs/heads/cards', shortName: 'cards', kind: 'local' } as const
  await useGitBranchActions().checkoutBranch('id:/shop', cards)
  expect(toasts.value).toMatchObject([
    { title: 'Checkout failed', duration: 0, actions: [{ label: 'Open commit pane' }] },
  ])
  dismissCommandNews('/shop', 'Checkout')
  await nextTick()
  expect(told()).toEqual([])

  toasts.value = []
  const pull = pullRequestId({ repoFullName: 'ann/shop', number: 7 })
  await checkoutPullRequest('id:/shop', pull)
  await checkoutPullRequest('id:/shop', pull)
  expect(told()).toEqual(['Switched to cards', 'Already on cards'])
})

test.each([
  ['manyChangedFiles', 'modified'],
  ['manyNewFiles', 'untracked'],
] as const)('a command is blocked until all changed files are gone: %s', async (reason, unstagedKind) => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  await (await backend.openPage()).init()
  const { commandNews, followCommand } = await import('./command-news.ts')
  const { handleGitWorktreeChanged } = await import('./worktree-watch.ts')
  backend.answers.watch_git_worktree = () => null
  followCommand('/shop', 'Checkout')({ message: 'till.ts and 4 more', reason })
  const unstaged = ['till.ts', 'cart.ts'].map(path => ({ path, unstagedKind }))
  backend.answers.get_git_worktree = () => ({ staged: [], unstaged })
  while (unstaged.length) {
    unstaged.shift()
    delete commandNews[0]!.isFree
    handleGitWorktreeChanged({ cwd: '/shop' })
    await expect.poll(() => commandNews[0]!.isFree).toBe(!unstaged.length)
  }
})

test('a push tells what its remote lacked, and a fetch names unpublished branches', async () => {
  const backend = new FakeBackend()
  backend.addProject('/pub')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const { fetch, push, sync } = useGitActions()
  const commits = (...shas: string[]) => shas.map(sha => ({ sha }))
  const summary = { branch: 'taps', upstream: 'fork/taps' as string | null, ahead: 2, headSha: 'b' }
  let snapshot: object = { summary, recentCommits: commits('b', 'a') }
  backend.answers.get_git_repo_snapshot = () => snapshot
  await store.refreshGitProject('id:/pub')
  snapshot = { summary: { ...summary, ahead: 0, headSha: 'c' }, recentCommits: commits('c', 'b', 'a') }
  // The fork lacked more commits than the upstream.
  backend.answers.push_git_repository = () => ({ ...snapshot, pushed: 3 })
  toasts.value = []
  await push('id:/pub')
  expect(toasts.value[0]).toMatchObject({
    title: 'Pushed to fork',
    description: '3 commits pushed from taps.',
  })
  // The upstream still lacks commits, but the fork has them all.
  backend.answers.get_git_push_remote = () => 'mine'
  backend.answers.push_git_repository = () => ({ ...snapshot, pushed: 0 })
  await push('id:/pub')
  expect(toasts.value.at(-1)).toMatchObject({
    title: 'Nothing to push',
    description: '/pub is already in sync with mine.',
  })

  // Another commit was being made when the person pressed sync.
  backend.answers.sync_git_repository = () => ({ ...snapshot, pushed: 1 })
  store.state.git.committingProjectIds.add('id:/pub')
  snapshot = { summary: { ...summary, ahead: 0, headSha: 'e' }, recentCommits: commits('e', 'd') }
  await sync('id:/pub')
  expect(toasts.value.at(-1)!.description).toBe('pushed 1 commit')

  snapshot = { summary: { ...summary, upstream: null, ahead: 0 }, recentCommits: commits('b') }
  backend.answers.fetch_git_repository = () => snapshot
  // Only the fetch finds that the branch was deleted at the remote.
  for (const ask of [fetch, sync]) {
    toasts.value = []
    await ask('id:/pub')
    expect(toasts.value.at(-1)).toMatchObject({
      title: 'Not published yet',
      actions: [{ label: 'Publish' }],
    })
  }

  const gone = {
    kind: 'local',
    shortName: summary.branch,
    upstream: 'origin/till',
    gone: true,
    updatedAt: '',
  }
  snapshot = { summary: { ...summary, upstream: null, ahead: 0 }, branches: [gone], recentCommits: [] }
  await fetch('id:/pub')
  expect(toasts.value.at(-1)!.title).toBe('Not at the remote')
  // A colleague has pushed the branch again, so "Pull and push" still has to do both.
  snapshot = { summary: { ...summary, ahead: 1 }, recentCommits: commits('b') }
  backend.answers.sync_git_repository = () => ({ ...snapshot, pushed: 1 })
  await sync('id:/pub')
  expect(toasts.value.at(-1)!.description).toBe('pushed 1 commit')

  const ofPull = { ...summary, upstream: null, ahead: 0, pullRequestPush: 'fork' }
  snapshot = { summary: ofPull, recentCommits: commits('b') }
  await store.refreshGitProject('id:/pub')
  await sync('id:/pub')
  expect(toasts.value.at(-1)).toMatchObject({
    title: 'taps belongs to a pull request',
    actions: [{ label: 'Push to fork' }],
  })
  await push('id:/pub')
  expect(toasts.value.at(-1)!.title).toBe('Pushed to fork')
})

test.each([
  // The upstream branch only ends like the local one, but isn't the same.
  [
    'origin/shop/till',
    false,
    'Published till',
    'The branch now tracks its remote. origin/shop/till stays as it was.',
  ],
  ['origin/till', true, 'Published till', 'The branch now tracks its remote.'],
  ['origin/till', false, 'Pushed to origin', '1 commit pushed from till.'],
])(
  'publishing a branch that tracks %s (gone: %s) reports where it is: %s',
  async (upstream, gone, title, text) => {
    const backend = new FakeBackend()
    backend.addProject('/pub')
    const store = await backend.openPage()
    await store.init()
    const { useGitBranchActions } = await import('./useGitBranchActions.ts')
    const branches = ['origin/till', 'origin/shop/till'].map(shortName => ({ kind: 'remote', shortName }))
    const snapshot = { summary: { branch: 'main' }, recentCommits: [], branches }
    backend.answers.get_git_repo_snapshot = backend.answers.publish_git_branch = () => snapshot
    toasts.value = []
    const till = {
      name: 'refs/heads/till',
      shortName: 'till',
      kind: 'local',
      upstream,
      gone,
      ahead: 1,
    } as const
    await useGitBranchActions().publishBranch('id:/pub', till)
    expect(toasts.value).toMatchObject([{ title, description: text }])
  },
)

test('a branch of a pull request is pushed there only after a question, and not told as published', async () => {
  const backend = new FakeBackend()
  backend.addProject('/pull')
  const store = await backend.openPage()
  await store.init()
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const snapshot = { summary: { branch: 'main' }, recentCommits: [] }
  backend.answers.get_git_repo_snapshot = backend.answers.publish_git_branch = () => snapshot
  backend.answers.get_git_push_remote = () => 'https://forge.test/ann/shop.git'
  backend.answers.list_git_remotes = () => ['origin']
  toasts.value = []
  const fix = { name: 'refs/heads/fix', shortName: 'fix', kind: 'local', upstream: null } as const
  for (const answer of [false, true]) {
    const present = vi.fn(async () => answer)
    setConfirmationPresenter(present)
    await useGitBranchActions().publishBranch('id:/pull', fix)
    expect(present).toHaveBeenCalledOnce()
    expect(backend.countCalls('publish_git_branch')).toBe(Number(answer))
  }
  expect(told()).toEqual(['Pushed'])
})

test.each([
  ['that the original refuses', 'origin', 'noPushRight'],
  ['for which Git knows no remote', null, 'whichRemote'],
] as const)('a push %s can go to the fork instead', async (_, first, reason) => {
  const backend = new FakeBackend()
  backend.addProject('/fork')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const snapshot = { summary: { branch: 'fix', upstream: null }, recentCommits: [] }
  backend.answers.get_git_repo_snapshot = () => snapshot
  await store.refreshGitProject('id:/fork')
  let remote: string | null = first
  backend.answers.get_git_push_remote = () => remote
  backend.answers.list_git_remotes = () => ['origin', 'mine']
  backend.answers.set_git_push_remote = (asked: { remote: string }) => void (remote = asked.remote)
  backend.answers.push_git_repository = () => {
    if (remote === first) throw new KnownError('Not there.', reason)
    return snapshot
  }
  toasts.value = []
  await useGitActions().push('id:/fork')
  const offer = toasts.value.at(-1)!.actions!.at(-1)
  expect(offer!.label).toBe('Push to mine')
  ;(offer!.onClick as () => void)()
  await expect.poll(() => toasts.value.at(-1)!.title).toBe('Pushed to mine')
})

test("a fetch by the person isn't ended by later commands", async () => {
  const backend = new FakeBackend()
  backend.addProject('/slow')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const { fetch, push } = useGitActions()
  const snapshot = { summary: { branch: 'main', upstream: 'origin/main' }, recentCommits: [] }
  let answer = () => {}
  const send = vi.fn(() => new Promise(done => (answer = () => done(snapshot))))
  Object.assign(backend.answers, { get_git_repo_snapshot: () => snapshot, fetch_git_repository: send })
  const ended = fetch('id:/slow')
  await expect.poll(() => send).toHaveBeenCalledWith(expect.not.objectContaining({ unasked: true }))
  toasts.value = []
  await push('id:/slow')
  expect(told()).toEqual(['Push not started'])
  answer()
  await ended
  expect(told()).toContain('Up to date')
})

test('a failed push or pull is listed only for its branch, and a retry acts on that one', async () => {
  const backend = new FakeBackend()
  backend.addProject('/again')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { commandNews, listCommandNews } = await import('./command-news.ts')
  let branch = 'main'
  const sent: unknown[] = []
  const isListed: boolean[] = []
  const fail = (request: { branch?: string }) => Promise.reject(new Error(`No ${sent.push(request.branch)}`))
  const refusePull = (request: { branch?: string }) =>
    Promise.reject(new KnownError(`${sent.push(request.branch)} are there`, 'takenBack'))
  backend.answers.get_git_repo_snapshot = () => ({ summary: { branch }, recentCommits: [] })
  Object.assign(backend.answers, {
    push_git_repository: fail,
    merge_git_branch: fail,
    pull_git_repository: refusePull,
  })
  for (const act of [
    () => useGitActions().pull('id:/again'),
    () => useGitActions().push('id:/again'),
    () => useGitBranchActions().mergeBranch('id:/again', 'cards'),
  ]) {
    branch = 'main'
    await store.refreshGitProject('id:/again')
    await act()
    branch = 'private'
    await store.refreshGitProject('id:/again')
    const news = commandNews.at(-1)!
    expect(listCommandNews('/again', 'main')).toContain(news)
    isListed.push(listCommandNews('/again', branch).includes(news))
    await news.remedies![0]!.run()
  }
  expect(sent).toEqual(Array(6).fill('main'))
  expect(isListed).toEqual([false, false, true])
})

test("a command whose answer was lost with the backend isn't reported as failed", async () => {
  const backend = new FakeBackend()
  backend.addProject('/lost')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { commandNews } = await import('./command-news.ts')
  const lose = () => Promise.reject(new BackendUnavailableError(store.state.backendHealth))
  Object.assign(backend.answers, {
    push_git_repository: lose,
    checkout_git_reference: lose,
    merge_git_worktree: lose,
  })
  toasts.value = []
  await useGitActions().push('id:/lost')
  await useGitBranchActions().checkoutBranch('id:/lost', {
    name: 'refs/heads/a',
    shortName: 'a',
    kind: 'local',
  })
  await useGitActions().push('id:/lost', { worktreePath: '/lost/login' })
  expect(told()).toEqual(['Push got no answer', 'Checkout got no answer', 'Push got no answer'])
  expect(commandNews).toEqual([])
  await expect(store.mergeGitWorktree('id:/lost', '/lost/login', 'main', 'Login')).rejects.toThrow(
    'Git may have done it',
  )
})

test("a branch's row shows that it is being checked out, and a second press is ignored", async () => {
  const backend = new FakeBackend()
  backend.addProject('/twice')
  const store = await backend.openPage()
  await store.init()
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { isRefSlow } = await import('./slow-refs.ts')
  let answer = () => {}
  const send = vi.fn(() => new Promise<null>(done => (answer = () => done(null))))
  backend.answers.checkout_git_reference = send
  const press = () =>
    useGitBranchActions().checkoutBranch('id:/twice', {
      name: 'refs/heads/a',
      shortName: 'a',
      kind: 'local',
    })
  const first = press()
  await expect.poll(() => isRefSlow('id:/twice', 'a')).toBe(true)
  expect(await press()).toBe(false)
  await expect.poll(() => send.mock.calls.length).toBe(1)
  answer()
  await first
  expect(send).toHaveBeenCalledOnce()
  expect(isRefSlow('id:/twice', 'a')).toBe(false)
})

test.each([
  ['pull', 0],
  ['push', 1],
] as const)('undo asks only if the commit may be on its way to a remote: %s', async (command, asked) => {
  const backend = new FakeBackend()
  backend.addProject('/way')
  const store = await backend.openPage()
  await store.init()
  const summary = { branch: 'main', upstream: 'origin/main', ahead: 1, headSha: 'a' }
  const recentCommits = [{ sha: 'a', subject: 'Sell plums' }]
  backend.answers.get_git_repo_snapshot = () => ({ summary, recentCommits })
  let answer = (_: null) => {}
  backend.answers[`${command}_git_repository`] = () => new Promise(done => (answer = done))
  await store.refreshGitProject('id:/way')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  const present = vi.fn(async () => false)
  setConfirmationPresenter(present)
  const { useGitActions } = await import('./useGitActions.ts')
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const exchange = useGitActions()[command]('id:/way')
  await expect.poll(() => backend.countCalls(`${command}_git_repository`)).toBe(1)
  await useGitCommitActions().undoLastCommit('id:/way')
  expect([present.mock.calls.length, backend.countCalls('undo_last_git_commit')]).toEqual([asked, 1 - asked])
  answer(null)
  await exchange
})

test('a message that is written while a commit is undone stays as it is, and the old one can still be restored', async () => {
  const backend = new FakeBackend()
  backend.addProject('/till')
  const store = await backend.openPage()
  await store.init()
  const { git } = store.state
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const commit = { sha: 'a1', shortSha: 'a1', subject: 'Count', message: 'Count\n\nAll of it.' }
  backend.answers.get_git_repo_snapshot = () => ({ summary: { branch: 'main' }, recentCommits: [commit] })
  for (const isWriting of [false, true]) {
    toasts.value = []
    backend.answers.undo_last_git_commit = () => {
      if (isWriting) git.commitMessageDrafts['id:/till'] = 'Count well'
      return null
    }
    await useGitCommitActions().undoLastCommit('id:/till')
    expect(told()).toEqual(['Undid last commit'])
    expect(git.pendingCommitMessageRestores['id:/till']).toBe(isWriting ? undefined : commit.message)
    delete git.pendingCommitMessageRestores['id:/till']
  }
  ;(toasts.value[0]!.actions![0]!.onClick as () => void)()
  expect(git.pendingCommitMessageRestores['id:/till']).toBe(commit.message)
})

test('amending folds in what was staged when the person asked, though more is staged before they confirm', async () => {
  const backend = new FakeBackend()
  backend.addProject('/fold')
  const store = await backend.openPage()
  await store.init()
  const summary = { branch: 'main', upstream: 'origin/main', ahead: 0, stagedCount: 1 }
  const recentCommits = [{ sha: 'a1', subject: 'Fold' }]
  const staged = [{ path: 'shirt', contentKey: 'white' }]
  const sent: unknown[] = []
  Object.assign(backend.answers, {
    get_git_repo_snapshot: () => ({ summary, recentCommits }),
    get_git_worktree: () => ({ summary, staged: [...staged], unstaged: [{ path: 'sock', fileKey: 'red' }] }),
    amend_last_git_commit: (request: object) => (sent.push(request), null),
    amend_last_git_commit_message: (request: object) => (sent.push(request), null),
  })
  await store.refreshGitProject('id:/fold')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  setConfirmationPresenter(() => {
    staged.push({ path: 'late', contentKey: 'blue' })
    return Promise.resolve(true)
  })
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const seen = { staged: { shirt: 'white' } }
  await useGitCommitActions().amendLastCommit('id:/fold')
  expect(sent).toMatchObject([{ sha: 'a1', ...seen }])
  staged.pop()
  store.openGitAmendMessageDialog('id:/fold')
  await useGitCommitActions().submitAmendMessage('id:/fold', 'Fold well')
  expect(sent[1]).toMatchObject({ sha: 'a1', message: 'Fold well', ...seen })

  // A visible pane lists the staged files. What was staged since isn't taken.
  staged.pop()
  await store.refreshGitWorktree('id:/fold')
  const { registerActiveGitResource } = await import('./active-resources.ts')
  const end = registerActiveGitResource(() => {}, '/fold')
  staged.push({ path: 'late', contentKey: 'blue' })
  await useGitCommitActions().amendLastCommit('id:/fold')
  end()
  expect((sent[2] as typeof seen).staged).toEqual(seen.staged)
})

test('commands on the last commit or stash of a worktree run there, and those of another checkout are asked about', async () => {
  const backend = new FakeBackend()
  backend.addProject('/desk')
  const store = await backend.openPage()
  await store.init()
  const { git } = store.state
  const [id, path] = ['id:/desk', '/trees/lamp']
  git.linkedWorktrees[id] = [{ path, branch: 'lamp' }] as never
  git.repoSnapshots[id] = { summary: { branch: 'main' }, recentCommits: [] } as never
  const sent: unknown[] = []
  const stash = { id: 's1', shortSha: 's1', message: 'Half a lamp', branchName: 'lamp' }
  Object.assign(backend.answers, {
    get_git_repo_snapshot: ({ cwd }: { cwd: string }) => ({
      summary: { branch: cwd === path ? 'lamp' : 'main' },
      recentCommits: [{ sha: cwd, subject: `Last of ${cwd}` }],
    }),
    list_git_worktrees: () => [{ path, branch: 'lamp' }],
    undo_last_git_commit: ({ cwd, sha }: Record<string, string>) => void sent.push([cwd, sha]),
    list_git_stashes: () => [stash],
    pop_git_stash: ({ cwd }: { cwd: string }) => (sent.push(cwd), []),
  })
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const { useGitStashActions } = await import('./useGitStashActions.ts')
  const { linkedWorktreeKey } = await import('@/model/git/state.ts')
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  await useGitCommitActions().undoLastCommit(id, path)
  expect(git.pendingCommitMessageRestores).toEqual({ [linkedWorktreeKey(id, path)]: `Last of ${path}` })
  await useGitStashActions().popLatestStash(id, path)
  expect(sent).toEqual([[path, path], path])
  const ask = vi.fn(() => Promise.resolve(false))
  setConfirmationPresenter(ask)
  await useGitStashActions().popLatestStash(id)
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ title: 'Pop a stash of lamp?' }))
  expect(sent).toHaveLength(2)
})

test('commands wait for a running commit, and an undo is skipped if the commit was refused', async () => {
  const backend = new FakeBackend()
  backend.addProject('/row')
  const store = await backend.openPage()
  await store.init()
  const { useGitActions } = await import('./useGitActions.ts')
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const { useGitBranchActions } = await import('./useGitBranchActions.ts')
  const { doInTurn, willSwitch } = await import('./orders-in-turn.ts')
  const { tellRemoteFirst } = await import('./slow-work.ts')
  const recentCommits = [{ sha: 'a1', subject: 'Count', message: 'Count' }]
  let branch = 'main'
  const snapshot = () => ({ summary: { branch }, recentCommits })
  backend.answers.get_git_repo_snapshot = snapshot
  const done: string[] = []
  backend.answers.undo_last_git_commit = () => (done.push('undo'), null)
  backend.answers.checkout_git_reference = ({ name }) => (done.push((branch = name)), snapshot())
  backend.answers.push_git_repository = () => (done.push('push'), snapshot())
  backend.answers.health_check = () => null
  const switchTo = (shortName: string) =>
    useGitBranchActions().checkoutBranch('id:/row', { name: shortName, shortName, kind: 'local' })
  for (const isMade of [false, true]) {
    toasts.value = []
    let end = () => {}
    const hook = new Promise<void>(resolve => (end = resolve))
    const made = doInTurn('/row', () => hook.then(() => (done.push('commit'), isMade)))
    const { undoLastCommit } = useGitCommitActions()
    const orders = [undoLastCommit('id:/row'), undoLastCommit('id:/row')]
    expect(willSwitch('/row')).toBe(false)
    // The person switches between branches several times, and presses the button for the last one twice.
    for (const name of ['a', 'b', 'a', 'a']) {
      orders.push(switchTo(name).then(() => {}))
      await new Promise(done => setTimeout(done))
    }
    await expect.poll(() => willSwitch('/row')).toBe(true)
    orders.push(
      useGitActions()
        .push('id:/row')
        .then(() => {}),
    )
    tellRemoteFirst('/row')
    await expect.poll(told).toContain('Push waits for its turn')
    const [stop] = toasts.value.find(({ title }) => title === 'Push waits for its turn')!.actions!
    ;(stop!.onClick as () => void)()
    expect(done.splice(0)).toEqual([])
    end()
    await Promise.all([made, ...orders])
    expect(done.splice(0)).toEqual(['commit', ...(isMade ? ['undo'] : []), 'a', 'b', 'a'])
    expect(told()[0]).toBe(isMade ? 'Undid last commit' : 'Undo failed')
    expect(toasts.value.at(-1)).toMatchObject({ title: 'Switched to a', description: 'Was on b.' })
  }
})

test('skipping a commit reports the stash of its edits also if the next commit conflicts', async () => {
  const backend = new FakeBackend()
  backend.addProject('/skip')
  const store = await backend.openPage()
  await store.init()
  const { useGitCommitActions } = await import('./useGitCommitActions.ts')
  const operation = { kind: 'cherryPick', conflictedPaths: ['till.ts'] }
  backend.answers.get_git_repo_snapshot = () => ({
    summary: { branch: 'main', operation },
    recentCommits: [],
  })
  backend.answers.skip_git_operation = () => ({ status: 'conflicts', operation, stashed: ['cart.ts'] })
  await store.refreshGitProject('id:/skip')
  toasts.value = []
  await useGitCommitActions().skipOperation('id:/skip', '/skip')
  expect(toasts.value.at(-1)!.description).toContain('Changes in cart.ts are in the latest stash.')
})
