import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { GiteeForge, type GiteePull } from './gitee-forge.ts'
import { SampleFolder } from './sample-repository.ts'

const sample = new SampleFolder()
let forge: GiteeForge
let backend: BackendClient
let pull: GiteePull
let of: PullRequestName & { cwd: string }
const fresh = () => ({ ...of, forceRefresh: true })

beforeAll(async () => {
  sample.makeRepository('acme/app')
  forge = new GiteeForge(sample.root, 'acme/app', ['ann', 'bob'])
  await forge.listen()
  const assignees = new Map([['bob', false]])
  pull = await forge.openPull({ title: 'Twenty', head: 'feature', author: 'ann', assignees })
  backend = new BackendClient(join(sample.root, 'profile'), { HOME: sample.root })
  of = {
    cwd: await sample.clone(forge.base, 'acme/app', 'app'),
    forge: 'gitee',
    instance: forge.host,
    repoFullName: 'acme/app',
    number: 1,
  }
  const input = { forge: 'gitee', instance: forge.host, token: 'token-of-bob' }
  const { checkId } = await backend.invoke('check_forge_account', { input })
  await backend.invoke('add_checked_forge_account', { checkId })
})
afterAll(async () => {
  await backend.end()
  forge.close()
  sample.remove()
})
afterEach(() => expect(forge.faults).toEqual([]))

test('a pull request, and a review whose line comments become general comments', async () => {
  const filter = 'reviewRequested'
  const list = await backend.invoke('list_pull_requests', { ...of, filter, forceRefresh: false })
  expect(list!.pullRequests).toMatchObject([{ number: 1, reviewDecision: 'reviewRequired' }])
  const { files, headSha } = (await backend.invoke('get_pull_request_diff', fresh()))!
  expect(files).toHaveLength(1)
  const comments = [{ path: 'app.txt', side: 'RIGHT' as const, line: 20, body: 'Why?' }]
  const review = { body: 'Fine', comments, commitId: headSha }
  const refusal = { ...of, submission: { ...review, event: 'requestChanges' as const } }
  await expect(backend.invoke('submit_pull_request_review', refusal)).rejects.toThrow('as a comment')
  expect(pull.comments).toEqual([])
  await backend.invoke('submit_pull_request_review', { ...of, submission: { ...review, event: 'approve' } })
  const { entries } = (await backend.invoke('get_pull_request_timeline', fresh()))!
  expect(entries.map(({ body, state }) => state ?? body)).toEqual([
    '',
    '`app.txt`, line 20:\n\nWhy?',
    'Fine',
    'approved',
  ])
  // File names that we add to the forge's line comments aren't written back.
  const [first] = pull.comments
  first!.path = 'app.txt'
  const target = { kind: 'issueComment' as const, id: first!.id }
  const body = '`app.txt`:\n\nWhy so?'
  await backend.invoke('update_pull_request_comment', { ...of, target, body })
  expect(first!.body).toBe('Why so?')
})

test('changes to a pull request, then a real merge', async () => {
  await backend.invoke('set_pull_request_labels', { ...of, labels: ['bug'] })
  await backend.invoke('set_pull_request_reviewers', { ...of, reviewers: ['ann'] })
  expect(pull).toMatchObject({
    labels: ['bug'],
    assignees: new Map([
      ['bob', true],
      ['ann', false],
    ]),
  })
  expect((await backend.invoke('convert_pull_request_to_draft', of)).summary.draft).toBe(true)
  const { headSha } = await backend.invoke('set_pull_request_ready', of)
  const request = { method: 'squash' as const, commitTitle: 'Twenty', commitMessage: '', deleteBranch: true }
  const merged = await backend.invoke('merge_pull_request', { ...of, request: { ...request, headSha } })
  expect(merged.pullRequest.summary.merged).toBe(true)
  expect(await forge.git.git('log', '-1', '--format=%s', 'main')).toBe('Twenty')
})
