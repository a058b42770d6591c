/*
 * Runs the store for pull requests against a fake backend and checks what ends up in its state.
 * Every test gets a new page with two projects, whose default answers name the same repository.
 * The tests control the order of things: `hold` keeps replies back until the function it returns
 * is called, `emit` delivers events in between, and `expect.poll` waits for work that the test has
 * no promise for. Small numbers in `fetchedAtMs` tell older data from newer.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDetail, PullRequestSummary } from '@shared/pull-requests/records.ts'
import { summarizeReactions } from '@shared/pull-requests/reactions.ts'
import { conversationKey } from '@shared/pull-requests/unsent-comments.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { pullRequestKey } from '@/model/app/keys.ts'
import { openPullRequestOfBranch } from '@/model/pull-requests/pull-request-of-branch.ts'
import type { DraftPath } from '@/model/workspace/pane-drafts.ts'
import { FakeBackend } from '../app/fake-adapter.ts'
import type { Velmora } from '../store-slices.ts'
import type { PullRequestsOperations } from './pull-request-operations.ts'

const shop = 'id:/shop'
const copy = 'id:/copy'
const origin = { forge: 'github', instance: 'github.com', repoFullName: 'ann/shop' } as const
const name = { repoFullName: 'ann/shop', number: 7 }
const pull = pullRequestId(name)
/**
 * The cast allows a record with few fields. A test adds those it is about through `more`.
 */
const summary = (more: Partial<PullRequestSummary> = {}) =>
  ({
    number: 7,
    title: 'Pay by card',
    state: 'open',
    merged: false,
    labels: [],
    updatedAt: '2026-01-01T10:00:00Z',
    htmlUrl: 'https://github.com/ann/shop/pull/7',
    repoFullName: 'ann/shop',
    ...more,
  }) as unknown as PullRequestSummary
/**
 * The head is `a1` unless a test says otherwise, so another `headSha` stands for a push.
 */
const detail = (fetchedAtMs: number, more: Partial<PullRequestDetail> = {}) =>
  ({ ...origin, summary: summary(), headSha: 'a1', fetchedAtMs, ...more }) as PullRequestDetail
/**
 * Only the summary in a list has `checks`. The one in `detail` lacks them, which shows whether
 * merging the two keeps what one of them doesn't know.
 */
const list = (fetchedAtMs: number) => {
  const pullRequests = [summary({ checks: 'passing' })]
  return { ...origin, filter: 'allOpen', pullRequests, rateLimited: false, fetchedAtMs }
}
const timeline = (fetchedAtMs: number, bodyReactions = summarizeReactions([])) => {
  return { ...origin, number: 7, entries: [], bodyReactions, fetchedAtMs }
}

let backend: FakeBackend
let page: Velmora
let store: PullRequestsOperations
beforeEach(async () => {
  // Some tests let requests fail on purpose, and errors logged for them would clutter the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  backend = new FakeBackend()
  Object.assign(backend.answers, {
    get_git_status: () => null,
    list_git_worktrees: () => [],
    list_pull_requests: () => list(1),
    get_pull_request: () => detail(1),
    get_pull_request_actions: () => ({ canMerge: true, mergeabilityChecking: false }),
    get_pull_request_timeline: () => timeline(1),
    get_pull_request_commits: () => [{ subject: 'Add cards' }],
  })
  backend.addProject('/shop')
  backend.addProject('/copy')
  page = await backend.openPage()
  await page.init()
  store = (await import('./pull-requests-area.ts')).usePullRequests()
})
const fail = () => {
  throw new Error('The forge is down.')
}

test('a change shows in all lists of two projects with the same repository, and merged pull requests disappear', async () => {
  for (const project of [shop, copy]) {
    await store.loadPullRequests(project, 'allOpen')
    await store.loadPullRequest(project, pull)
  }
  const shown = () => [shop, copy].map(project => store.getPullRequests(project, 'allOpen')!.pullRequests)
  const told = summary({ title: 'Pay by phone', unresolvedThreads: 4 })
  // One event without a project id has to reach both projects, as they share the repository. Its
  // summary has no `checks`, so `passing` must survive from the list.
  backend.emit('git:pull-request', detail(3, { summary: told }))
  for (const [entry] of shown()) expect(entry).toMatchObject({ title: 'Pay by phone', checks: 'passing' })
  // Lists don't contain the number of unresolved threads, so the known number is kept.
  backend.emit('git:pull-requests', list(3) as never)
  for (const [entry] of shown()) expect(entry!.unresolvedThreads).toBe(4)
  // Time 2 is older than the stored 3, so this title is dropped.
  backend.emit('git:pull-request', detail(2, { summary: summary({ title: 'Too late' }) }))
  expect(store.getPullRequest(copy, pull)!.summary.title).toBe('Pay by phone')
  // An equal time is not too old: 3 against a stored 3 is applied, and the merged pull request
  // leaves both lists of open ones.
  backend.emit('git:pull-request', detail(3, { summary: summary({ merged: true, state: 'closed' }) }))
  expect(shown()).toEqual([[], []])
})

test('a merged pull request is updated in the status of its branch, even if no pane shows it', async () => {
  const status = { ...origin, branch: 'pay', pullRequest: summary({ headRef: 'pay' }), fetchedAtMs: 1 }
  backend.answers.get_git_branch_pr_status = () => status
  // Only the status of the branch is loaded here, neither a list nor the pull request itself, so
  // the event must find its way to that record alone.
  await store.refreshBranchPrStatus(shop, '/shop', 'pay')
  const open = () => openPullRequestOfBranch(page.state, shop, 'pay')?.number
  expect(open()).toBe(7)
  backend.emit('git:pull-request', detail(2, { summary: summary({ merged: true, state: 'closed' }) }))
  expect(open()).toBeUndefined()
})

test('pull requests of one number in a fork and its original are kept apart', async () => {
  const original = pullRequestId({ repoFullName: 'acme/shop', number: 7 })
  // The title names the repository that was asked for, so it shows which request filled which
  // entry.
  backend.answers.get_pull_request = ({ repoFullName }: { repoFullName: string }) =>
    detail(1, { summary: summary({ repoFullName, title: `In ${repoFullName}` }) })
  // Both loads have the same project and number and run at once. With a key made of these two
  // alone, they would share one entry.
  await Promise.all([store.loadPullRequest(shop, pull), store.loadPullRequest(shop, original)])
  const titles = () => [pull, original].map(id => store.getPullRequest(shop, id)!.summary.title)
  expect(titles()).toEqual(['In ann/shop', 'In acme/shop'])
  backend.emit(
    'git:pull-request',
    detail(2, { summary: summary({ repoFullName: 'acme/shop', title: 'New' }) }),
  )
  expect(titles()).toEqual(['In ann/shop', 'New'])
  backend.answers.comment_on_pull_request = () => detail(3)
  await store.commentOnPullRequest(shop, pull, 'Mine')
  // The number 7 is ambiguous here, so the request must name the repository too.
  expect(backend.calls.find(([command]) => command === 'comment_on_pull_request')![1]).toMatchObject(name)
})

test('unsent texts that were stored by number belong to the pull request that is shown', async () => {
  const { useSharedDrafts } = await import('../workspace/drafts/shared-drafts.ts')
  const { adoptNumberedDrafts } = await import('./numbered-drafts.ts')
  const replies = [[1, 'Fine.']]
  const put = (path: DraftPath, value: unknown) =>
    useSharedDrafts().set({ paneId: '', path, value, lifetime: {} })
  put(['pull-request', shop, 7, 'review-input', 'replies'], replies)
  // Number 8 is not the pull request shown, so its draft must keep its path.
  put(['pull-request', shop, 8, 'review-input', 'replies'], replies)
  await expect.poll(() => page.state.paneDrafts).toHaveLength(2)
  adoptNumberedDrafts(shop, pull)
  // The 7 in the path has become the full id, while 8 is left as it was.
  await expect
    .poll(() => new Set(page.state.paneDrafts.map(({ path }) => path[2])))
    .toEqual(new Set([8, pull]))

  // The person has gone back to the earlier version, and has written something else there.
  put(['pull-request', shop, 7, 'review-input', 'replies'], [[1, 'No.']])
  await expect.poll(() => page.state.paneDrafts).toHaveLength(3)
  adoptNumberedDrafts(shop, pull)
  const waiting = useSharedDrafts().get('', ['pull-request', shop, 7, 'review-input', 'replies'])
  const now = useSharedDrafts().get('', ['pull-request', shop, pull, 'review-input', 'replies'])
  // The place under the full id is already taken, so the second adoption overwrites nothing: the
  // new text waits under the number, and the adopted replies stay.
  expect([waiting?.value, now?.value]).toEqual([[[1, 'No.']], replies])
})

test('data of an outdated head is loaded again, and a forced request is not shared', async () => {
  await store.loadPullRequest(shop, pull)
  const release = backend.hold('get_pull_request_timeline')
  const loading = store.loadPullRequestTimeline(shop, pull)
  await expect.poll(() => backend.countCalls('get_pull_request_timeline')).toBe(1)
  // The head moves from `a1` to `b2` while the timeline is being requested. That reply belongs to
  // an outdated head, so `loading` must resolve to the data of time 5.
  backend.emit('git:pull-request', detail(2, { headSha: 'b2' }))
  backend.answers.get_pull_request_timeline = () => timeline(5)
  release()
  expect(await loading).toMatchObject({ fetchedAtMs: 5 })
  expect(page.state.pullRequests.loadingTimelineKeys.size).toBe(0)

  const first = store.loadPullRequest(shop, pull)
  // The forced load starts while the other may still be running, and must not settle for its
  // result.
  await Promise.all([first, store.loadPullRequest(shop, pull, { forceRefresh: true })])
  const forced = backend.calls.flatMap(([name, payload]) =>
    name === 'get_pull_request' ? (payload as { forceRefresh: boolean }).forceRefresh : [],
  )
  // Three loads in this test lead to two requests, one unforced and one forced.
  expect(forced).toEqual([false, true])
})

test("after a push, the checks of the former commit are gone, and the new commit's are loaded", async () => {
  let status = 'passing'
  backend.answers.get_pull_request_checks = () => ({ ...origin, number: 7, runs: [], status, fetchedAtMs: 1 })
  // No load is called after the push below. The registered pane is what tells that the checks are
  // wanted.
  store.registerPullRequestPane(shop, pull, ['detail', 'checks'])
  await store.loadPullRequest(shop, pull)
  await store.loadPullRequestChecks(shop, pull)
  status = 'failing'
  backend.emit('git:pull-request', detail(2, { headSha: 'b2' }))
  // Checked right after the event, without waiting: until the new checks arrive there must be
  // none, not the `passing` of the former commit.
  expect(store.getPullRequestChecks(shop, pull)).toBeNull()
  await expect.poll(() => store.getPullRequestChecks(shop, pull)?.status).toBe('failing')
})

test('labels and reactions show at once, and are reverted if refused, unless there is newer data', async () => {
  await store.loadPullRequest(shop, pull)
  await store.loadPullRequestTimeline(shop, pull)
  const labels = () => store.getPullRequest(shop, pull)!.summary.labels
  Object.assign(backend.answers, { set_pull_request_labels: fail, toggle_pull_request_reaction: fail })
  // The second write starts before the first has ended, so two unconfirmed changes lie on top of
  // each other.
  const writes = [['bug'], ['bug', 'ui']].map(names => store.setPullRequestLabels(shop, pull, names))
  // The writes pass names only, so the colours are empty for now.
  expect(labels()).toEqual([
    { name: 'bug', color: '' },
    { name: 'ui', color: '' },
  ])
  expect(store.isPullRequestActionPending(shop, pull)).toBe(true)
  for (const { status } of await Promise.allSettled(writes)) expect(status).toBe('rejected')
  // Both were refused, so the labels return to the empty list from before the first write, not to
  // `bug`, which the second one had found.
  await expect.poll(labels).toEqual([])
  expect(store.isPullRequestActionPending(shop, pull)).toBe(false)

  const hearts = () => store.getPullRequestTimeline(shop, pull)!.bodyReactions!.heart
  const reaction = store.togglePullRequestReaction(shop, pull, { kind: 'pullRequest', id: 7 }, 'heart')
  expect(hearts()).toBe(1)
  // Newer data arrives while the reaction is pending. The failure must then restore nothing: 4
  // hearts stay, neither the former 0 nor 3.
  backend.emit('git:pull-request-timeline', timeline(9, summarizeReactions([['heart', 4]])))
  await expect(reaction).rejects.toThrow('The forge is down.')
  expect(hearts()).toBe(4)
})

test('an event is not replaced by the older reply of an earlier request', async () => {
  // Set by hand, because the replies are held back and the events need to be matched with the
  // project before any of them arrives.
  page.state.pullRequests.forgeRepoByProjectId[shop] = origin as never
  const reads = ['list_pull_requests', 'get_pull_request', 'get_pull_request_timeline'] as const
  const releases = reads.map(name => backend.hold(name))
  const reading = [
    store.loadPullRequests(shop, 'allOpen'),
    store.loadPullRequest(shop, pull),
    store.loadPullRequestTimeline(shop, pull),
  ]
  await expect.poll(() => reads.map(name => backend.countCalls(name))).toEqual([1, 1, 1])
  backend.emit('git:pull-requests', { ...list(9), filter: 'allOpen' })
  backend.emit('git:pull-request', detail(9))
  backend.emit('git:pull-request-timeline', timeline(9))
  for (const release of releases) release()
  // The held replies have time 1, the events 9. Each loader resolves to the record that is stored
  // in the end, not to its own reply.
  expect((await Promise.all(reading)).map(record => record?.fetchedAtMs)).toEqual([9, 9, 9])
})

test('after a change, actions are loaded again even if an earlier request is running', async () => {
  const release = backend.hold('get_pull_request_actions')
  // Asked for while the pull request is still open. If the load after closing joined this request,
  // it could end with `canMerge: true` for a closed one.
  const before = store.loadPullRequestActions(shop, pull)
  backend.answers.close_pull_request = () => detail(4, { summary: summary({ state: 'closed' }) })
  const closing = store.closePullRequest(shop, pull)
  await expect.poll(() => backend.countCalls('close_pull_request')).toBe(1)
  backend.answers.get_pull_request_actions = () => ({ canMerge: false, canReopen: true })
  release()
  await Promise.all([before, closing])
  expect(store.getPullRequestActions(shop, pull)).toMatchObject({ canReopen: true })
})

test('own changes do not mark a pull request as updated, but comments by others do', async () => {
  const { isPullRequestUpdatedSinceViewed } = await import('@/model/pull-requests/summaries.ts')
  await store.loadPullRequest(shop, pull)
  store.markPullRequestViewed(shop, pull)
  // In the first round the count goes from none to 1, which the own comment explains. In the
  // second it goes from 1 to 3, so one comment must be by someone else.
  for (const [minute, commentsCount, isNews] of [
    [1, 1, false],
    [2, 3, true],
  ] as const) {
    const after = summary({ commentsCount, updatedAt: `2026-01-01T10:0${minute}:00Z` })
    backend.answers.comment_on_pull_request = () => detail(minute + 1, { summary: after })
    await store.commentOnPullRequest(shop, pull, 'Well done.')
    expect(isPullRequestUpdatedSinceViewed(page.state, pullRequestKey(shop, pull), after)).toBe(isNews)
  }
})

test('a pull request and a list opened while the forge is offline load once it is available', async () => {
  backend.answers.get_pull_request = backend.answers.list_pull_requests = fail
  // Registers interest in the commits, which nothing in this test loads explicitly.
  store.registerPullRequestPane(shop, pull, ['commits'])
  const { acquirePullRequestListDemand } = await import('./demand-registry.ts')
  acquirePullRequestListDemand('/shop', 'allOpen')
  expect(await store.loadPullRequest(shop, pull)).toBeNull()
  expect(await store.loadPullRequests(shop, 'allOpen')).toBeNull()
  const known = { forge: 'github', instance: 'github.com', projectId: shop, ...name, message: '' } as const
  const told = { ...known, org: null, actionUrl: null, retryAtMs: null }
  const tell = (kind: 'offline' | 'ok', fetchedAtMs: number) =>
    backend.emit('git:pull-request-availability', { ...told, kind, fetchedAtMs })
  // The change from `offline` to `ok` is the only trigger: the test calls no loader after it, so
  // the store must repeat the failed loads itself.
  tell('offline', 1)
  Object.assign(backend.answers, { get_pull_request: () => detail(1), list_pull_requests: () => list(1) })
  tell('ok', 2)
  await expect.poll(() => store.getPullRequestCommits(shop, pull)).toHaveLength(1)
  expect(store.getPullRequests(shop, 'allOpen')!.pullRequests).toHaveLength(1)
})

test('the demand of panes and lists is published once, and again to a restarted backend', async () => {
  const { acquirePullRequestListDemand } = await import('./demand-registry.ts')
  const demands = () =>
    backend.calls.flatMap(([name, payload]) => (name === 'set_pull_request_demand' ? [payload] : []))
  // The page publishes a demand when it starts. Waiting for it keeps it apart from those that
  // follow.
  await expect.poll(demands).toHaveLength(1)
  store.registerPullRequestPane(shop, pull, ['detail', 'diff'])
  store.registerPullRequestPane(shop, pull, ['detail', 'checks'])
  const release = acquirePullRequestListDemand('/copy', 'assigned')
  // Two panes show the same pull request, so they become one entry with their families joined,
  // sorted and without the duplicate `detail`.
  const shown = { panes: [{ cwd: '/shop', ...name, families: ['checks', 'detail', 'diff'] }] }
  await expect.poll(() => demands().at(-1)).toEqual({ ...shown, assignedCwds: ['/copy'] })
  release()
  // Releasing a second time must change nothing.
  release()
  // The project leaves the list while its panes are registered. Unregistering must still work, and
  // the remaining pane still counts for `/shop`.
  backend.setProjects([])
  await page.refreshFromBackend()
  store.unregisterPullRequestPane(shop, pull, ['detail', 'diff'])
  // `diff` is gone with its only pane, but `detail` stays because the other pane still needs it.
  const left = { panes: [{ cwd: '/shop', ...name, families: ['checks', 'detail'] }], assignedCwds: [] }
  await expect.poll(() => demands().at(-1)).toEqual(left)
  const known = demands().length
  await store.reregisterPullRequestPanes()
  // Exactly one more demand is sent although nothing has changed, as a restarted backend doesn't
  // know the former one.
  expect(demands().slice(known)).toEqual([left])
})

test('removing a project deletes its pull requests, and late replies do not restore them', async () => {
  for (const project of [shop, copy]) await store.loadPullRequests(project, 'allOpen')
  store.markPullRequestViewed(shop, pull)
  const release = backend.hold('get_pull_request')
  const loading = store.loadPullRequest(shop, pull)
  const { setConfirmationPresenter } = await import('../app/confirmation.ts')
  // Answers the question whether to remove the project, so that `removeProject` doesn't wait for a
  // person.
  setConfirmationPresenter(async () => true)
  await page.removeProject(shop)
  release()
  expect(await loading).toBeNull()
  expect(store.getPullRequests(shop, 'allOpen')).toBeNull()
  // The other project has the same repository, but its list is its own and must stay.
  expect(store.getPullRequests(copy, 'allOpen')).not.toBeNull()
  expect(page.state.explorer.pullRequestLastViewedAt).toEqual({})
  // A late load resolves to null, but a write must reject, so that the person learns that nothing
  // was sent.
  await expect(store.closePullRequest(shop, pull)).rejects.toThrow(
    'This project is not available on this device.',
  )
})

test('a file marked as viewed stays marked, even if an older reply lacks it', async () => {
  backend.answers.get_pull_request_viewed_files = () => ({ viewedPaths: ['a.ts'], fetchedAtMs: 1 })
  backend.answers.set_pull_request_file_viewed = () => null
  const viewed = () => store.getPullRequestViewedFiles(shop, pull)?.viewedPaths
  const read = backend.hold('get_pull_request_viewed_files')
  const loading = store.loadPullRequestViewedFiles(shop, pull)
  await expect.poll(() => backend.countCalls('get_pull_request_viewed_files')).toBe(1)
  // This mark is complete before the held reply, which knows only `a.ts`, comes in. The result
  // must contain both.
  await store.setPullRequestFileViewed(shop, pull, 'b.ts', true, 'head')
  read()
  await loading
  expect(viewed()).toEqual(['a.ts', 'b.ts'])

  const sent = backend.hold('set_pull_request_file_viewed')
  // Marks and unmarks `c.ts` without waiting in between, while the first request is held back.
  const marks = [true, false].map(isViewed =>
    store.setPullRequestFileViewed(shop, pull, 'c.ts', isViewed, 'head'),
  )
  await store.loadPullRequestViewedFiles(shop, pull, { forceRefresh: true })
  // `b.ts` is gone because this reply was requested after its mark had been sent, so the forge's
  // answer counts. For `c.ts` the latest wish is unmarked.
  expect(viewed()).toEqual(['a.ts'])
  // One call was for `b.ts` and one for the first change of `c.ts`. The second change waits for
  // the first, so they can't arrive in the wrong order.
  expect(backend.countCalls('set_pull_request_file_viewed')).toBe(2)
  sent()
  await Promise.all(marks)
  expect(backend.calls.at(-1)).toMatchObject(['set_pull_request_file_viewed', { viewed: false }])
})

test('a repository that gets a remote later is matched with its forge', async () => {
  backend.answers.resolve_forge_repo = () => null
  await store.resolveForgeRepo(shop)
  backend.answers.resolve_forge_repo = () => origin
  // A branch with a remote appears in the snapshot. That alone must make the store ask again,
  // although the earlier answer was null.
  page.state.git.repoSnapshots[shop] = { branches: [{ remote: 'origin' }] } as never
  await expect.poll(() => store.getForgeRepo(shop)).toEqual(origin)
})

test('posted comments are removed from their fields, also on a page that was reloaded meanwhile', async () => {
  const { useSharedDrafts } = await import('../workspace/drafts/shared-drafts.ts')
  const about = conversationKey(shop, 'ann/shop', 7)
  const input = ['pull-request', shop, pull, 'review-input'] as const
  const anchor = { path: 'pay.ts', side: 'RIGHT', line: 3 }
  const fields: { path: DraftPath; value: unknown }[] = [
    { path: ['pull-request-conversation', about, 'body'], value: 'Fine.' },
    {
      path: [...input, 'replies'],
      value: [
        [1, 'Fine.'],
        [2, 'Why?'],
      ],
    },
    { path: [...input, 'composer'], value: { anchor, body: 'Fine.' } },
  ]
  for (const field of fields) useSharedDrafts().set({ paneId: '', ...field, lifetime: {} })
  const shared = backend.pullRequestComments
  // Each reply is an entry of its own at the backend, so three fields give four texts.
  await expect.poll(() => Object.values(shared)).toEqual(['Fine.', 'Fine.', 'Why?', 'Fine.'])

  // The new page starts with the drafts stored in the workspace, as after a reload.
  backend.stored.workspace = { paneDrafts: fields.map(field => ({ paneId: '', ...field })) }
  page = await backend.openPage()
  await page.init()
  const drafts = (await import('../workspace/drafts/shared-drafts.ts')).useSharedDrafts()
  const read = () => fields.map(({ path }) => drafts.get('', path)?.value)
  expect(read()).toEqual(fields.map(({ value }) => value))
  // The first comment is posted on another device before this page has loaded the unsent comments, the others afterwards.
  shared[about] = ''
  ;(await import('./pull-requests-area.ts')).usePullRequests()
  await expect.poll(() => read()[0]).toBeUndefined()
  // The key names the spot of a comment: the id of a thread for a reply, or path, side and line
  // for a new comment. An empty text means that it is no longer unsent.
  const tell = (text: string, ...spot: (string | number)[]) =>
    backend.emit('git:pull-request-comment-draft', { key: JSON.stringify([shop, pull, ...spot]), text })
  tell('', 1)
  tell('Elsewhere', 'pay.ts', 'RIGHT', 9)
  expect(read()).toEqual([undefined, [[2, 'Why?']], fields[2]!.value])
  tell('', 'pay.ts', 'RIGHT', 3)
  expect(read()[2]).toBeUndefined()
})
