import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { AzureDevOpsForge, type AzurePull } from './azure-devops-forge.ts'
import { SampleFolder } from './sample-repository.ts'

const PROJECT = 'Новая лавка'
const sample = new SampleFolder()
let forge: AzureDevOpsForge
let backend: BackendClient
let pull: AzurePull
let of: PullRequestName & { cwd: string }
const fresh = () => ({ ...of, forceRefresh: true })
const check = (token: string, username = 'acme') =>
  backend.invoke('check_forge_account', {
    input: { forge: 'azure-devops', instance: forge.host, token, username },
  })

beforeAll(async () => {
  sample.makeRepository(`acme/${PROJECT}/_git/app`)
  forge = new AzureDevOpsForge(sample.root, { org: 'acme', project: PROJECT, repo: 'app' }, ['ann', 'bob'])
  await forge.listen()
  const reviewers = new Map([['bob', 0]])
  pull = await forge.openPull({ title: 'Twenty', head: 'feature', author: 'ann', reviewers })
  backend = new BackendClient(join(sample.root, 'profile'), { HOME: sample.root })
  const cwd = await sample.clone(forge.base, `acme/${encodeURIComponent(PROJECT)}/_git/app`, 'app')
  sample.git(
    'app',
    'remote',
    'set-url',
    'origin',
    `${forge.base}/acme/${encodeURIComponent(PROJECT)}/_git/app`,
  )
  of = { cwd, forge: 'azure-devops', instance: forge.host, repoFullName: `acme/${PROJECT}/app`, number: 1 }
})
afterAll(async () => {
  await backend.end()
  forge.close()
  sample.remove()
})
afterEach(() => expect(forge.faults).toEqual([]))

test('an account is found by its token and organization', async () => {
  expect((await check('wrong')).status).toBe('rejected')
  expect((await check('expired-token')).status).toBe('rejected')
  forge.tokens.set('narrow', { login: 'bob', scopes: ['profile'] })
  expect((await check('narrow')).status).toBe('missingScopes')
  const { checkId, login } = await check('token-of-bob', `${forge.base}/acme/`)
  expect(login).toBe('bob@example.test')
  await backend.invoke('add_checked_forge_account', { checkId })
  const { repositories } = await backend.invoke('list_forge_repositories', { query: 'ЛАВКА' })
  const cloneUrl = `${forge.base}/acme/${encodeURIComponent(PROJECT)}/_git/app`
  expect(repositories).toMatchObject([{ fullName: `acme/${PROJECT}/app`, cloneUrl, private: true }])
})

test('a pull request with its checks and the reasons that block it', async () => {
  const filter = 'reviewRequested'
  const list = await backend.invoke('list_pull_requests', { ...of, filter, forceRefresh: false })
  expect(list!.pullRequests).toMatchObject([{ number: 1, reviewDecision: 'reviewRequired' }])
  expect((await backend.invoke('get_pull_request_diff', fresh()))!.files).toHaveLength(1)
  forge.build = 'rejected'
  expect((await backend.invoke('get_pull_request', fresh()))!.summary.checks).toBe('failing')
  const { runs } = (await backend.invoke('get_pull_request_checks', fresh()))!
  expect(runs).toMatchObject([
    { id: 'build-1', name: 'Build', conclusion: 'failure', required: true },
    { name: 'lint/words', conclusion: 'success' },
  ])
  expect(await backend.invoke('get_pull_request_actions', of)).toMatchObject({
    canMerge: false,
    canEnableAutoMerge: true,
    mergeMethods: ['merge', 'squash'],
  })
  const target = { kind: 'checkRun' as const, checkRunId: 'build-1' }
  expect((await backend.invoke('rerun_pull_request_check', { ...of, target })).status).toBe('pending')
  forge.build = 'approved'
})

test('review comments keep their lines after a push', async () => {
  const { headSha } = (await backend.invoke('get_pull_request_diff', fresh()))!
  const comments = [
    { path: 'app.txt', side: 'RIGHT' as const, line: 21, startLine: 20, body: 'Why?' },
    { path: 'app.txt', side: 'LEFT' as const, line: 20, body: 'It was fine.' },
  ]
  const submission = { event: 'requestChanges' as const, body: 'Hm', comments, commitId: headSha }
  await backend.invoke('submit_pull_request_review', { ...of, submission })
  expect(pull.reviewers.get('bob')).toBe(-5)

  sample.git(`work-acme-${PROJECT}-_git-app`, 'switch', '--quiet', 'feature')
  const text = sample.git(`work-acme-${PROJECT}-_git-app`, 'show', 'HEAD:app.txt')
  sample.write(`work-acme-${PROJECT}-_git-app`, 'app.txt', `line 0\n${text}\n`)
  sample.commit(`work-acme-${PROJECT}-_git-app`, 'Begin with nought')
  sample.git(`work-acme-${PROJECT}-_git-app`, 'push', '--quiet', forge.git.folder, 'feature')
  await backend.invoke('get_pull_request', fresh())
  const read = async () => (await backend.invoke('get_pull_request_review_threads', fresh()))!.threads
  const [thread, old] = await read()
  expect(thread).toMatchObject({ line: 22, originalLine: 21, side: 'RIGHT', isResolved: false })
  expect(old).toMatchObject({ line: 20, side: 'LEFT' })

  await backend.invoke('reply_to_pull_request_review_thread', { ...of, inReplyTo: thread!.id, body: 'So.' })
  const resolution = { ...of, threadNodeId: thread!.nodeId!, resolved: true }
  await backend.invoke('set_pull_request_review_thread_resolved', resolution)
  expect((await read())[0]).toMatchObject({ isResolved: true, comments: [{ body: 'Why?' }, { body: 'So.' }] })
})

test('comments, reviewers, and a merge that is done after the response', async () => {
  await backend.invoke('comment_on_pull_request', { ...of, body: 'Done?' })
  const talk = async () => (await backend.invoke('get_pull_request_timeline', fresh()))!.entries
  const { id } = (await talk()).find(({ body }) => body === 'Done?')!
  const target = { kind: 'issueComment' as const, id }
  await backend.invoke('update_pull_request_comment', { ...of, target, body: 'Done.' })
  expect((await talk()).map(({ kind, body, state }) => state ?? (body || kind))).toEqual(
    expect.arrayContaining(['committed', 'changesRequested', 'Hm', 'Done.']),
  )
  await backend.invoke('set_pull_request_reviewers', { ...of, reviewers: ['ann@example.test'] })
  // Reviewers who have voted can't be removed.
  expect([...pull.reviewers]).toEqual([
    ['bob', -5],
    ['ann', 0],
  ])
  await backend.invoke('set_pull_request_reviewers', { ...of, reviewers: [] })
  expect([...pull.reviewers.keys()]).toEqual(['bob'])
  await backend.invoke('update_pull_request', { ...of, edit: { title: 'Say twenty', base: 'main' } })

  const { headSha } = (await backend.invoke('get_pull_request', fresh()))!
  const request = {
    method: 'squash' as const,
    commitTitle: 'Say twenty',
    commitMessage: '',
    deleteBranch: true,
  }
  const stale = backend.invoke('merge_pull_request', {
    ...of,
    request: { ...request, headSha: 'a'.repeat(40) },
  })
  await expect(stale).rejects.toThrow('new commits')
  const waiting = { ...of, request: { ...request, headSha: 'a'.repeat(40) } }
  await expect(backend.invoke('enable_pull_request_auto_merge', waiting)).rejects.toThrow('new commits')
  const merged = await backend.invoke('merge_pull_request', { ...of, request: { ...request, headSha } })
  expect(merged.pullRequest.summary).toMatchObject({ merged: true, title: 'Say twenty' })
  expect(await forge.git.git('log', '-1', '--format=%s', 'main')).toBe('Say twenty')
  expect((await talk()).map(({ kind }) => kind)).toContain('merged')
  // After the squash the branch is deleted, and the base doesn't contain its commits.
  const cwd = await sample.clone(forge.base, `acme/${encodeURIComponent(PROJECT)}/_git/app`, 'late')
  expect((await backend.invoke('get_pull_request_diff', { ...fresh(), cwd }))!.files).toHaveLength(1)
})

test('a local branch becomes a pull request', async () => {
  sample.git('app', 'switch', '--quiet', '--create', 'mine', 'origin/small')
  const draft = { title: 'Fifty', body: 'Why not', base: 'main', head: 'mine', draft: true, reviewers: [] }
  // Git itself has no login here, so the account's token is used for the push.
  const { pullRequest } = await backend.invoke('create_pull_request', { cwd: of.cwd, draft })
  expect(pullRequest.summary).toMatchObject({ number: 2, draft: true, headRef: 'mine' })

  sample.write('app', 'fifty.txt', 'fifty\n')
  sample.commit('app', 'Fifty')
  forge.tokens.clear()
  const pushing = backend.invoke('push_git_repository', { cwd: of.cwd, limit: 1 })
  await expect(pushing).rejects.toThrow('no longer accepts the token of your account')
})
