import type { PullRequestName } from '@shared/pull-requests/pull-request-id.ts'
import { readFileSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { BackendClient } from '../support/backend-client.ts'
import { GitLabForge, type MergeRequest, type Project } from './gitlab-forge.ts'
import { SampleFolder } from './sample-repository.ts'

const sample = new SampleFolder()
let forge: GitLabForge
let backend: BackendClient
let project: Project
let mr: MergeRequest
let of: PullRequestName & { cwd: string }
const fresh = () => ({ ...of, forceRefresh: true })

const startBackend = () => new BackendClient(join(sample.root, 'profile'), { HOME: sample.root })

beforeAll(async () => {
  sample.makeRepository('team/tools/app')
  forge = await new GitLabForge(sample.root).listen(0, '/gitlab')
  for (const login of ['ann', 'bob']) forge.addPerson(login)
  project = forge.addProject('team/tools/app', ['ann', 'bob'])
  project.statuses = [
    { id: 7, pipeline_id: 2, name: 'test', status: 'failed', allow_failure: false },
    { id: 8, pipeline_id: 2, name: 'spelling', status: 'failed', allow_failure: true },
  ]
  const wanted = { title: 'Say twenty in words', source: 'feature', author: 'ann', reviewers: ['bob'] }
  mr = await forge.openRequest(project, wanted)
  backend = startBackend()
  // The repository is private, and only the account has access, not git itself.
  const cwd = await sample.clone(forge.base.replace('//', '//x:glpat-bob@'), 'team/tools/app', 'app')
  sample.git('app', 'remote', 'set-url', 'origin', `${forge.base}/team/tools/app.git`)
  of = { cwd, forge: 'gitlab', instance: forge.host, repoFullName: 'team/tools/app', number: 1 }
})
afterAll(async () => {
  await backend.end()
  forge.close()
  sample.remove()
})
afterEach(() => expect(forge.faults).toEqual([]))

test("a server below a path is found by any page's address, and an account by its token", async () => {
  const input = `${forge.base}/team/tools/app/-/merge_requests/1`
  const found = await backend.invoke('probe_forge_instance', { forge: 'gitlab', input })
  expect(found).toEqual({ status: 'found', forge: 'gitlab', instance: forge.host })
  const login = { forge: 'gitlab', instance: forge.host, token: 'glpat-bob' }
  const check = await backend.invoke('check_forge_account', { input: login })
  expect(check).toMatchObject({ status: 'ok', login: 'bob', grantedScopes: ['api'] })
  await backend.invoke('add_checked_forge_account', { checkId: check.checkId })
})

test("another fork's merge request isn't taken for that of a branch with the same name", async () => {
  const read = async () => {
    const wanted = { cwd: of.cwd, branch: 'feature', forceRefresh: true }
    return (await backend.invoke('get_git_branch_pr_status', wanted))!.pullRequest?.number
  }
  expect(await read()).toBe(1)
  sample.git('app', 'remote', 'add', 'lost', `${forge.base}/bob/lost.git`)
  sample.git('app', 'config', 'branch.feature.pushRemote', 'lost')
  expect(await read()).toBeUndefined()
  sample.git('app', 'config', '--unset', 'branch.feature.pushRemote')
  sample.git('app', 'remote', 'remove', 'lost')
})

test('a merge request with its parts, in the terms of its forge', async () => {
  expect(await backend.invoke('resolve_forge_repo', of)).toMatchObject({
    forge: 'gitlab',
    repoFullName: 'team/tools/app',
  })
  const lists = await backend.invoke('list_pull_requests', {
    ...of,
    filter: 'reviewRequested',
    forceRefresh: false,
  })
  expect(lists!.pullRequests).toMatchObject([{ number: 1, title: 'Say twenty in words' }])
  expect(await backend.invoke('get_pull_request', fresh())).toMatchObject({
    headRef: 'feature',
    mergeableState: 'clean',
    requestedReviewers: ['bob'],
  })
  expect((await backend.invoke('get_pull_request_actions', of))!.mergeConfirmation.title).toBe(
    'Merge merge request !1?',
  )
  expect((await backend.invoke('get_pull_request_diff', fresh()))!.files).toHaveLength(1)
  const checks = await backend.invoke('get_pull_request_checks', fresh())
  expect(checks).toMatchObject({ status: 'failing', runs: [{ required: true }, { conclusion: 'neutral' }] })
  // A newer pipeline has passed. GitLab still lists the results of the former one.
  const before = project.statuses
  const passed = { id: 9, pipeline_id: 3, name: 'test', status: 'success', allow_failure: false }
  project.statuses = [...before, passed]
  expect(await backend.invoke('get_pull_request_checks', fresh())).toMatchObject({ status: 'passing' })
  project.statuses = before
})

test('the numbers of commits and lines, which are counted by git, are kept after a restart', async () => {
  const size = { commits: 1, additions: 1, deletions: 1, changedFiles: 1 }
  await backend.event('git:pull-request', ({ commits }) => commits === 1)
  await backend.end()
  backend = startBackend()
  expect(await backend.invoke('get_pull_request', { ...of, forceRefresh: false })).toMatchObject(size)
})

test('a review with comments on unchanged lines is posted as a whole, and a refused one not at all', async () => {
  const comment = { path: 'app.txt', side: 'RIGHT' as const, body: 'Here' }
  const submission = {
    event: 'requestChanges' as const,
    body: 'Almost',
    comments: [
      { ...comment, line: 20 },
      { ...comment, line: 22, startLine: 20 },
      { ...comment, side: 'LEFT' as const, line: 20 },
    ],
    commitId: mr.sha,
  }
  await backend.invoke('submit_pull_request_review', { ...of, submission })
  // GitLab sends a mail for each of these requests.
  expect(forge.log.filter(line => line.includes('publish'))).toEqual([
    expect.stringContaining('bulk_publish'),
  ])
  const { threads } = (await backend.invoke('get_pull_request_review_threads', fresh()))!
  expect(threads.map(({ side, line, startLine }) => [side, line, startLine])).toEqual([
    ['RIGHT', 20, null],
    ['RIGHT', 22, 20],
    ['LEFT', 20, null],
  ])
  // The forge still lists it as waiting for its reviewers.
  const filter = 'reviewRequested'
  await backend.event('git:pull-requests', list => list.filter === filter && !list.pullRequests.length)
  const lists = await backend.invoke('list_pull_requests', { ...of, filter, forceRefresh: true })
  expect(lists!.pullRequests).toEqual([])

  const stale = { ...submission, commitId: '0'.repeat(40) }
  const refused = backend.invoke('submit_pull_request_review', { ...of, submission: stale })
  await expect(refused).rejects.toThrow('new commits')
  expect(mr.drafts).toEqual([])

  const [thread] = threads
  await backend.invoke('reply_to_pull_request_review_thread', { ...of, inReplyTo: thread!.id, body: 'Yes' })
  const resolution = { ...of, threadNodeId: thread!.nodeId!, resolved: true }
  await backend.invoke('set_pull_request_review_thread_resolved', resolution)
  const after = (await backend.invoke('get_pull_request_review_threads', fresh()))!.threads[0]!
  expect(after).toMatchObject({ isResolved: true, comments: [{}, { body: 'Yes' }] })
})

test('a request for changes succeeds only for people who can be reviewers', async () => {
  const wanted = { title: 'Say fifty in words', source: 'small', author: 'ann' }
  const other = await forge.openRequest(project, wanted)
  const submission = {
    event: 'requestChanges' as const,
    body: 'Almost',
    comments: [],
    commitId: other.sha,
  }
  const submit = () => backend.invoke('submit_pull_request_review', { ...of, number: other.iid, submission })
  // Without a paid plan, GitLab accepts only one reviewer, but still reports success.
  other.reviewers = ['ann']
  await expect(submit()).rejects.toThrow('Only reviewers can request changes at GitLab')
  expect([other.discussions, other.drafts]).toEqual([[], []])
  other.reviewers = []
  await submit()
  expect([other.reviewers, [...other.unhappy]]).toEqual([['bob'], ['bob']])
})

test('a developer without the right to merge can edit a merge request', async () => {
  const parentDir = join(sample.root, 'trees')
  const { path, pullRequestPush } = await backend.invoke('create_pull_request_worktree', { ...of, parentDir })
  expect(pullRequestPush).toBe('upstream')
  expect((await backend.invoke('get_pull_request_actions', of))!.mergeBlockedReason).toContain(
    'may not merge',
  )
  const { headSha } = (await backend.invoke('get_pull_request', fresh()))!
  const request = {
    method: 'merge' as const,
    commitTitle: '',
    commitMessage: '',
    headSha,
    deleteBranch: false,
  }
  const merge = backend.invoke('merge_pull_request', { ...of, request })
  await expect(merge).rejects.toThrow('GitLab doesn’t let you merge this merge request')
  sample.git(relative(sample.root, path), 'commit', '--quiet', '--allow-empty', '--message', 'Correct it')
  await backend.invoke('push_git_repository', { cwd: path, limit: 1 })
  expect(await project.git.git('log', '-1', '--format=%s', 'feature')).toBe('Correct it')
  await backend.invoke('get_pull_request', fresh())
})

test('a review publishes neither drafts begun at the forge nor those of a review that broke off', async () => {
  const submit = (...bodies: string[]) => {
    const comments = bodies.map(body => ({ path: 'app.txt', side: 'RIGHT' as const, line: 20, body }))
    const submission = { event: 'comment' as const, body: null, comments, commitId: mr.sha }
    return backend.invoke('submit_pull_request_review', { ...of, submission })
  }
  const readNotes = () => mr.discussions.flatMap(({ notes }) => notes.map(({ body }) => body))
  const before = readNotes().length
  mr.drafts.push({ id: 1, author: 'bob', note: 'Not yet' })
  let posted = 0
  forge.interfere = ({ method }, response) => {
    if (method === 'POST') posted++
    if (posted > 1) response.writeHead(429, { 'Retry-After': '0' }).end()
    return posted > 1
  }
  await expect(submit('Silly', 'Two')).rejects.toThrow('enough requests')
  forge.interfere = undefined
  await submit('Better', 'Two')
  expect(readNotes().slice(before)).toEqual(['Better', 'Two'])
  expect(mr.drafts).toMatchObject([{ note: 'Not yet' }])
})

test('a local file is attached by its path', async () => {
  const upload = (path: string) => {
    const file = { name: 'app.txt', contentType: 'text/plain', path, dataBase64: null }
    return backend.invoke('upload_forge_attachment', { ...of, ...file })
  }
  const path = join(of.cwd, 'app.txt')
  expect((await upload(path)).markdown).toMatch(/^!\[app\.txt\]\(\/uploads\/\w+\/app\.txt\)$/)
  await expect(upload('app.txt')).rejects.toThrow('whole path')
})

test('people, labels, viewed files and the conversation', async () => {
  mr.labels = ['bug']
  await backend.invoke('get_pull_request', fresh())
  await backend.invoke('set_pull_request_labels', { ...of, labels: ['ready'] })
  expect(mr.labels).toEqual(['ready'])
  await backend.invoke('set_pull_request_assignees', { ...of, assignees: ['ann'] })
  const detail = await backend.invoke('set_pull_request_reviewers', { ...of, reviewers: [] })
  expect(detail).toMatchObject({ assignees: ['ann'], requestedReviewers: [] })
  // The file has changed since the first of these commits.
  for (const [commitId, viewed] of [
    [sample.git('app', 'rev-parse', 'origin/main'), []],
    [mr.sha, ['app.txt']],
  ] as const) {
    await backend.invoke('set_pull_request_file_viewed', { ...of, path: 'app.txt', viewed: true, commitId })
    expect((await backend.invoke('get_pull_request_viewed_files', fresh()))!.viewedPaths).toEqual(viewed)
  }
  expect((await backend.invoke('convert_pull_request_to_draft', of)).summary.draft).toBe(true)
  expect((await backend.invoke('set_pull_request_ready', of)).summary.title).toBe('Say twenty in words')
  await backend.invoke('comment_on_pull_request', { ...of, body: 'Done' })
  const { entries } = (await backend.invoke('get_pull_request_timeline', fresh()))!
  expect(entries.map(({ kind }) => kind)).toEqual(
    expect.arrayContaining(['committed', 'review', 'renamed', 'comment']),
  )
})

test("git push and pull work with the account, and git's credential helper never gets its token", async () => {
  const told = join(sample.root, 'told')
  const helper = `"!f() { echo $1 >> \\"${told}\\"; cat >> \\"${told}\\"; }; f"`
  writeFileSync(join(sample.root, '.gitconfig'), `[credential]\n\thelper = ${helper}\n`)
  const here = { cwd: of.cwd, limit: 1 }
  sample.git('app', 'switch', '--quiet', '--create', 'mine')
  sample.write('app', 'new.txt', 'new\n')
  sample.commit('app', 'Add a file')
  await backend.invoke('push_git_repository', here)
  expect(await project.git.git('log', '-1', '--format=%s', 'mine')).toBe('Add a file')

  await project.git.git('update-ref', 'refs/heads/mine', mr.sha)
  await backend.invoke('fetch_git_repository', here)
  expect(sample.git('app', 'rev-parse', 'origin/mine')).toBe(mr.sha)
  expect(readFileSync(told, 'utf8')).toContain('get')
  expect(readFileSync(told, 'utf8')).not.toContain('glpat')

  // A helper may open a window. So it isn't asked where the person only reads, and the account's token is enough.
  writeFileSync(told, '')
  const pushed = await project.git.git('commit-tree', 'feature^{tree}', '-p', 'feature', '-m', 'More')
  await project.git.git('update-ref', 'refs/heads/feature', pushed)
  await backend.invoke('get_pull_request', fresh())
  expect(await backend.invoke('get_pull_request_diff', fresh())).toMatchObject({ headSha: pushed })
  expect(readFileSync(told, 'utf8')).toBe('')

  // Many remotes have a token in their address, which has expired by now.
  const stale = forge.base.replace('//', '//bob:glpat-of-yesterday@')
  sample.git('app', 'remote', 'set-url', 'origin', `${stale}/team/tools/app.git`)
  sample.git('app', 'switch', '--quiet', '--create', 'later')
  sample.git('app', 'commit', '--quiet', '--allow-empty', '--message', 'Go on')
  await backend.invoke('push_git_repository', here)
  expect(await project.git.git('log', '-1', '--format=%s', 'later')).toBe('Go on')
  sample.git('app', 'remote', 'set-url', 'origin', `${forge.base}/team/tools/app.git`)
  sample.git('app', 'switch', '--quiet', 'main')
})

test("a merge can wait for the pipeline even if the project doesn't require its success", async () => {
  Object.assign(project, { maintainers: ['bob'], pipeline: 'running' })
  mr.deletesBranch = false
  await backend.invoke('get_pull_request', fresh())
  const actions = await backend.invoke('get_pull_request_actions', of)
  expect(actions).toMatchObject({
    canMerge: true,
    canEnableAutoMerge: true,
    deleteBranchOnMergeDefault: false,
    mergeConfirmation: { description: expect.stringContaining('checks are still running') },
  })
  const request = { method: 'merge' as const, commitTitle: '', commitMessage: '', deleteBranch: false }
  await backend.invoke('enable_pull_request_auto_merge', { ...of, request: { ...request, headSha: mr.sha } })
  expect([mr.state, mr.waits]).toEqual(['opened', true])
  await backend.invoke('disable_pull_request_auto_merge', of)
  expect(mr.waits).toBe(false)
  project.pipeline = 'success'
})

test('a real merge', async () => {
  const request = { method: 'squash' as const, commitTitle: 'Twenty', commitMessage: '', deleteBranch: true }
  mr.squashes = true
  await backend.invoke('get_pull_request', { ...of, forceRefresh: true })
  expect(await backend.invoke('get_pull_request_actions', of)).toMatchObject({
    mergeMethods: ['squash', 'merge'],
  })
  // GitLab has accepted the merge, but its answer says that nothing was merged.
  mr.mergeError = 'The main branch is locked'
  const refused = backend.invoke('merge_pull_request', { ...of, request: { ...request, headSha: mr.sha } })
  await expect(refused).rejects.toThrow('The main branch is locked')
  mr.mergeError = null
  const merged = await backend.invoke('merge_pull_request', {
    ...of,
    request: { ...request, headSha: mr.sha },
  })
  expect(merged.pullRequest).toMatchObject({ mergedBy: 'bob', summary: { merged: true } })
  expect(await project.git.git('log', '-1', '--format=%s', 'main')).toBe('Twenty')
  expect(await project.git.shaOf('refs/heads/feature')).toBeNull()
})
