import { chmodSync, existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { commitPlace } from '@shared/remote-places.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { quoteWord } from '@system/shells.ts'
import { gitChanges, refChanges, remoteChanges } from './watch/git-changes.ts'
import { describeDetachedCommits } from './branches.ts'
import { createGitTasks } from './git-tasks.ts'
import { stopAtRemote } from './remote-stops.ts'
import { TestRepository } from './test-repository.ts'

const tasks = createGitTasks(() => {})
let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
})
afterEach(() => repo.remove())

test('a hook that never ends after a checkout can be stopped, and the checkout stands', async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('branch', 'other')
  repo.write('.git/hooks/post-checkout', '#!/bin/sh\ntouch begun; sleep 60\n')
  repo.git('config', 'core.hooksPath', '.git/hooks')
  chmodSync(join(cwd, '.git/hooks/post-checkout'), 0o755)
  const checkout = tasks.checkoutReference({ cwd, name: 'other', kind: 'local', limit: 1 })
  await expect.poll(() => existsSync(join(cwd, 'begun'))).toBe(true)
  await stopAtRemote({ place: commitPlace(cwd) })
  expect((await checkout)?.summary.branch).toBe('other')
})

test('commits made on a detached HEAD are listed before a checkout leaves them', async () => {
  const first = repo.commit('first')
  expect(await describeDetachedCommits({ cwd })).toBeNull()
  repo.git('checkout', '-q', first)
  expect(await describeDetachedCommits({ cwd })).toBeNull()
  repo.commit('only here')
  expect(await describeDetachedCommits({ cwd })).toMatch(/^One commit is on no branch:\n\w+ only here$/)
})

test('a branch that is renamed during its push is not recorded as published', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  repo.git('branch', 'one')
  const rename = `unset $(git rev-parse --local-env-vars)\ngit -C ${quoteWord(cwd)} branch -m one two`
  writeFileSync(join(remote, 'hooks/post-receive'), `#!/bin/sh\n${rename}\n`, { mode: 0o755 })
  await expect(remoteChanges.publishBranch({ cwd, name: 'one' })).rejects.toThrow('renamed or deleted')
  expect(repo.git('config', '--list')).not.toContain('branch.one')
})

test('a renamed branch is pushed under its new name', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  const request = { cwd, limit: 5 }
  await remoteChanges.pushRepository(request)
  repo.git('branch', '-m', 'main', 'sale')
  const sha = repo.commit('second')
  expect((await remoteChanges.pushRepository(request))!.summary).toMatchObject({
    upstream: 'origin/sale',
    ahead: 0,
  })
  expect(repo.git('ls-remote', 'origin', 'sale')).toContain(sha)
})

test('a change meant for one branch is refused once another is checked out', async () => {
  const first = repo.commit('first')
  const sha = repo.commit('second')
  repo.git('branch', 'other', first)
  repo.git('switch', '-q', '-c', 'plums')
  const asked = { cwd, branch: 'main' }
  for (const act of [
    () => gitChanges.mergeBranch({ ...asked, name: 'other', noFf: true }),
    () => gitChanges.rebaseBranch({ ...asked, onto: 'other' }),
    () => gitChanges.cherryPickCommit({ ...asked, sha: first }),
    () => gitChanges.revertCommit({ ...asked, sha }),
    () => gitChanges.commitChanges({ ...asked, message: 'Plums', noVerify: false, autoStageAll: true }),
    () => gitChanges.resetBranch({ ...asked, sha: first, mode: 'hard', stashFirst: false }),
    () => remoteChanges.pushRepository({ ...asked, limit: 5 }),
  ])
    await expect(act()).rejects.toThrow('main is not checked out any more')
  expect(repo.git('rev-parse', 'plums').trim()).toBe(sha)
  await gitChanges.resetBranch({ cwd, branch: 'plums', sha: first, mode: 'soft', stashFirst: false })
  expect(repo.git('rev-parse', 'plums').trim()).toBe(first)
})

test('checking out a remote branch never ends on a branch that follows another remote', async () => {
  const first = repo.commit('first')
  repo.git('remote', 'add', 'origin', cwd)
  repo.git('remote', 'add', 'fork', cwd)
  const theirs = repo.git('commit-tree', '-m', 'theirs', 'HEAD^{tree}').trim()
  repo.git('update-ref', 'refs/remotes/origin/main', first)
  repo.git('update-ref', 'refs/remotes/fork/main', theirs)
  const checkOut = async (name: string) => {
    const snapshot = await gitChanges.checkoutReference({ cwd, name, kind: 'remote', limit: 1 })
    const { branch, headSha, upstream } = snapshot!.summary
    return [branch, headSha, upstream]
  }
  expect(await checkOut('fork/main')).toEqual(['fork-main', theirs, 'fork/main'])
  expect(await checkOut('origin/main')).toEqual(['main', first, null])
  expect(await checkOut('refs/remotes/fork/main')).toEqual(['fork-main', theirs, 'fork/main'])
})

test('merging a branch ignores the tag of the same name', async () => {
  repo.commit('first')
  repo.git('tag', 'main')
  repo.git('switch', '-q', '-c', 'v1')
  repo.commit('released')
  repo.git('tag', 'v1')
  const sha = repo.commit('mended since')
  repo.git('switch', '-q', 'main')
  await gitChanges.mergeBranch({ cwd, branch: 'main', name: 'v1', noFf: false })
  expect(repo.git('rev-parse', 'HEAD').trim()).toBe(sha)
})

test('a branch that grows after its deletion was confirmed has to be confirmed again, here and on its remote', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  repo.git('switch', '-q', '-c', 'fix')
  const told = repo.commit('told')
  repo.git('push', '-q', 'origin', 'fix')
  repo.git('update-ref', '-d', 'refs/remotes/origin/fix')
  const grow = (message: string) => {
    repo.git('switch', '-q', 'fix')
    repo.commit(message)
    repo.git('switch', '-q', 'main')
  }
  grow('later')
  const remove = (sha?: string) => refChanges.deleteBranch({ cwd, name: 'fix', force: !!sha, sha })
  const again = await remove(told)
  expect(again).toMatchObject({ status: 'notMerged', message: expect.stringContaining('later') })
  const later = again.sha!
  expect(await remove(later)).toMatchObject({ status: 'deleted' })

  const removeThere = (sha: string) =>
    remoteChanges.deleteRemoteBranch({ cwd, remote: 'origin', name: 'fix', sha })
  await expect(removeThere(later)).rejects.toThrow('Somebody has pushed to fix since')
  await removeThere(told)
  expect(repo.git('ls-remote', 'origin').trim()).toBe('')
  // Deleting a remote branch that no longer exists succeeds.
  await removeThere(told)
})

test('a branch is deleted without a question after a squash merge at a remote, but not with a later commit', async () => {
  const remote = join(repo.folder, 'remote')
  repo.write('file', 'one\n')
  repo.commit('first')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('switch', '-q', '-c', 'fix')
  for (const text of ['two', 'three']) {
    repo.write('file', `${text}\n`)
    repo.commit(text)
  }
  repo.git('switch', '-q', '-c', 'there', 'main')
  repo.git('merge', '-q', '--squash', 'fix')
  repo.commit('Fix (#1)')
  repo.git('push', '-q', 'origin', 'there:main')
  repo.git('switch', '-q', 'main')
  repo.git('branch', '-q', '-D', 'there')
  repo.git('branch', '-q', 'more', 'fix')
  repo.git('switch', '-q', 'more')
  repo.write('file', 'four\n')
  repo.commit('four')
  repo.git('switch', '-q', 'main')
  const remove = (name: string) => refChanges.deleteBranch({ cwd, name, force: false })
  expect(await remove('more')).toMatchObject({
    status: 'notMerged',
    message: expect.stringContaining('four'),
  })
  repo.git('branch', '-q', '-D', 'more')
  expect(await remove('fix')).toMatchObject({ status: 'deleted' })
  expect(repo.git('branch', '--format=%(refname:short)')).toBe('main\n')
})

test('a sync or pull is refused when another branch was checked out meanwhile', async () => {
  const remote = join(repo.folder, 'remote.git')
  repo.commit('first')
  repo.git('init', '-q', '--bare', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('push', '-q', '--set-upstream', 'origin', 'main')
  repo.git('branch', '-q', 'private')
  // Git runs this script during the fetch. It checks out another branch in the local repository.
  repo.write(
    '.git/upload',
    `#!/bin/sh\ngit -C ${quoteWord(cwd)} switch -q private\nexec git-upload-pack "$@"\n`,
  )
  chmodSync(join(cwd, '.git/upload'), 0o755)
  repo.git('config', 'remote.origin.uploadpack', quoteWord(join(cwd, '.git/upload')))
  const { syncRepository, pullRepository } = remoteChanges
  for (const ask of [syncRepository, pullRepository, syncRepository]) {
    // Gives `private` an upstream, because a pull that wrongly reaches it would otherwise be refused for the lack of one.
    if (ask === pullRepository) repo.git('branch', '-q', '--set-upstream-to=origin/main', 'private')
    repo.git('switch', '-q', 'main')
    await expect(ask({ cwd, limit: 1 })).rejects.toThrow('main is not checked out any more')
  }
  expect(repo.git('-C', remote, 'branch', '--format=%(refname:short)')).toBe('main\n')
})
