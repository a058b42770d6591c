/*
 * Runs the backend's pull request commands against a Bitbucket forge that the test process itself
 * serves, then compares the answers with the forge's own state. The setup creates a repository,
 * one pull request by ann with bob as reviewer, a clone and an account for bob. The tests share
 * that one pull request and depend on their order: the title changes first, then come review and
 * reviewers, and the merge is last because it ends the pull request's open state.
 */
import type { ForgeAccountCheck } from '@shared/pull-requests/forge-accounts.ts'
import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { BitbucketForge, type BitbucketPull } from './bitbucket-forge.ts'
import { SampleFolder } from './sample-repository.ts'

const sample = new SampleFolder()
let forge: BitbucketForge
let backend: BackendClient
let pull: BitbucketPull
let check: ForgeAccountCheck
let of: PullRequestName & { cwd: string }
/**
 * A function, because `of` gets its value only in `beforeAll`; a constant would spread undefined.
 */
const fresh = () => ({ ...of, forceRefresh: true })

beforeAll(async () => {
  sample.makeRepository('acme/app')
  forge = new BitbucketForge(sample.root, 'acme/app', ['ann', 'bob'])
  await forge.listen()
  pull = await forge.openPull({ title: 'Twenty', head: 'feature', author: 'ann', reviewers: ['bob'] })
  backend = new BackendClient(join(sample.root, 'profile'), { HOME: sample.root })
  // Number 1 is the pull request opened above, and the clone supplies the working folder that the
  // commands get as `cwd`.
  of = {
    cwd: await sample.clone(forge.base, 'acme/app', 'app'),
    forge: 'bitbucket',
    instance: forge.host,
    repoFullName: 'acme/app',
    number: 1,
  }
  const input = {
    forge: 'bitbucket',
    instance: forge.host,
    token: 'token-of-bob',
    username: 'bob@example.test',
  }
  // Adding an account takes two steps: the check returns a `checkId`, and the second command takes
  // only that id. The check is kept because a test below reads its scopes.
  check = await backend.invoke('check_forge_account', { input })
  await backend.invoke('add_checked_forge_account', { checkId: check.checkId })
})
afterAll(async () => {
  await backend.end()
  forge.close()
  sample.remove()
})
// A fault that the forge recorded fails the test even if its own expectations held.
afterEach(() => expect(forge.faults).toEqual([]))

test('a pull request without a ref of its own gets its numbers from git', async () => {
  const filter = 'reviewRequested'
  const list = await backend.invoke('list_pull_requests', { ...of, filter, forceRefresh: false })
  expect(list!.pullRequests).toMatchObject([{ number: 1, reviewDecision: 'reviewRequired' }])
  await backend.invoke('get_pull_request', fresh())
  expect((await backend.invoke('get_pull_request_diff', fresh()))!.files).toHaveLength(1)
  // The counts arrive in an event rather than in an answer, so the predicate picks the one that
  // reports a single added line.
  const counted = await backend.event('git:pull-request', ({ additions }) => additions === 1)
  expect(counted).toMatchObject({ commits: 1, summary: { changedFiles: 1, checks: 'passing' } })
})

test("a token's scopes are also recognized by their older names", () => {
  expect(check).toMatchObject({ status: 'ok', missingScopes: [] })
})

test('repositories are listed for cloning, workspace by workspace', async () => {
  const { repositories } = await backend.invoke('list_forge_repositories', { query: null })
  expect(repositories).toMatchObject([{ fullName: 'acme/app' }])
})

test('whoever closes a pull request is told that it stays closed', async () => {
  const { closeConfirmation } = (await backend.invoke('get_pull_request_actions', of))!
  expect(closeConfirmation.description).toContain("can't be reopened")
})

test('a new title leaves the reviewers as they are', async () => {
  await backend.invoke('update_pull_request', { ...of, edit: { title: 'Twenty in words' } })
  // `pull` is the forge's own object, so this shows what the forge has stored, not what the
  // backend reports.
  expect([pull.title, pull.reviewers]).toEqual(['Twenty in words', ['bob']])
})

test("comments of a review that was begun on the forge's page aren't shown as sent", async () => {
  const inline = { path: 'app.txt', to: 20 }
  const draft = {
    id: 1,
    author: 'bob',
    raw: 'Hm',
    createdOn: '2026-01-01T00:00:00Z',
    resolved: false,
    inline,
  }
  // The draft goes straight into the forge's state, as no backend command creates pending comments
  // here. It is removed afterwards because the next test uses the same pull request.
  pull.comments.push({ ...draft, pending: true })
  expect((await backend.invoke('get_pull_request_review_threads', fresh()))!.threads).toEqual([])
  pull.comments.pop()
})

test('a review, a reply, resolving a thread, and a real merge', async () => {
  const { headSha } = (await backend.invoke('get_pull_request_diff', fresh()))!
  const comments = [{ path: 'app.txt', side: 'RIGHT' as const, line: 21, startLine: 20, body: 'Why?' }]
  const submission = { event: 'approve' as const, body: 'Fine', comments, commitId: headSha }
  await backend.invoke('submit_pull_request_review', { ...of, submission })
  expect(pull.states.get('bob')).toBe('approved')
  const read = async () => (await backend.invoke('get_pull_request_review_threads', fresh()))!.threads
  // The thread read back supplies both ids needed below: `id` for the reply and `nodeId` for
  // resolving.
  const [thread] = await read()
  await backend.invoke('reply_to_pull_request_review_thread', { ...of, inReplyTo: thread!.id, body: 'So.' })
  const resolution = { ...of, threadNodeId: thread!.nodeId!, resolved: true }
  await backend.invoke('set_pull_request_review_thread_resolved', resolution)
  // The empty object accepts any first comment, but the array still requires exactly two comments.
  expect(await read()).toMatchObject([
    { line: 21, startLine: 20, isResolved: true, comments: [{}, { body: 'So.' }] },
  ])
  // Removed reviewers are determined from the last loaded state.
  await backend.invoke('get_pull_request', fresh())
  // Asks for ann alone, which would drop bob; he stays because he approved above.
  await backend.invoke('set_pull_request_reviewers', { ...of, reviewers: ['ann'] })
  // Reviewers who have approved can't be removed.
  expect(pull.reviewers).toEqual(['bob', 'ann'])

  const detail = (await backend.invoke('get_pull_request', fresh()))!
  const request = { method: 'squash' as const, commitTitle: 'Twenty', commitMessage: '', deleteBranch: true }
  const merge = { ...of, request: { ...request, headSha: detail.headSha } }
  // The failing task makes the first merge reject with the forge's message. Clearing it lets the
  // identical request succeed, so the failure must not have merged anything.
  forge.mergeTask = { type: 'error', error: { message: 'A merge check failed' } }
  await expect(backend.invoke('merge_pull_request', merge)).rejects.toThrow('A merge check failed')
  forge.mergeTask = undefined
  const merged = await backend.invoke('merge_pull_request', merge)
  expect(merged.pullRequest.summary).toMatchObject({ merged: true, reviewDecision: 'approved' })
  // The newest commit on main carries the squash title, which shows that the merge happened in git
  // too.
  expect(await forge.git.git('log', '-1', '--format=%s', 'main')).toBe('Twenty')
  expect((await backend.invoke('get_pull_request_actions', of))!.canReopen).toBe(false)
})
