import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { GiteaForge, type GiteaPull } from './gitea-forge.ts'
import { SampleFolder } from './sample-repository.ts'

const sample = new SampleFolder()
let forge: GiteaForge
let backend: BackendClient
let pull: GiteaPull
let of: PullRequestName & { cwd: string }
const fresh = () => ({ ...of, forceRefresh: true })

beforeAll(async () => {
  sample.makeRepository('acme/app')
  forge = new GiteaForge(sample.root, 'acme/app', ['ann', 'bob'])
  await forge.listen()
  pull = await forge.openPull({ title: 'Twenty', head: 'feature', author: 'ann', reviewers: ['bob'] })
  backend = new BackendClient(join(sample.root, 'profile'), { HOME: sample.root })
  of = {
    cwd: await sample.clone(forge.base, 'acme/app', 'app'),
    forge: 'forgejo',
    instance: forge.host,
    repoFullName: 'acme/app',
    number: 1,
  }
})
afterAll(async () => {
  await backend.end()
  forge.close()
  sample.remove()
})
afterEach(() => expect(forge.faults).toEqual([]))

test('the type of a server is detected, and its account is used', async () => {
  const found = await backend.invoke('probe_forge_instance', { forge: 'gitea', input: forge.base })
  expect(found).toEqual({ status: 'otherForge', forge: 'forgejo', instance: forge.host })
  const input = { forge: 'forgejo', instance: forge.host, token: 'token-of-bob' }
  const check = await backend.invoke('check_forge_account', { input })
  expect(check).toMatchObject({ status: 'ok', login: 'bob', grantedScopes: null })
  await backend.invoke('add_checked_forge_account', { checkId: check.checkId })
  const filter = 'reviewRequested'
  const list = await backend.invoke('list_pull_requests', { ...of, filter, forceRefresh: false })
  expect(list).toMatchObject({ forge: 'forgejo', pullRequests: [{ number: 1, headRef: 'feature' }] })
  const detail = await backend.invoke('get_pull_request', fresh())
  expect(detail).toMatchObject({ mergeable: true, additions: 1, summary: { checks: 'passing' } })
})

test('a review, a reply in its thread, and unsupported actions are reported', async () => {
  const comments = [
    { path: 'app.txt', side: 'RIGHT' as const, line: 20, body: 'Why?' },
    { path: 'app.txt', side: 'LEFT' as const, line: 20, body: 'It was shorter' },
  ]
  const submission = { event: 'requestChanges' as const, body: null, comments, commitId: pull.sha }
  await backend.invoke('submit_pull_request_review', { ...of, submission })
  const filter = 'reviewRequested'
  await backend.event('git:pull-requests', list => list.filter === filter && !list.pullRequests.length)
  expect((await backend.invoke('get_pull_request', fresh()))!.requestedReviewers).toEqual([])
  const empty = { ...submission, comments: [] }
  const refused = backend.invoke('submit_pull_request_review', { ...of, submission: empty })
  await expect(refused).rejects.toThrow('Write a summary or a comment first')
  const read = async () => (await backend.invoke('get_pull_request_review_threads', fresh()))!.threads
  const [first] = await read()
  await backend.invoke('reply_to_pull_request_review_thread', { ...of, inReplyTo: first!.id, body: 'So.' })
  expect(await read()).toMatchObject([
    { side: 'RIGHT', line: 20, viewerCanResolve: false, comments: [{ body: 'Why?' }, { body: 'So.' }] },
    { side: 'LEFT', line: 20, comments: [{ authorLogin: 'bob' }] },
  ])
  const { support } = (await backend.invoke('get_forge_capabilities', of))!
  expect(support['threads.resolveReviewThread']).toBeUndefined()
})

test("a review that was begun on the forge's page is neither shown nor published", async () => {
  const [posted] = pull.reviews
  const comments = posted!.comments.map(comment => ({ ...comment, id: 9999, body: 'Silly' }))
  const begun = { ...posted!, id: 9998, state: 'PENDING', comments }
  pull.reviews.push(begun)
  const { threads } = (await backend.invoke('get_pull_request_review_threads', fresh()))!
  const shown = threads.flatMap(thread => thread.comments.map(({ body }) => body))
  expect(shown).not.toContain('Silly')
  const submission = { event: 'comment' as const, body: 'Fine', comments: [], commitId: pull.sha }
  for (const send of [
    () => backend.invoke('submit_pull_request_review', { ...of, submission }),
    () =>
      backend.invoke('reply_to_pull_request_review_thread', {
        ...of,
        inReplyTo: threads[0]!.id,
        body: 'Yes',
      }),
  ])
    await expect(send()).rejects.toThrow('would be published with this')
  expect(pull.reviews.pop()).toBe(begun)
})

test('changes to a pull request, then a real merge', async () => {
  await backend.invoke('set_pull_request_labels', { ...of, labels: ['ready'] })
  await backend.invoke('set_pull_request_assignees', { ...of, assignees: ['ann'] })
  for (const reviewers of [['ann'], []])
    await backend.invoke('set_pull_request_reviewers', { ...of, reviewers })
  expect(pull).toMatchObject({ labels: [2], assignees: ['ann'], reviewers: ['bob'] })
  expect((await backend.invoke('convert_pull_request_to_draft', of)).summary.draft).toBe(true)
  await backend.invoke('set_pull_request_ready', of)
  await backend.invoke('comment_on_pull_request', { ...of, body: 'Done' })
  const { entries } = (await backend.invoke('get_pull_request_timeline', fresh()))!
  expect(entries.map(({ kind }) => kind)).toEqual(expect.arrayContaining(['committed', 'review', 'comment']))
  forge.isChecking = true
  await backend.invoke('get_pull_request', fresh())
  const early = await backend.invoke('get_pull_request_actions', of)
  expect(early!.mergeBlockedReason).toContain("the check for them isn't over yet")
  forge.isChecking = false
  await backend.invoke('get_pull_request', fresh())
  const actions = await backend.invoke('get_pull_request_actions', of)
  expect(actions).toMatchObject({ canMerge: true, mergeMethods: ['squash', 'merge', 'rebase'] })
  const request = { method: 'squash' as const, commitTitle: 'Twenty', commitMessage: '', deleteBranch: true }
  const merged = await backend.invoke('merge_pull_request', {
    ...of,
    request: { ...request, headSha: pull.sha },
  })
  expect(merged.pullRequest.summary.merged).toBe(true)
  expect(await forge.git.git('log', '-1', '--format=%s', 'main')).toBe('Twenty')
  // The next worktree begins with the merged commit, though nobody has pulled.
  await expect.poll(() => sample.git('app', 'log', '-1', '--format=%s', 'origin/main')).toContain('Twenty')
  const wanted = { cwd: of.cwd, threadId: null, nameHint: 'next', parentDir: null }
  const { headSha } = await backend.invoke('create_git_worktree', wanted)
  expect(headSha).toBe(sample.git('app', 'rev-parse', 'origin/main').trim())
  expect((await backend.invoke('get_pull_request_diff', fresh()))!.files).toHaveLength(1)
})

test('what is pushed to a branch after its merge counts as unmerged', async () => {
  const { cwd } = of
  const small = await forge.openPull({ title: 'Fifty', head: 'small', author: 'ann' })
  const request = { method: 'squash', commitTitle: 'Fifty', commitMessage: '', deleteBranch: false } as const
  const named = { ...fresh(), number: small.number }
  await backend.invoke('merge_pull_request', { ...named, request: { ...request, headSha: small.sha } })
  sample.git('app', 'switch', '--quiet', 'small')
  sample.write('app', 'later.txt', 'later')
  const headSha = sample.commit('app', 'Go on')
  await backend.invoke('push_git_repository', { cwd, limit: 1 })
  expect((await backend.invoke('get_pull_request', named))!.headSha).toBe(small.sha)
  const work = { cwd, targetBranch: 'main', worktreePath: cwd }
  const isLeft = (sha: string) => backend.invoke('has_unmerged_git_work', { ...work, headSha: sha })
  await expect.poll(() => isLeft(small.sha)).toBe(false)
  expect(await isLeft(headSha)).toBe(true)
})
