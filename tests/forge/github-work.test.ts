import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { pullRequestPlace } from '@shared/remote-places.ts'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { BackendClient } from '../support/backend-client.ts'
import type { Repository } from './github/records.ts'
import { type SeededForge, seedForge } from './seeded-forge.ts'

let seeded: SeededForge
let backend: BackendClient
let repo: Repository
let cwd: string
let projectId: string
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim()
const ofPull = (number: number, repoFullName = 'acme/app') => ({ cwd, repoFullName, number })
/** Simulates a push by Ann from another checkout. */
function push(branch: string, path: string): string {
  const { sample, forge } = seeded
  sample.git('work-acme-app', 'switch', '--quiet', branch)
  sample.write('work-acme-app', path, 'new\n')
  const sha = sample.commit('work-acme-app', `Add ${path}`)
  sample.git('work-acme-app', 'push', '--quiet', '--force', join(sample.root, 'acme/app.git'), branch)
  forge.headsMoved = true
  return sha
}

beforeAll(async () => {
  seeded = await seedForge()
  cwd = seeded.app
  repo = seeded.forge.repositories.get('acme/app')!
  backend = new BackendClient(join(seeded.sample.root, 'profile'), {
    PATH: `${seeded.bin}:${process.env.PATH}`,
    HOME: seeded.sample.root,
    ORVO_GITHUB_ADDRESS: seeded.forge.base,
    ORVO_SCRIPTED_AGENT: resolve('tests/support/scripted-agent.mjs'),
    ORVO_SCRIPTED_STEP_MS: '1',
  })
  const { projects } = await backend.invoke('add_project', { path: cwd })
  projectId = projects![0]!.id
})
afterAll(async () => {
  await backend.end()
  seeded.forge.close()
  seeded.sample.remove()
})
afterEach(() => expect(seeded.forge.faults).toEqual([]))

test('a branch made from the original is pushed to the fork, and becomes a pull request at the original', async () => {
  git(cwd, 'switch', '--quiet', '--create', 'idea', 'upstream/main')
  writeFileSync(join(cwd, 'idea.txt'), 'one\n')
  git(cwd, 'add', '--all')
  git(cwd, 'commit', '--quiet', '--message', 'Have an idea')
  writeFileSync(join(cwd, 'later.txt'), 'not yet\n')
  expect(await backend.invoke('get_pull_request_form_defaults', { cwd, head: '' })).toMatchObject({
    headBranch: 'idea',
    baseBranch: 'main',
    needsPush: true,
    repoFullName: 'acme/app',
    headRepoFullName: 'bob/app',
    headLabel: 'bob:idea',
    dirtyPaths: ['later.txt'],
    bodyTemplate: expect.stringContaining('## Why'),
  })
  // The person may have told git to push it to the original. The form and the button say so.
  git(cwd, 'config', 'push.default', 'current')
  expect(await backend.invoke('get_git_push_remote', { cwd, branch: 'idea' })).toBe('upstream')
  expect(await backend.invoke('get_pull_request_form_defaults', { cwd, head: '' })).toMatchObject({
    headRepoFullName: null,
    headLabel: 'idea',
  })
  git(cwd, 'config', '--unset', 'push.default')
  const preview = await backend.invoke('get_git_branch_merge_preview', { cwd, base: 'main', head: 'idea' })
  expect(preview).toMatchObject({ commits: [{ subject: 'Have an idea' }], files: [{ path: 'idea.txt' }] })
  const candidates = await backend.invoke('list_pull_request_reviewer_candidates', { cwd })
  expect(candidates.map(({ login }) => login)).toEqual(['ann', 'carol'])
  const draft = { base: 'main', head: 'idea', title: 'An idea', body: '', draft: false, reviewers: ['ann'] }
  const seen = { ...draft, headSha: git(cwd, 'rev-parse', 'main').trim() }
  await expect(backend.invoke('create_pull_request', { cwd, draft: seen })).rejects.toThrow('other commits')
  const made = await backend.invoke('create_pull_request', { cwd, draft })
  expect(made).toMatchObject({
    alreadyExisted: false,
    reviewerError: null,
    pullRequest: { requestedReviewers: ['ann'], summary: { number: 3, title: 'An idea' } },
  })
  expect(repo.pulls.get(3)!.headRepo.fullName).toBe('bob/app')
  expect(await repo.git.shaOf('refs/heads/idea')).toBeNull()
  expect((await backend.invoke('create_pull_request', { cwd, draft })).alreadyExisted).toBe(true)
  // The token is stored neither in the git configuration nor in a credential helper.
  expect(git(cwd, 'config', '--list')).not.toContain('token-of')
  const status = await backend.invoke('get_git_branch_pr_status', { cwd, branch: null, forceRefresh: true })
  expect(status).toMatchObject({ branch: 'idea', pullRequest: { number: 3 } })
})

test('people whom the list has no room for are found at the forge', async () => {
  const people = repo.people
  onTestFinished(() => void (repo.people = people))
  repo.people = [...Array.from({ length: 100 }, (_, at) => `dev-${at}`), 'zoe']
  const options = await backend.invoke('get_pull_request_metadata_options', { cwd, text: 'ZO' })
  expect(options!.reviewers.map(({ login }) => login)).toEqual(['zoe'])
})

test('a pull request comes from the fork when git fetches from the original and pushes to the fork', async () => {
  const { forge, sample } = seeded
  const folder = await sample.clone(forge.base, 'acme/app', 'triangle')
  git(folder, 'remote', 'set-url', '--push', 'origin', `${forge.base}/bob/app.git`)
  git(folder, 'switch', '--quiet', '--create', 'triangle')
  git(folder, 'commit', '--quiet', '--allow-empty', '--message', 'Push elsewhere')
  expect(await backend.invoke('get_pull_request_form_defaults', { cwd: folder, head: '' })).toMatchObject({
    repoFullName: 'acme/app',
    headRepoFullName: 'bob/app',
  })
  const draft = {
    base: 'main',
    head: 'triangle',
    title: 'Push elsewhere',
    body: '',
    draft: false,
    reviewers: [],
  }
  const made = await backend.invoke('create_pull_request', { cwd: folder, draft })
  expect(repo.pulls.get(made.pullRequest.summary.number)!.headRepo.fullName).toBe('bob/app')
})

test('a displayed pull request is refreshed right after a push from here', async () => {
  git(cwd, 'switch', '--quiet', 'idea')
  const pane = { ...ofPull(3), families: ['detail' as const] }
  await backend.invoke('set_pull_request_demand', { panes: [pane], assignedCwds: [] })
  await backend.invoke('get_pull_request', { ...ofPull(3), forceRefresh: true })
  git(cwd, 'commit', '--quiet', '--allow-empty', '--message', 'Have another')
  await backend.invoke('push_git_repository', { cwd, limit: 1 })
  const sha = git(cwd, 'rev-parse', 'HEAD')
  const isTold = backend.event('git:pull-request', ({ headSha }) => headSha === sha)
  // The update comes earlier than the next regular refresh would.
  await expect(Promise.race([isTold, sleep(10_000, 'late')])).resolves.toMatchObject({ headSha: sha })
  await backend.invoke('set_pull_request_demand', { panes: [], assignedCwds: [] })
})

test("a comment stays with the pull request of the fork when the folder also has the original's", async () => {
  const { forge } = seeded
  const fork = forge.repositories.get('bob/app')!
  const notes = { title: 'My notes', base: 'main', head: 'small', author: 'bob' }
  const own = await forge.openPull(fork, notes)
  const original = repo.pulls.get(own.number)!
  const of = ofPull(own.number, 'bob/app')
  expect((await backend.invoke('get_pull_request', { ...of, forceRefresh: true }))!.summary.title).toBe(
    'My notes',
  )
  const { summary } = await backend.invoke('comment_on_pull_request', { ...of, body: 'To myself' })
  expect(summary).toMatchObject({ repoFullName: 'bob/app', title: 'My notes' })
  await backend.invoke('close_pull_request', of)
  const bodies = [own, original].map(({ events }) => events.flatMap(({ comment }) => comment?.body ?? []))
  expect(bodies).toEqual([['To myself'], expect.not.arrayContaining(['To myself'])])
  expect([own.state, original.state]).toEqual(['closed', 'open'])
  await expect(backend.invoke('close_pull_request', ofPull(1, 'eve/app'))).rejects.toThrow(
    'no remote for eve/app',
  )
})

test('after `gh auth switch`, the next comment is posted by the new account', async () => {
  const authors = async (login: string) => {
    writeFileSync(join(seeded.bin, 'gh-user'), login)
    await backend.invoke('comment_on_pull_request', { ...ofPull(1), body: `From ${login}` })
    return repo.pulls.get(1)!.events.findLast(({ comment }) => comment)!.comment!.author
  }
  expect([await authors('carol'), await authors('bob')]).toEqual(['carol', 'bob'])
})

test('a checkout follows its pull request, and local commits need a decision', async () => {
  const of = ofPull(1)
  git(cwd, 'stash', '--quiet', '--include-untracked')
  expect(await backend.invoke('checkout_pull_request', of)).toMatchObject({ branch: 'feature' })
  push('feature', 'second.txt')
  await backend.invoke('get_pull_request', { ...of, forceRefresh: true })
  const read = () => backend.invoke('get_git_pull_request_sync_status', of)
  await expect
    .poll(async () => (await read()).checkouts)
    .toMatchObject([
      { path: cwd, kind: 'project', branch: 'feature', localAhead: 0, remoteAhead: 1, push: 'upstream' },
    ])
  const sync = (mode: 'fastForward' | 'rebase' | 'reset', localAhead?: number) =>
    backend.invoke('sync_git_pull_request_checkout', {
      ...of,
      checkoutPath: cwd,
      kind: 'project',
      mode,
      localAhead,
    })
  expect((await sync('fastForward')).outcome).toEqual({ kind: 'updated', commits: 1 })
  // Ann's commits don't count as commits to push.
  expect(git(cwd, 'status', '--short', '--branch')).toBe('## feature...upstream/feature')

  writeFileSync(join(cwd, 'mine.txt'), 'mine\n')
  git(cwd, 'add', '--all')
  git(cwd, 'commit', '--quiet', '--message', 'Mine')
  push('feature', 'third.txt')
  await expect.poll(async () => (await read()).checkouts[0]?.remoteAhead).toBe(1)
  expect((await sync('fastForward')).outcome).toEqual({
    kind: 'notFastForward',
    localAhead: 1,
    remoteAhead: 1,
  })
  // The person was asked before this commit existed.
  expect((await sync('reset', 0)).outcome.kind).toBe('notFastForward')
  const before = (await read()).headSha!
  expect((await sync('rebase')).outcome).toEqual({ kind: 'updated', commits: 1 })
  expect(git(cwd, 'log', '-2', '--format=%s')).toBe('Mine\nAdd third.txt')

  const force = (expectedHeadSha: string, localAhead?: number) =>
    backend.invoke('force_push_git_pull_request_checkout', {
      ...of,
      checkoutPath: cwd,
      expectedHeadSha,
      localAhead,
    })
  await expect(force(before, 0)).rejects.toThrow('nothing was pushed')
  await expect(force('1'.repeat(40))).rejects.toThrow('nothing was overwritten')
  const { pushedSha } = await force(before)
  expect(await repo.git.shaOf('refs/heads/feature')).toBe(pushedSha)
})

test('a checkout that waits for the remote can be stopped or replaced by another one', async () => {
  const { root } = seeded.sample
  const checkOut = () =>
    backend.invoke('checkout_pull_request', ofPull(1)).catch((error: Error) => error.message)
  const switchTo = (name: string) =>
    backend.invoke('create_git_branch', { cwd, name, startPoint: 'main', checkout: true })
  const branch = git(cwd, 'branch', '--show-current')
  await switchTo('waiting')
  push('feature', 'slow.txt')
  const [asked, answer] = [join(root, 'asked'), join(root, 'answer')]
  const remote = `echo >> "${asked}"; until test -e "${answer}"; do sleep 0.1; done; git-upload-pack "${root}/acme/app.git";:`
  git(cwd, 'config', 'core.sshCommand', remote)
  const url = git(cwd, 'remote', 'get-url', 'upstream')
  git(cwd, 'remote', 'set-url', 'upstream', 'git@github.com:acme/app.git')
  onTestFinished(() => {
    git(cwd, 'remote', 'set-url', 'upstream', url)
    git(cwd, 'switch', '--quiet', branch)
  })
  const countAsked = () => (existsSync(asked) ? readFileSync(asked, 'utf8').length : 0)

  const stopped = checkOut()
  await expect.poll(countAsked).toBe(1)
  await backend.invoke('stop_git_remote', { place: pullRequestPlace(cwd, pullRequestId(ofPull(1))) })
  expect(await stopped).toBe('It was stopped.')

  const late = checkOut()
  await expect.poll(countAsked).toBe(2)
  await switchTo('elsewhere')
  writeFileSync(answer, '')
  expect(await late).toContain('waiting is not checked out any more')
  expect(git(cwd, 'branch', '--show-current')).toBe('elsewhere')

  // The forge may also not respond before git starts.
  const silent: { destroy: () => void }[] = []
  seeded.forge.interfere = ({ socket }) => silent.push(socket) > 0
  onTestFinished(() => {
    seeded.forge.interfere = undefined
    for (const socket of silent) socket.destroy()
  })
  const unheard = checkOut()
  const stop = async () => {
    await backend.invoke('stop_git_remote', { place: pullRequestPlace(cwd, pullRequestId(ofPull(1))) })
    return await Promise.race([unheard, new Promise(done => setTimeout(done, 100))])
  }
  await expect.poll(stop).toBe('It was stopped.')
})

test('a task knows its pull request, and the merge completes the task', async () => {
  const blank = { body: '', status: null, size: null, parentId: null, attachments: [] }
  const { id } = await backend.invoke('create_task', { projectId, draft: { title: 'Go dark', ...blank } })
  const { worktree } = await backend.invoke('create_task_env', { taskId: id })
  // Without this reset the branch would contain the commits of the project's current one.
  git(worktree.path, 'reset', '--quiet', '--hard', 'origin/main')
  writeFileSync(join(worktree.path, 'dark.txt'), 'dark\n')
  git(worktree.path, 'add', '--all')
  git(worktree.path, 'commit', '--quiet', '--message', 'Go dark')
  const draft = {
    base: 'main',
    head: worktree.branch!,
    title: 'Go dark',
    body: '',
    draft: false,
    reviewers: [],
  }
  const { pullRequest } = await backend.invoke('create_pull_request', { cwd: worktree.path, draft })
  const { number } = pullRequest.summary
  const task = async () => (await backend.invoke('get_task', { taskId: id }))!.task
  expect(await task()).toMatchObject({
    pullRequests: [{ repoFullName: 'acme/app', number }],
    status: 'humanReview',
  })

  const request = { method: 'merge', commitTitle: '', commitMessage: '', deleteBranch: false } as const
  await backend.invoke('merge_pull_request', {
    ...ofPull(number),
    request: { ...request, headSha: pullRequest.headSha },
  })
  await expect.poll(task).toMatchObject({ status: 'done', closedAt: expect.any(Number) })
})

test('a merge completes its task though the repository was renamed, and the remote has the new name only since', async () => {
  const { busy, forge } = seeded
  const { projects } = await backend.invoke('add_project', { path: busy })
  const { id: ownProject } = projects.find(({ path }) => path === busy)!
  await backend.event('git:pull-request-signals', ({ repoFullName }) => repoFullName === 'acme/busy')
  const rest = { body: '', status: null, size: null, parentId: null, attachments: [] }
  const { id: taskId } = await backend.invoke('create_task', {
    projectId: ownProject,
    draft: { title: 'Change', ...rest },
  })
  await backend.invoke('link_task_pull_request', { taskId, repoFullName: 'acme/busy', number: 1 })
  await backend.invoke('move_task', {
    taskId,
    status: 'humanReview',
    beforeTaskId: null,
    afterTaskId: null,
  })

  const renamed = forge.repositories.get('acme/busy')!
  renamed.fullName = 'new-acme/busy'
  forge.repositories.set('new-acme/busy', renamed)
  Object.assign(renamed.pulls.get(1)!, { state: 'closed', merged: true })
  const setAddress = (name: string) => git(busy, 'remote', 'set-url', 'origin', `${forge.base}/${name}.git`)
  setAddress('new-acme/busy')
  onTestFinished(() => {
    renamed.fullName = 'acme/busy'
    forge.repositories.delete('new-acme/busy')
    setAddress('acme/busy')
  })
  // The task still names the pull request by the former address.
  const linked = { cwd: busy, repoFullName: 'acme/busy', number: 2 }
  const detail = await backend.invoke('get_pull_request', { ...linked, forceRefresh: true })
  expect(detail!.summary).toMatchObject({ number: 2, repoFullName: 'acme/busy' })
  const stranger = { ...linked, repoFullName: 'acme/app', forceRefresh: true }
  await expect(backend.invoke('get_pull_request', stranger)).rejects.toThrow('no remote for acme/app')
  // Orvo reads all pull requests at once when a project is added.
  await backend.invoke('add_project', { path: seeded.sample.root })
  const task = async () => (await backend.invoke('get_task', { taskId }))!.task
  await expect.poll(task).toMatchObject({
    status: 'done',
    pullRequests: [{ repoFullName: 'new-acme/busy', number: 1 }],
  })
})

test('a pull request from a fork opens in its own worktree, from which nothing can be pushed', async () => {
  const { forge, sample } = seeded
  execFileSync('git', [
    'clone',
    '-q',
    '--bare',
    join(sample.root, 'acme/app.git'),
    join(sample.root, 'dora/app.git'),
  ])
  forge.addPerson('dora')
  forge.addRepository('dora/app', { people: ['dora'], parent: repo })
  const pull = await forge.openPull(repo, {
    title: 'From afar',
    base: 'main',
    head: 'dora:small',
    author: 'dora',
    maintainerCanModify: false,
  })
  const of = ofPull(pull.number)
  const made = await backend.invoke('create_pull_request_worktree', {
    ...of,
    parentDir: join(sample.root, 'trees'),
  })
  expect(made).toMatchObject({
    pullRequest: pull.number,
    pullRequestRepo: 'acme/app',
    pullRequestPush: 'blocked',
  })
  expect(git(made.path, 'log', '-1', '--format=%s')).toBe('Say fifty in words')
  const { checkouts } = await backend.invoke('get_git_pull_request_sync_status', of)
  expect(checkouts).toMatchObject([{ kind: 'environment', push: 'blocked', localAhead: 0, remoteAhead: 0 }])
  // The base repository's branch with the same name must not be deleted.
  const request = { method: 'merge' as const, commitTitle: '', commitMessage: '', deleteBranch: true }
  const merged = await backend.invoke('merge_pull_request', {
    ...of,
    request: { ...request, headSha: pull.headSha },
  })
  expect(merged.pullRequest.summary.merged).toBe(true)
  expect(await repo.git.shaOf('refs/heads/small')).not.toBeNull()
})

test('a maintainer can push to a fork that allows it, and is offered another remote after a refused push', async () => {
  const { forge, sample } = seeded
  sample.forkRepository('acme/app', 'eve/app')
  forge.addRepository('eve/app', { parent: repo })
  const pull = await forge.openPull(repo, {
    title: 'From a fork',
    base: 'main',
    head: 'eve:feature',
    author: 'eve',
  })
  const parentDir = join(sample.root, 'trees')
  const made = await backend.invoke('create_pull_request_worktree', { ...ofPull(pull.number), parentDir })
  expect(made.pullRequestPush).toBe('fork')
  git(made.path, 'commit', '--quiet', '--allow-empty', '--message', 'Help')
  await backend.invoke('push_git_repository', { cwd: made.path, limit: 1 })
  const head = git(made.path, 'rev-parse', 'HEAD')
  const atForge = (name: string, branch: string) => git(join(sample.root, `${name}.git`), 'rev-parse', branch)
  expect(atForge('eve/app', 'feature')).toBe(head)

  pull.maintainerCanModify = false
  const clone = await sample.clone(forge.base, 'eve/app', 'of-eve')
  git(clone, 'remote', 'add', 'mine', `${forge.base}/bob/app.git`)
  git(clone, 'switch', '--quiet', '--create', 'help')
  const push = () => backend.invoke('push_git_repository', { cwd: clone, limit: 1 })
  await expect(push()).rejects.toThrow(
    "You can't push to origin: Permission to eve/app.git denied to bob. If mine is your fork, push there.",
  )
  await backend.invoke('set_git_push_remote', { cwd: clone, remote: 'mine' })
  await push()
  expect(atForge('bob/app', 'help')).toBe(git(clone, 'rev-parse', 'HEAD'))
})

test('a task is completed with a pull request, which it knows afterwards', async () => {
  const rest = { status: null, size: null, parentId: null, attachments: [] }
  const draft = { title: 'Greet people', body: 'Say hello', ...rest }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft })
  const { worktree } = await backend.invoke('create_task_env', { taskId })
  writeFileSync(join(worktree.path, 'greeting.txt'), 'Hello\n')
  const patch = { postCompletionAction: 'openPullRequest' as const }
  await backend.invoke('update_task_overrides', { taskId, patch })
  await backend.invoke('complete_task', { taskId })
  // The response doesn't wait for a slow forge.
  const result = async () => (await backend.invoke('get_task', { taskId }))!.task.workflow.postCompletion
  await expect.poll(result).toMatchObject({
    outcome: 'succeeded',
    pullRequestOutcome: 'openedDraft',
    pullRequest: { repoFullName: 'acme/app' },
  })
  const { number } = (await result())!.pullRequest!
  expect(repo.pulls.get(number)).toMatchObject({ title: 'Greet people', draft: true })
  const tied = await backend.invoke('tasks_for_pull_request', { repoFullName: 'acme/app', number })
  expect(tied.map(({ id }) => id)).toEqual([taskId])
})

test("a task's pull request publishes no unfinished commits of the branch on which the task began", async () => {
  git(cwd, 'switch', '--quiet', '--force-create', 'redesign', 'main')
  git(cwd, 'commit', '--quiet', '--allow-empty', '--message', 'WIP: my redesign')
  await backend.invoke('save_settings', { settings: { tasks: { branchPush: 'push' } } as AppSettings })
  const rest = { body: '', status: null, size: null, parentId: null, attachments: [] }
  const { id: taskId } = await backend.invoke('create_task', { projectId, draft: { title: 'Wave', ...rest } })
  const { worktree } = await backend.invoke('create_task_env', { taskId })
  writeFileSync(join(worktree.path, 'wave.txt'), 'Wave\n')
  const preview = async (postCompletionAction: 'openPullRequest' | 'createBranch') => {
    await backend.invoke('update_task_overrides', {
      taskId,
      patch: { postCompletionAction },
    })
    return await backend.invoke('preview_task_completion', { taskId })
  }
  const refusal = expect.stringContaining('acme/app has no branch redesign')
  expect(await preview('openPullRequest')).toMatchObject({ refusal })
  await backend.invoke('complete_task', { taskId })
  const { task } = (await backend.invoke('get_task', { taskId }))!
  expect(task.workflow.completion).toMatchObject({ state: 'failed', message: refusal })
  expect(git(cwd, 'branch', '--remotes', '--contains', 'redesign')).toBe('')
  const warnings = [expect.stringContaining('“WIP: my redesign”')]
  expect(await preview('createBranch')).toMatchObject({ refusal: null, warnings })
  // An approval usually completes this task. But it doesn't confirm the warning, so nothing is pushed.
  await backend.invoke('update_task_overrides', { taskId, patch: { autoCompleteOnApproval: true } })
  const review = { taskId, status: 'humanReview', beforeTaskId: null, afterTaskId: null }
  await backend.invoke('move_task', review)
  const approved = await backend.invoke('approve_task_review', { taskId })
  expect(approved.workflow.completion).toEqual({ state: 'approved' })
  expect(git(cwd, 'branch', '--remotes', '--contains', 'redesign')).toBe('')
  git(cwd, 'switch', '--quiet', 'main')
})

test('an agent groups the changes by meaning, and the groups are kept after a push', async () => {
  const settings = { prSemanticGroupingProvider: 'scripted' } as AppSettings
  await backend.invoke('save_settings', { settings })
  const of = ofPull(1)
  await backend.invoke('get_pull_request', { ...of, forceRefresh: true })
  const run = await backend.invoke('start_pull_request_semantic_grouping', of)
  expect(run).toMatchObject({ sessionKey: expect.any(String), incremental: false })
  const read = () => backend.invoke('get_pull_request_semantic_groups', of)
  await expect.poll(read).toMatchObject({ threadId: run!.threadId, grouping: { formatVersion: 2 } })
  const { grouping } = (await read())!
  const { chunks } = await backend.invoke('get_pull_request_semantic_snapshot', {
    ...of,
    snapshotId: grouping.snapshotId!,
  })
  expect(chunks.map(({ id }) => id)).toEqual([...grouping.groups[0]!.chunkIds!, ...grouping.otherChunkIds!])
  push('feature', 'fourth.txt')
  await backend.invoke('get_pull_request', { ...of, forceRefresh: true })
  const refreshed = await backend.invoke('refresh_pull_request_semantic_grouping', { ...of, startRun: false })
  expect(refreshed).toMatchObject({ kind: 'needsRun' })
})

test('git uses the account if the person has no login, and no credential helper gets the token', async () => {
  const told = join(seeded.sample.root, 'told')
  git(cwd, 'config', 'credential.helper', `!f() { echo "$1" >> "${told}"; cat >> "${told}"; }; f`)
  git(cwd, 'switch', '--quiet', '--create', 'plain', 'main')
  git(cwd, 'commit', '--quiet', '--allow-empty', '--message', 'Plain')
  await backend.invoke('push_git_repository', { cwd, limit: 1 })
  const head = git(cwd, 'rev-parse', 'HEAD')
  expect(git(join(seeded.sample.root, 'bob/app.git'), 'rev-parse', 'plain')).toBe(head)
  repo.private = true
  try {
    const changed = push('small', 'plain.txt')
    await backend.invoke('fetch_git_repository', { cwd, limit: 1 })
    expect(git(cwd, 'rev-parse', 'upstream/small')).toBe(changed)
  } finally {
    repo.private = false
  }
  await backend.invoke('delete_git_remote_branch', { cwd, remote: 'origin', name: 'plain' })
  expect(readFileSync(told, 'utf8')).toContain('get')
  expect(readFileSync(told, 'utf8')).not.toContain('token-of-bob')
  git(cwd, 'config', '--unset', 'credential.helper')
  git(cwd, 'switch', '--quiet', 'main')
})

test("a merge queue isn't reported as a merge", async () => {
  repo.mergeQueue = true
  const of = ofPull(3)
  const { headSha } = (await backend.invoke('get_pull_request', { ...of, forceRefresh: true }))!
  const actions = await backend.invoke('get_pull_request_actions', of)
  expect(actions).toMatchObject({ canMerge: true, canDeleteHeadBranch: false, mergesLater: true })
  expect(actions!.mergeConfirmation.title).toBe('Add pull request #3 to the merge queue?')
  const request = {
    method: 'merge' as const,
    commitTitle: '',
    commitMessage: '',
    headSha,
    deleteBranch: false,
  }
  const { pullRequest } = await backend.invoke('merge_pull_request', { ...of, request })
  expect(pullRequest.summary).toMatchObject({ state: 'open', merged: false })
  expect((await backend.invoke('get_pull_request_actions', of))!.mergeBlockedReason).toContain('merge queue')
  await seeded.forge.mergeWaiting(repo)
  const later = await backend.invoke('get_pull_request', { ...of, forceRefresh: true })
  expect(later!.summary.merged).toBe(true)
})

test("an action that the forge carried out isn't reported as failed if its response was cut off", async () => {
  const { forge } = seeded
  repo.mergeQueue = false
  git(cwd, 'switch', '--quiet', '--create', 'cut', 'main')
  writeFileSync(join(cwd, 'cut.txt'), 'one\n')
  git(cwd, 'add', '--all')
  git(cwd, 'commit', '--quiet', '--message', 'Cut')
  const draft = { base: 'main', head: 'cut', title: 'Cut', body: '', draft: false, reviewers: [] }
  const cutAnswerTo = (method: string, path: RegExp) =>
    (forge.interfere = (request, response) => {
      if (request.method !== method || !path.test(request.url!)) return false
      forge.interfere = undefined
      response.end = () => {
        response.write('{', () => response.destroy())
        return response
      }
      return false
    })

  cutAnswerTo('POST', /pulls$/)
  const { pullRequest } = await backend.invoke('create_pull_request', { cwd, draft })
  const of = ofPull(pullRequest.summary.number)

  cutAnswerTo('POST', /comments$/)
  const comment = backend.invoke('comment_on_pull_request', { ...of, body: 'Once' })
  await expect(comment).rejects.toThrow('may have done it')
  await backend.event('git:pull-request-timeline', ({ entries }) =>
    entries.some(({ body }) => body === 'Once'),
  )

  cutAnswerTo('PUT', /merge$/)
  const { headSha } = pullRequest
  const request = {
    method: 'merge' as const,
    commitTitle: '',
    commitMessage: '',
    headSha,
    deleteBranch: true,
  }
  expect(await backend.invoke('merge_pull_request', { ...of, request })).toMatchObject({
    pullRequest: { summary: { merged: true } },
    headBranchDeleteError: expect.stringContaining("didn't answer"),
  })
})

/** Merges a worktree's branch by a pull request. */
const atForge =
  (method: 'squash' | 'rebase', base = 'main') =>
  async (path: string, head: string): Promise<void> => {
    const draft = { base, head, title: head, body: '', draft: false, reviewers: [] }
    const { pullRequest } = await backend.invoke('create_pull_request', { cwd: path, draft })
    const { number, repoFullName } = pullRequest.summary
    const headSha = git(path, 'rev-parse', 'HEAD')
    const request = { method, commitTitle: head, commitMessage: '', headSha, deleteBranch: true }
    await backend.invoke('merge_pull_request', { cwd: seeded.busy, repoFullName, number, request })
  }

test.each([
  ['squash', atForge('squash')],
  ['rebase', atForge('rebase')],
  [
    'merge here',
    async (worktreePath: string) => {
      const merge = { projectCwd: seeded.busy, worktreePath, targetBranch: 'main', message: 'Merge' }
      await backend.invoke('merge_git_worktree', { ...merge, keepWorktree: true, autoStageAll: true })
    },
  ],
])(
  "after a %s, commits are shown as merged everywhere, before and after a pull and after changes of the same lines, but later commits aren't",
  async (kind, merge) => {
    const cwd = seeded.busy
    await backend.invoke('add_project', { path: cwd })
    const name = `by-${kind.replace(' ', '-')}`
    const made = { cwd, threadId: null, nameHint: name, parentDir: null, targetBranch: 'main' }
    const { branch, path } = await backend.invoke('create_git_worktree', made)
    await backend.invoke('scan_disk', { worktreePaths: [path] })
    const commit = (folder: string, text: string) => {
      writeFileSync(join(folder, name), `first\n${text}\nlast\n`)
      git(folder, 'add', '--all')
      git(folder, 'commit', '--quiet', '--message', text)
    }
    const ask = async () => {
      const headSha = git(path, 'rev-parse', 'HEAD')
      const place = { projectCwd: cwd, worktreePath: path }
      const [{ commits, files }, isLeft, question, { unmergedTotal, verdict }] = await Promise.all([
        backend.invoke('get_git_worktree_merge_preview', { ...place, targetBranch: 'main' }),
        backend.invoke('has_unmerged_git_work', { cwd, headSha, targetBranch: 'main', worktreePath: path }),
        backend.invoke('get_git_worktree_delete_confirmation', place),
        backend.invoke('get_disk_worktree_review', { path }),
      ])
      return {
        threadAndPane: [commits.length, files.length],
        task: isLeft,
        question: question !== null,
        diskSpace: [unmergedTotal, verdict],
      }
    }
    const missing = (commits: number) => ({
      threadAndPane: [commits, 1],
      task: true,
      question: true,
      diskSpace: [commits, 'unmerged'],
    })
    const arrived = { threadAndPane: [0, 0], task: false, question: false, diskSpace: [0, 'safe'] }
    commit(path, 'one')
    commit(path, 'two')
    expect(await ask()).toEqual(missing(2))
    await merge(path, branch!)
    await expect.poll(ask).toEqual(arrived)
    await backend.invoke('pull_git_repository', { cwd, limit: 1 })
    commit(cwd, 'somebody else')
    expect(await ask()).toEqual(arrived)
    commit(path, 'three')
    expect(await ask()).toEqual(missing(1))
    // The next row starts with a pull, which would have to merge if this commit wasn't pushed.
    await backend.invoke('push_git_repository', { cwd, limit: 1 })
  },
)

test('commits count as merged if their pull request was merged into another branch', async () => {
  const cwd = seeded.busy
  await backend.invoke('add_project', { path: cwd })
  git(join(seeded.sample.root, 'acme/busy.git'), 'branch', 'next', 'main')
  await backend.invoke('fetch_git_repository', { cwd, limit: 1 })
  const made = { cwd, threadId: null, nameHint: 'elsewhere', parentDir: null, targetBranch: 'main' }
  const { branch, path } = await backend.invoke('create_git_worktree', made)
  writeFileSync(join(path, 'elsewhere'), 'one\n')
  git(path, 'add', '--all')
  git(path, 'commit', '--quiet', '--message', 'one')
  await atForge('squash', 'next')(path, branch!)
  const read = async () => {
    const known = await backend.invoke('list_git_worktrees', { cwd })
    const { headSha, targetBranch } = known.find(worktree => worktree.path === path)!
    const work = { cwd, headSha: headSha!, targetBranch, worktreePath: path }
    return { isLeft: await backend.invoke('has_unmerged_git_work', work), targetBranch }
  }
  await expect.poll(read).toEqual({ isLeft: false, targetBranch: 'next' })
})
