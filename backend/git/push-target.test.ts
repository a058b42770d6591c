import { afterEach, beforeEach, expect, test } from 'vitest'
import type { GitError } from './git-error.ts'
import { findPullPush, findPushTarget } from './push-target.ts'
import { listBranches } from './refs.ts'
import { TestRepository } from './test-repository.ts'
import { readWorktree } from './worktrees/worktree-changes.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
  repo.commit('first')
  // The person's fork and the original repository, as guides for forks call them.
  for (const name of ['upstream', 'origin']) {
    repo.git('remote', 'add', name, `https://forge.test/acme/${name}`)
    repo.git('update-ref', `refs/remotes/${name}/main`, 'main')
  }
  repo.git('branch', '-q', '--track', 'fix', 'upstream/main')
  repo.git('branch', '-q', '--set-upstream-to=upstream/main', 'main')
})
afterEach(() => repo.remove())

test.each([
  ['a new branch goes to the fork, also if it was made from the original', 'fix', '', 'origin', 'fix'],
  ['a branch goes where it comes from', 'main', '', 'upstream', 'main'],
  ['a branch that follows nothing is a new one', 'plain', '', 'origin', 'plain'],
  ['a branch that follows a local one is a new one', 'local', '', 'origin', 'local'],
  ['the main remote is what git is told', 'fix', 'remote.pushDefault upstream', 'upstream', 'fix'],
  ["the branch's own remote counts most", 'main', 'branch.main.pushRemote origin', 'origin', 'main'],
  [
    'a new branch never adds its commits to the one it was made from',
    'fix',
    'push.default upstream',
    'origin',
    'fix',
  ],
  [
    'a remote may give a branch another name',
    'fix',
    'remote.origin.push refs/heads/*:refs/heads/ann/*\nremote.pushDefault origin',
    'origin',
    'ann/fix',
  ],
  [
    'an address is where a pull request came from',
    'pull-7',
    'branch.pull-7.pushRemote https://forge.test/ann',
    'https://forge.test/ann',
    'develop',
  ],
])('%s', async (_, branch, settings, remote, name) => {
  repo.git('branch', '-q', 'plain')
  repo.git('branch', '-q', '--track', 'local', 'main')
  repo.git('branch', '-q', 'pull-7')
  repo.git('config', 'branch.pull-7.remote', 'https://forge.test/ann')
  repo.git('config', 'branch.pull-7.merge', 'refs/heads/develop')
  for (const line of settings.split('\n').filter(Boolean)) repo.git('config', ...line.split(' '))
  expect(await findPushTarget(repo.cwd, branch)).toMatchObject({ remote, ref: `refs/heads/${name}` })
})

test.each<[string, string | null]>([
  ['', null],
  ['branch.main.remote work', 'work'],
  ['remote.pushDefault mirror', 'mirror'],
])('without an origin, a new branch goes where the settings say (%s)', async (setting, remote) => {
  repo.git('remote', 'remove', 'origin')
  repo.git('remote', 'rename', 'upstream', 'work')
  repo.git('remote', 'add', 'mirror', 'https://forge.test/public')
  repo.git('branch', '-q', '--unset-upstream', 'main')
  repo.git('branch', '-q', 'plain')
  if (setting) repo.git('config', ...setting.split(' '))
  const found = await findPushTarget(repo.cwd, 'plain').then(
    target => [target.remote],
    ({ reason }: GitError) => [null, reason],
  )
  expect(found).toEqual(remote ? [remote] : [null, 'whichRemote'])
})

test('a branch that follows a local branch is compared with it, and counts as unpublished', async () => {
  const { cwd } = repo
  repo.git('switch', '-q', '--create', 'local', '--track', 'main')
  repo.commit('second')
  const unpublished = { upstream: null, ahead: 1 }
  expect((await readWorktree({ cwd }))!.summary).toMatchObject(unpublished)
  expect((await listBranches({ cwd })).find(({ current }) => current)).toMatchObject(unpublished)
})

test('with push.default=upstream, a branch that was published under another name keeps that one', async () => {
  repo.git('config', 'push.default', 'upstream')
  const fork = repo
    .git('rev-parse', '--git-dir')
    .trim()
    .replace(/\.git$/, '.fork')
  repo.git('init', '-q', '--bare', fork)
  repo.git('remote', 'set-url', 'origin', fork)
  repo.git('branch', '-q', 'idea')
  repo.git('push', '-q', '--set-upstream', 'origin', 'idea:ann/idea')
  const target = { remote: 'origin', ref: 'refs/heads/ann/idea', tracked: 'refs/remotes/origin/ann/idea' }
  // A branch made from it doesn't add its commits there.
  repo.git('branch', '-q', '--track', 'later', 'origin/ann/idea')
  expect(await findPushTarget(repo.cwd, 'later')).toMatchObject({ ref: 'refs/heads/later' })
  expect(await findPushTarget(repo.cwd, 'idea')).toEqual({ ...target, isNew: false })
})

test.each(['HEAD:refs/for/main', 'refs/heads/*:refs/for/*'])(
  'a remote that takes changes for a review gets them there (%s)',
  async setting => {
    repo.git('config', 'remote.upstream.push', setting)
    expect(await findPushTarget(repo.cwd, 'main')).toEqual({
      remote: 'upstream',
      ref: 'refs/for/main',
      tracked: null,
      isNew: false,
    })
  },
)

test.each([
  // GitHub's command line client writes these settings for a pull request whose author doesn't allow pushes of others.
  ['origin', 'refs/pull/7/head', 'branch.fix.pushRemote'],
  ['origin', 'refs/pull/7/head', 'remote.pushDefault'],
  ['https://forge.test/ann', 'refs/heads/develop', 'remote.pushDefault'],
])("a branch that follows somebody's %s %s isn't pushed elsewhere by %s", async (remote, merge, setting) => {
  repo.git('config', 'branch.fix.remote', remote)
  repo.git('config', 'branch.fix.merge', merge)
  repo.git('config', setting, 'origin')
  for (const way of ['simple', 'current', 'upstream']) {
    repo.git('config', 'push.default', way)
    await expect(findPushTarget(repo.cwd, 'fix')).rejects.toThrow('Create a branch of your own')
  }
  expect(await findPullPush(repo.cwd, 'fix')).toBe('blocked')
})

test.each([
  ['a branch that follows nothing is published', '', '', '', null],
  ["somebody's fork gets the commits", 'https://forge.test/ann', 'refs/heads/develop', 'yes', 'fork'],
  [
    'a branch of a known remote gets them',
    'git@forge.test:acme/upstream.git',
    'refs/heads/develop',
    'yes',
    'upstream',
  ],
  ['a fork without the right to push gets none', 'upstream', 'refs/pull/7/head', '', 'blocked'],
])('on the branch of a pull request, %s', async (_, remote, merge, mayPush, expected) => {
  repo.git('branch', '-q', 'pull-7')
  if (remote) repo.git('config', 'branch.pull-7.remote', remote)
  if (merge) repo.git('config', 'branch.pull-7.merge', merge)
  if (mayPush) repo.git('config', 'branch.pull-7.pushRemote', remote)
  expect(await findPullPush(repo.cwd, 'pull-7')).toBe(expected)
})
