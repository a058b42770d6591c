import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { pullRepository, pullRepositoryRebase, pushRepository, syncRepository } from './remotes.ts'
import { TestRepository } from './test-repository.ts'

let repo: TestRepository
let request: { cwd: string; limit: number }
beforeEach(() => {
  repo = new TestRepository()
  request = { cwd: repo.cwd, limit: 5 }
  repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, 'remote'))
  repo.git('remote', 'add', 'origin', join(repo.folder, 'remote'))
  repo.commit('first')
  repo.git('push', '-q', '-u', 'origin', 'main')
})
afterEach(() => repo.remove())

const subjects = (ref: string) => repo.git('log', '--format=%s', ref).trim().split('\n')
function elsewhere(...commands: string[][]): void {
  const clone = join(repo.folder, 'clone')
  repo.git('clone', '-q', join(repo.folder, 'remote'), clone)
  for (const command of commands)
    repo.git(
      '-C',
      clone,
      '-c',
      'user.name=O',
      '-c',
      'user.email=o@o',
      '-c',
      'commit.gpgSign=false',
      ...command,
    )
}

test.each<[string, () => void]>([
  ['amended', () => repo.git('commit', '-q', '--allow-empty', '--amend', '-m', 'instead')],
  [
    'undone',
    () => {
      repo.git('reset', '-q', '--hard', 'HEAD^')
      repo.commit('instead')
    },
  ],
])('commits that were %s do not come back from the remote unless wanted', async (_, takeBack) => {
  repo.commit('secret')
  await pushRepository(request)
  takeBack()
  const before = subjects('main')
  for (const exchange of [pushRepository, syncRepository, pullRepository, pullRepositoryRebase])
    await expect(exchange(request)).rejects.toMatchObject({ reason: 'takenBack' })
  expect(subjects('main')).toEqual(before)
  expect(subjects('origin/main')).toEqual(['secret', 'first'])

  elsewhere(['commit', '-q', '--allow-empty', '-m', 'of others'], ['push', '-q'])
  // The push says "pull first", because the remote's new commit hasn't been fetched yet.
  await expect(pushRepository(request)).rejects.toMatchObject({ reason: 'pullFirst' })
  await expect(syncRepository(request)).rejects.toMatchObject({ reason: 'takenBackBelow' })
  expect(subjects('main')).toEqual(before)
  await pullRepository({ ...request, bringsBack: true })
  expect(subjects('main')).toEqual(expect.arrayContaining(['secret', 'instead', 'of others']))
  await syncRepository(request)
  expect(subjects('origin/main')).toEqual(subjects('main'))
})

test('an unattended pull or sync merges only what has no conflicts', async () => {
  const unattended = { ...request, news: 'merged' } as const
  repo.write('prices', 'ours')
  const ours = repo.commit('ours')
  const names = ['-c', 'user.name=O', '-c', 'user.email=o@o']
  const push = (file: string) => {
    writeFileSync(join(repo.folder, 'clone', file), 'theirs')
    repo.git('-C', '../clone', 'add', '.')
    repo.git('-C', '../clone', ...names, 'commit', '-qm', file)
    repo.git('-C', '../clone', 'push', '-q')
  }
  elsewhere()
  push('prices')
  for (const exchange of [pullRepository, syncRepository])
    await expect(exchange(unattended)).rejects.toThrow('conflict in prices, so nothing was merged')
  expect([repo.git('rev-parse', 'HEAD').trim(), repo.git('status', '--short')]).toEqual([ours, ''])

  repo.git('reset', '-q', '--hard', 'HEAD^')
  repo.write('notes', 'ours')
  repo.commit('notes')
  await pullRepository(unattended)
  expect(subjects('main')).toEqual(expect.arrayContaining(['notes', 'prices']))
})

test('an unattended rebase that stops at a conflict is taken back', async () => {
  repo.git('config', 'pull.rebase', 'true')
  elsewhere()
  const clone = join(repo.folder, 'clone')
  writeFileSync(join(clone, 'prices'), 'theirs')
  repo.git('-C', clone, 'add', '.')
  repo.git('-C', clone, '-c', 'user.name=O', '-c', 'user.email=o@o', 'commit', '-qm', 'theirs')
  repo.git('-C', clone, 'push', '-q')
  // Together these commits change nothing, so a merge would have no conflict.
  repo.write('prices', 'ours')
  repo.commit('ours')
  rmSync(join(repo.cwd, 'prices'))
  const last = repo.commit('without prices')
  for (const exchange of [pullRepository, syncRepository])
    await expect(exchange({ ...request, news: 'merged' })).rejects.toThrow('conflict in prices, so nothing')
  expect(repo.git('status', '--short', '--branch')).toBe('## main...origin/main [ahead 2, behind 1]\n')
  expect(repo.git('rev-parse', 'HEAD').trim()).toBe(last)

  // The person's own merge stays, with its conflict.
  repo.git('switch', '-q', '-c', 'other', 'HEAD^')
  repo.write('prices', 'others')
  repo.commit('others')
  repo.git('switch', '-q', 'main')
  expect(() => repo.git('merge', '-q', 'other')).toThrow('Command failed')
  await expect(pullRepository({ ...request, news: 'merged' })).rejects.toThrow('merge is under way')
  expect(repo.git('status', '--short')).toBe('DU prices\n')
})

test('a fast-forward pull keeps staged changes, even with `merge.ff=false`', async () => {
  repo.git('config', 'merge.ff', 'false')
  repo.git('config', 'pull.ff', 'only')
  elsewhere(['commit', '-q', '--allow-empty', '-m', 'theirs'], ['push', '-q'])
  repo.write('mine', 'staged')
  repo.git('add', 'mine')
  await pullRepository(request)
  expect([subjects('main')[0], repo.git('status', '--short')]).toEqual(['theirs', 'A  mine\n'])
})

test.each([undefined, 'true', 'merges'])(
  'a pull without commits of its own keeps uncommitted changes (pull.rebase=%s)',
  async value => {
    if (value) repo.git('config', 'pull.rebase', value)
    repo.write('mine', 'first')
    repo.commit('mine')
    await pushRepository(request)
    elsewhere(['commit', '-q', '--allow-empty', '-m', 'theirs'], ['push', '-q'])
    repo.write('mine', 'more')
    await syncRepository(request)
    expect([subjects('main')[0], repo.git('status', '--short')]).toEqual(['theirs', ' M mine\n'])
  },
)

test('commits that were moved to another branch come back with its pull request', async () => {
  repo.commit('feature')
  repo.git('branch', 'feature')
  repo.git('reset', '-q', '--hard', 'HEAD^')
  repo.git('push', '-q', 'origin', 'feature')
  repo.commit('here')
  // Waits more than a second, because the reflog has times in whole seconds.
  await new Promise(done => setTimeout(done, 1100))
  elsewhere(['merge', '-q', '--no-ff', '-m', 'merged', 'origin/feature'], ['push', '-q'])
  await syncRepository(request)
  expect(subjects('origin/main')).toEqual(expect.arrayContaining(['merged', 'feature', 'here']))
})

test("an undone pull can be repeated, and never suggests overwriting others' commits", async () => {
  repo.commit('own')
  await pushRepository(request)
  elsewhere(['commit', '-q', '--allow-empty', '-m', 'of others'], ['push', '-q'])
  await pullRepository(request)
  repo.git('reset', '-q', '--hard', 'HEAD^')
  await expect(pullRepository(request)).resolves.toBeTruthy()
  expect(subjects('main')).toEqual(['of others', 'own', 'first'])
  repo.git('reset', '-q', '--hard', 'HEAD^^')
  await expect(pullRepository(request)).rejects.toMatchObject({ reason: 'takenBackBelow' })
})

test.each([
  ['amended', [['commit', '-q', '--allow-empty', '-m', 'instead']]],
  ['reset', []],
])(
  'commits that others %s on the remote are not pushed again unless wanted, and a rebase drops them',
  async (_, then) => {
    repo.commit('secret')
    await pushRepository(request)
    // Deletes the reflog of the remote branch, which doesn't exist after a clone either.
    rmSync(join(repo.cwd, '.git/logs/refs/remotes/origin/main'))
    repo.commit('here')
    elsewhere(['reset', '-q', '--hard', 'HEAD^'], ...then, ['push', '-q', '--force'])
    const theirs = then.length ? ['instead', 'first'] : ['first']
    for (const exchange of [pullRepository, syncRepository, pushRepository])
      await expect(exchange(request)).rejects.toMatchObject({ reason: 'dropped' })
    expect([subjects('main'), subjects('origin/main')]).toEqual([['here', 'secret', 'first'], theirs])
    // After a merge with the remote branch, the push is refused as well, because it would still bring back the dropped commits.
    await pullRepository({ ...request, bringsBack: true })
    await expect(pushRepository(request)).rejects.toMatchObject({ reason: 'dropped' })
    const merged = repo.git('rev-parse', 'main').trim()
    await pullRepositoryRebase(request)
    await syncRepository(request)
    expect(subjects('origin/main')).toEqual(['here', ...theirs])

    repo.git('reset', '-q', '--hard', merged)
    await syncRepository({ ...request, bringsBack: true })
    expect(subjects('origin/main')).toEqual(expect.arrayContaining(['secret', ...theirs]))
  },
)

test('a rebase drops a merge that others removed, even with manual changes', async () => {
  repo.git('switch', '-q', '-c', 'side')
  repo.commit('aside')
  repo.git('switch', '-q', 'main')
  repo.git('merge', '-q', '--no-ff', '--no-commit', 'side')
  repo.write('file', 'by hand')
  repo.commit('merged')
  await pushRepository(request)
  repo.commit('here')
  elsewhere(['reset', '-q', '--hard', 'HEAD^'], ['push', '-q', '--force'])
  await pullRepositoryRebase(request)
  expect(subjects('main')).toEqual(['here', 'first'])
})

test('a rebase that keeps merges keeps them also when others have removed commits', async () => {
  repo.commit('secret')
  await pushRepository(request)
  repo.git('switch', '-q', '-c', 'side')
  repo.commit('aside')
  repo.git('switch', '-q', 'main')
  repo.git('merge', '-q', '--no-ff', '-m', 'merged', 'side')
  elsewhere(['reset', '-q', '--hard', 'HEAD^'], ['push', '-q', '--force'])
  repo.git('config', 'pull.rebase', 'merges')
  await pullRepository(request)
  // Commits of the same second come in any order.
  expect(subjects('main').toSorted()).toEqual(['aside', 'first', 'merged'])
})

test('a pushed branch without an upstream can be rebased or pushed again, too', async () => {
  repo.commit('wanted')
  await pushRepository(request)
  elsewhere(['reset', '-q', '--hard', 'HEAD^'], ['push', '-q', '--force'])
  repo.git('fetch', '-q')
  const publish = async (more = {}) => {
    repo.git('branch', '--unset-upstream')
    await pushRepository({ ...request, ...more })
  }
  await expect(publish()).rejects.toMatchObject({ reason: 'dropped' })
  await pullRepositoryRebase(request)
  expect(subjects('main')).toEqual(['first'])
  repo.git('reset', '-q', '--hard', 'ORIG_HEAD')
  await publish({ bringsBack: true })
  expect(subjects('origin/main')).toEqual(['wanted', 'first'])
})

test('new commits of the remote wait until the person agrees, and then only those are merged', async () => {
  elsewhere(['commit', '-q', '--allow-empty', '-m', 'theirs'], ['push', '-q'])
  repo.commit('ours')
  for (const exchange of [syncRepository, pullRepository, pullRepositoryRebase])
    await expect(exchange({ ...request, news: 'waits' })).rejects.toMatchObject({ reason: 'newsWaits' })
  expect([subjects('main'), subjects('origin/main')]).toEqual([
    ['ours', 'first'],
    ['theirs', 'first'],
  ])
  repo.git(
    '-C',
    join(repo.folder, 'clone'),
    '-c',
    'user.name=O',
    '-c',
    'user.email=o@o',
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'later',
  )
  repo.git('-C', join(repo.folder, 'clone'), 'push', '-q')
  await expect(pullRepository({ ...request, news: 'waits', asked: 1 })).rejects.toMatchObject({
    reason: 'newsWaits',
  })
  repo.git('update-ref', 'refs/remotes/origin/main', 'origin/main^')
  await pullRepositoryRebase({ ...request, news: 'known' })
  expect(subjects('main')).toEqual(['ours', 'theirs', 'first'])
  // Without new commits on the remote, the sync succeeds although it was told to leave new ones alone.
  repo.git('fetch', '-q')
  repo.git('reset', '-q', '--hard', 'origin/main')
  await syncRepository({ ...request, news: 'waits' })
  repo.git('checkout', '-q', '-b', 'side')
  repo.commit('aside')
  repo.git('checkout', '-q', 'main')
  repo.git('merge', '-q', '--no-ff', '-m', 'merged', 'side')
  await pullRepositoryRebase({ ...request, news: 'waits' })
  expect(subjects('main')[0]).toBe('merged')
})
