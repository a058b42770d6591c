import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { TestRepository } from '../../git/test-repository.ts'
import { pushRepository } from '../../git/remotes.ts'
import { checkOutPull, syncPullCheckout } from './pull-checkouts.ts'

let repo: TestRepository
beforeEach(() => {
  repo = new TestRepository()
})
afterEach(() => repo.remove())

test('a checkout is rebased unless it has a merge with manually resolved conflicts', async () => {
  const commit = (text: string) => {
    repo.write('file', text)
    return repo.commit(text)
  }
  const base = commit('base')
  repo.git('switch', '-qc', 'theirs')
  commit('theirs')
  repo.git('switch', '-qc', 'search', base)
  commit('ours')
  expect(() => repo.git('merge', '-q', 'theirs')).toThrow('merge')
  const own = commit('settled by hand')
  repo.git('switch', '-q', '--detach', base)
  repo.write('new', 'of the pull request')
  const headSha = repo.commit('pushed')
  repo.git('switch', '-q', 'search')
  repo.git('config', 'branch.search.remote', 'origin')
  repo.git('config', 'branch.search.merge', 'refs/heads/search')

  const pull = {
    number: 7,
    headRef: 'search',
    headSha,
    remote: 'origin',
    address: '../origin',
    mergeRef: 'refs/heads/search',
    push: 'upstream',
  } as const
  const sync = (sha = headSha) =>
    syncPullCheckout({ cwd: repo.cwd, path: repo.cwd, pull: { ...pull, headSha: sha }, mode: 'rebase' })
  await expect(sync()).rejects.toThrow('lose what was settled by hand in file')
  expect(repo.git('rev-parse', 'HEAD').trim()).toBe(own)
  repo.git('reset', '-q', '--hard', 'HEAD^')
  expect(await sync()).toMatchObject({ outcome: { kind: 'updated', commits: 1 } })
  expect(repo.git('log', '--format=%s').trim().split('\n')).toEqual(['ours', 'pushed', 'base'])

  // The hook plays an agent that edits a file right after the rebase has started. Git then refuses to go on.
  repo.git('switch', '-q', '--detach', headSha)
  const later = commit('pushed later')
  repo.git('switch', '-q', 'search')
  const before = repo.git('rev-parse', 'HEAD')
  const hook = join(repo.cwd, '.git/hooks/post-checkout')
  writeFileSync(hook, '#!/bin/sh\necho mine >new\n')
  chmodSync(hook, 0o755)
  await expect(sync(later)).rejects.toThrow('unstaged changes')
  expect([repo.git('rev-parse', 'HEAD'), repo.git('status', '--short')]).toEqual([before, ' M new\n'])
})

test.each(['fastForward', 'rebase', 'reset'] as const)(
  'a %s never overwrites an ignored file',
  async mode => {
    const { cwd } = repo
    repo.write('.gitignore', '.env\n')
    const before = repo.commit('first')
    repo.git('switch', '-qc', 'search')
    repo.write('.env', 'theirs\n')
    repo.git('add', '--force', '.env')
    const headSha = repo.commit('pushed')
    repo.git('switch', '-q', 'main')
    repo.git('config', 'branch.main.remote', 'origin')
    repo.git('config', 'branch.main.merge', 'refs/heads/search')
    repo.write('.env', 'mine\n')
    const from = {
      remote: 'origin',
      address: '../origin',
      mergeRef: 'refs/heads/search',
      push: 'upstream',
    } as const
    const pull = { number: 7, headRef: 'search', headSha, ...from }
    await expect(syncPullCheckout({ cwd, path: cwd, pull, mode })).rejects.toThrow(".env isn't in git")
    expect([readFileSync(join(cwd, '.env'), 'utf8'), repo.git('rev-parse', 'HEAD').trim()]).toEqual([
      'mine\n',
      before,
    ])
  },
)

test.each([
  ['the name of the pull request', 'develop', false],
  ['another name, as a local branch has that one', 'pull-7', true],
])('a checked-out pull request is pushed back to its fork, under %s', async (_, branch, isTaken) => {
  const { cwd, folder } = repo
  const first = repo.commit('first')
  for (const name of ['original', 'fork'])
    repo.git('clone', '-q', '--bare', '--single-branch', cwd, join(folder, name))
  repo.git('remote', 'add', 'origin', join(folder, 'original'))
  if (isTaken) repo.git('branch', '-q', 'develop')
  repo.git('switch', '-q', '--detach')
  const headSha = repo.commit('theirs')
  repo.git('push', '-q', join(folder, 'fork'), `${headSha}:refs/heads/develop`)
  const fork = join(folder, 'fork')
  const pull = { number: 7, headRef: 'develop', headSha, remote: fork, address: fork } as const
  const push = { mergeRef: 'refs/heads/develop', push: 'fork' } as const
  // Without the setting at the branch, this one would send it to the original.
  repo.git('config', 'remote.pushDefault', 'origin')
  expect(await checkOutPull({ cwd, pull: { ...pull, ...push }, from: null })).toMatchObject({ branch })
  const mine = repo.commit('mine')
  await pushRepository({ cwd, limit: 1 })
  const heads = (name: string) => repo.git('ls-remote', '--heads', join(folder, name)).trim().split('\n')
  expect(heads('fork')).toEqual([`${mine}\trefs/heads/develop`, `${first}\trefs/heads/main`])
  expect(heads('original')).toEqual([`${first}\trefs/heads/main`])
})

test('checks out the last commit of a pull request that was replaced, or says what stands in the way', async () => {
  const { cwd } = repo
  const make = (name: string, text: string) => {
    repo.git('switch', '-q', '--detach', 'main')
    repo.write(name, text)
    return repo.commit(text)
  }
  repo.write('notes', 'a\n')
  repo.commit('first')
  const [old, amended, last] = [make('file', 'old'), make('file', 'amended'), make('file', 'last')]
  repo.git('switch', '-q', 'main')
  const from = {
    remote: 'origin',
    address: '../origin',
    mergeRef: 'refs/heads/fix',
    push: 'upstream',
  } as const
  const checkOut = async (headSha: string) => {
    const pull = { number: 7, headRef: 'fix', headSha, ...from }
    return (await checkOutPull({ cwd, pull, from: repo.git('branch', '--show-current').trim() })).headSha
  }
  expect(await checkOut(old)).toBe(old)
  repo.write('notes', 'mine\n')
  expect(await checkOut(amended)).toBe(amended)
  repo.write('file', 'mine')
  await expect(checkOut(last)).rejects.toThrow(`at ${amended.slice(0, 8)}, not at the last commit of #7`)
  const own = repo.commit('my own')
  await expect(checkOut(last)).rejects.toThrow("2 commits that the pull request doesn't have")
  repo.write('file', 'worse')
  repo.commit('worse')
  // The person goes back to their own commit.
  repo.git('reset', '-q', '--hard', own)
  await expect(checkOut(last)).rejects.toThrow("2 commits that the pull request doesn't have")
  expect(repo.git('log', '-1', '--format=%s')).toBe('my own\n')
})
