import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning } from '@system/processes.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { gitChanges, refChanges, remoteChanges } from './watch/git-changes.ts'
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

test("stopping a push also ends its hook, and a hook's background process delays nothing", async () => {
  repo.write('file', 'a\n')
  repo.commit('first')
  repo.git('init', '-q', '--bare', join(repo.folder, 'remote'))
  repo.git('remote', 'add', 'origin', join(repo.folder, 'remote'))
  repo.git('config', 'core.hooksPath', '.git/hooks')
  const pid = join(repo.folder, 'pid')
  for (const [hook, text] of [
    ['post-commit', 'sleep 60 &'],
    ['pre-push', `sleep 60 & echo $! > "${pid}"; wait`],
  ])
    writeFileSync(join(cwd, `.git/hooks/${hook}`), `#!/bin/sh\n${text}\n`, { mode: 0o755 })
  repo.write('file', 'b\n')
  await tasks.commitChanges({ cwd, message: 'Quick', noVerify: false, autoStageAll: true })
  const push = tasks.pushRepository({ cwd, limit: 1 }).catch(String)
  await expect.poll(() => existsSync(pid) && readFileSync(pid, 'utf8')).toMatch(/\d\n/)
  await stopAtRemote({ place: cwd })
  expect(await push).toContain('It was stopped.')
  await expect.poll(() => isRunning(Number(readFileSync(pid, 'utf8')))).toBe(false)
})

test('a branch that is not checked out is pushed to the remote that has it', async () => {
  repo.commit('first')
  for (const name of ['origin', 'fork']) {
    repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, name))
    repo.git('remote', 'add', name, join(repo.folder, name))
  }
  repo.git('switch', '-q', '-c', 'sale')
  repo.git('push', '-q', '-u', 'fork', 'sale')
  const sha = repo.commit('second')
  repo.git('switch', '-q', 'main')
  await remoteChanges.publishBranch({ cwd, name: 'sale' })
  expect(repo.git('ls-remote', 'fork', 'sale')).toContain(sha)
  expect(repo.git('ls-remote', 'origin')).toBe('')
  repo.git('branch', '-f', 'sale', repo.commit('another'))
  repo.git('push', '-q', 'fork', 'main:refs/heads/other')
  repo.git('branch', '-q', 'other', sha)
  repo.git('branch', '-q', '-u', 'fork/other', 'other')
  await expect(remoteChanges.publishBranch({ cwd, name: 'other' })).rejects.toThrow('Check it out and pull')
  await expect(remoteChanges.publishBranch({ cwd, name: 'sale' })).rejects.toThrow(' fork sale”')
})

test("pushing to a fork keeps the upstream, and never suggests overwriting others' commits", async () => {
  for (const name of ['origin', 'fork']) {
    repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, name))
    repo.git('remote', 'add', name, join(repo.folder, name))
  }
  const first = repo.commit('first')
  repo.git('push', '-q', '-u', 'origin', 'main')
  repo.git('config', 'remote.pushDefault', 'fork')
  const sha = repo.commit('second')
  repo.git('switch', '-q', '-c', 'other', first)
  await remoteChanges.publishBranch({ cwd, name: 'main' })
  expect(repo.git('ls-remote', 'fork', 'main')).toContain(sha)
  expect(repo.git('config', 'branch.main.remote').trim()).toBe('origin')
  repo.git('reset', '-q', '--hard', sha)
  repo.commit('of others')
  repo.git('push', '-q', 'fork', 'other:main')
  // A pull brings the commits of "origin", so it would lead to the same refusal again.
  const refused = remoteChanges.publishBranch({ cwd, name: 'main' })
  await expect(refused).rejects.toThrow('check it out and run in a terminal: git pull --no-rebase fork main')
  repo.git('switch', '-q', '-c', 'new', first)
  repo.commit('new here')
  repo.git('push', '-q', 'fork', 'other:new')
  const taken = await remoteChanges.pushRepository({ cwd, limit: 1 }).catch((error: unknown) => error)
  const message = expect.stringContaining('give new another name')
  expect(taken).toMatchObject({ message, reason: 'needsTerminal' })
})

test("a push to somebody's fork that has other commits leads to the pull request, as nothing can be pulled from there", async () => {
  const fork = join(repo.folder, 'fork')
  repo.git('init', '-q', '--bare', '-b', 'develop', fork)
  repo.commit('first')
  repo.git('push', '-q', fork, 'main:refs/heads/develop')
  repo.commit('theirs')
  repo.git('push', '-q', fork, 'main:refs/heads/develop')
  repo.git('reset', '-q', '--hard', 'HEAD^')
  repo.commit('ours')
  for (const [key, value] of Object.entries({ remote: fork, pushRemote: fork, merge: 'refs/heads/develop' }))
    repo.git('config', `branch.main.${key}`, value)
  await expect(remoteChanges.publishBranch({ cwd, name: 'main' })).rejects.toThrow('Open it here')
})

test('a sync tells that nothing was pushed if the remote had the commit already, squashed with another', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  repo.git('push', '-qu', 'origin', 'main')
  repo.write('notes.md', 'notes')
  repo.write('rules.md', 'rules')
  repo.git('add', '.')
  const squashed = repo.git('commit-tree', repo.git('write-tree').trim(), '-p', 'HEAD', '-m', 'both').trim()
  repo.git('push', '-q', 'origin', `${squashed}:main`)
  repo.git('rm', '-qf', 'rules.md')
  repo.git('commit', '-qm', 'notes')
  repo.git('config', 'pull.rebase', 'true')
  expect(await remoteChanges.syncRepository({ cwd, limit: 5 })).toMatchObject({
    pushed: 0,
    summary: { ahead: 0, behind: 0 },
  })
})

test('publishes, syncs and checks out branches, and deletes none with unmerged commits unasked', async () => {
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', '-b', 'main', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.commit('first')
  const request = { cwd, limit: 5 }
  expect((await remoteChanges.pushRepository(request))!.summary).toMatchObject({
    upstream: 'origin/main',
    ahead: 0,
  })
  const branch = { cwd, startPoint: null, checkout: true }
  await expect(refChanges.createBranch({ ...branch, name: '--force' })).rejects.toThrow("can't be the name")
  await refChanges.createBranch({ ...branch, name: 'fix/one' })
  repo.commit('fix')
  await remoteChanges.publishBranch({ cwd, name: 'fix/one' })
  await gitChanges.checkoutReference({ ...request, name: 'refs/heads/main', kind: 'local' })
  repo.git('branch', '-q', '--unset-upstream', 'fix/one')
  expect(await refChanges.deleteBranch({ cwd, name: 'fix/one', force: false })).toMatchObject({
    status: 'notMerged',
  })
  repo.git('branch', '-q', 'fix/two', 'main')
  repo.git('switch', '-q', 'fix/two')
  repo.commit('only here')
  repo.git('switch', '-q', 'main')
  const { message } = await refChanges.deleteBranch({ cwd, name: 'fix/two', force: false })
  expect(message).toMatch(/^One commit is on no branch but fix\/two:\n\w+ only here$/)
  // The branch has commits that its upstream lacks, but a local branch contains them. So deleting it loses nothing.
  repo.git('switch', '-q', '-c', 'fix/three')
  await remoteChanges.publishBranch({ cwd, name: 'fix/three' })
  repo.commit('merged')
  repo.git('switch', '-q', 'main')
  repo.git('branch', '-q', 'merged', 'fix/three')
  expect(await refChanges.deleteBranch({ cwd, name: 'fix/three', force: false })).toMatchObject({
    status: 'deleted',
  })
  await refChanges.deleteBranch({ cwd, name: 'fix/one', force: true })
  const back = await gitChanges.checkoutReference({ ...request, name: 'origin/fix/one', kind: 'remote' })
  expect(back!.summary).toMatchObject({ branch: 'fix/one', upstream: 'origin/fix/one' })

  repo.git('clone', '-q', remote, join(repo.folder, 'clone'))
  const inClone = ['-C', join(repo.folder, 'clone'), '-c', 'user.name=O', '-c', 'user.email=o@o']
  await gitChanges.checkoutReference({ ...request, name: 'main', kind: 'local' })
  repo.git(...inClone, 'commit', '-q', '--allow-empty', '-m', 'elsewhere')
  repo.git(...inClone, 'push', '-q')
  repo.commit('here')
  expect((await remoteChanges.syncRepository(request))!.summary).toMatchObject({ ahead: 0, behind: 0 })
  expect(repo.git('log', '--format=%s')).toContain('elsewhere')
  repo.git('commit', '-q', '--amend', '-m', 'rewritten')
  // The push reports `takenBack` and not "pull first": a pull would bring back the commit from before the amend.
  await expect(remoteChanges.pushRepository(request)).rejects.toMatchObject({ reason: 'takenBack' })
  repo.git('reset', '-q', '--hard', 'origin/main')
  repo.git(...inClone, 'pull', '-q')
  repo.git(...inClone, 'commit', '-q', '--allow-empty', '-m', 'elsewhere again')
  repo.git(...inClone, 'push', '-q')
  repo.commit('here again')
  await expect(remoteChanges.pushRepository(request)).rejects.toMatchObject({ reason: 'pullFirst' })
  repo.git('fetch', '-q')
  await expect(remoteChanges.pushRepository(request)).rejects.toMatchObject({ reason: 'pullFirst' })
})

test("files can be staged while a remote doesn't answer, and a commit blocks only its own checkout", async () => {
  repo.write('file', 'x')
  repo.commit('first')
  repo.git('remote', 'add', 'origin', 'ssh://nowhere/repo')
  const waitFor = (file: string) => `until [ -e "${join(repo.folder, file)}" ]; do sleep 0.05; done`
  const release = (file: string) => writeFileSync(join(repo.folder, file), '')
  repo.git('config', 'core.sshCommand', `${waitFor('answer')}; false`)
  const tree = join(repo.folder, 'tree')
  repo.git('worktree', 'add', '-q', '-b', 'other', tree)
  const order: string[] = []
  const end = (name: string) => () => void order.push(name)
  const fetch = tasks.fetchRepository({ cwd, limit: 5 }).catch(end('fetch'))
  repo.write('.git/hooks/pre-commit', `#!/bin/sh\n${waitFor('checked')}\n`)
  chmodSync(join(cwd, '.git/hooks/pre-commit'), 0o755)
  writeFileSync(join(tree, 'new'), 'x')
  const request = { message: 'slow', noVerify: false, autoStageAll: true }
  const commit = tasks.commitChanges({ cwd: tree, ...request }).then(end('commit'))
  // Creating a tag has to wait neither for the fetch nor for the commit.
  await tasks.createTag({ cwd: tree, name: 'v1', sha: 'HEAD', message: null }).then(end('tag'))
  repo.write('file', 'y')
  await tasks.stagePath({ cwd, path: 'file' }).then(end('stage'))
  release('checked')
  await commit
  release('answer')
  await fetch
  expect(order).toEqual(['tag', 'stage', 'commit', 'fetch'])
})

test('a push to a fork counts what the fork lacked, and not what the upstream lacks', async () => {
  const [upstream, mine] = ['upstream', 'mine'].map(name => join(repo.folder, `${name}.git`)) as [
    string,
    string,
  ]
  repo.commit('first')
  for (const [name, path] of Object.entries({ upstream, mine })) {
    repo.git('init', '-q', '--bare', path)
    repo.git('remote', 'add', name, path)
    repo.git('push', '-q', name, 'main')
  }
  repo.git('config', 'remote.pushDefault', 'mine')
  repo.commit('second')
  repo.git('push', '-q', '-u', 'upstream', 'main')
  repo.commit('third')
  const request = { cwd, limit: 1 }
  expect(await remoteChanges.pushRepository(request)).toMatchObject({ pushed: 2, summary: { ahead: 1 } })
  expect(await remoteChanges.pushRepository(request)).toMatchObject({ pushed: 0, summary: { ahead: 1 } })
})

test('a push ends a fetch that nobody asked for', async () => {
  const remote = join(repo.folder, 'remote.git')
  repo.commit('first')
  repo.git('init', '-q', '--bare', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('remote', 'add', 'away', 'ssh://nowhere/repo')
  repo.git('config', 'remote.pushDefault', 'origin')
  repo.git('config', 'core.sshCommand', 'touch .git/calls; sleep 30; false')
  const fetch = remoteChanges.fetchRepository({ cwd, limit: 1, unasked: true })
  await expect.poll(() => existsSync(join(cwd, '.git/calls'))).toBe(true)
  await remoteChanges.pushRepository({ cwd, limit: 1 })
  expect((await fetch)!.summary).toMatchObject({ branch: 'main' })
  expect(repo.git('-C', remote, 'log', '--format=%s', 'main')).toBe('first\n')
})

test("a fetch deletes no tags, notes or branches that weren't pushed yet", async () => {
  repo.commit('first')
  const remote = join(repo.folder, 'remote')
  repo.git('init', '-q', '--bare', remote)
  for (const name of ['origin', 'fork']) repo.git('remote', 'add', name, remote)
  repo.git('config', 'fetch.prune', 'true')
  repo.git('config', 'fetch.pruneTags', 'true')
  repo.git('tag', '--annotate', 'v2', '--message', 'Second')
  repo.git('notes', 'add', '--message', 'Reviewed')
  repo.git('fetch', '-q', '.', 'main')
  const readRefs = () => repo.git('for-each-ref') + readFileSync(join(cwd, '.git', 'FETCH_HEAD'), 'utf8')
  const before = readRefs()
  for (const into of [
    'refs/remotes/origin/*:refs/remotes/origin/*',
    'refs/notes/*:refs/notes/*',
    'refs/*:refs/*',
  ]) {
    repo.git('config', '--add', 'remote.origin.fetch', `+${into}`)
    for (const unasked of [true, false]) await remoteChanges.fetchRepository({ cwd, limit: 1, unasked })
    expect(readRefs()).toBe(before)
  }
})

test.each([
  ['in a usual clone', null],
  ['where notes are fetched as well', '+refs/notes/*:refs/notes/*'],
  ['where local branches are fetched as well', '+refs/heads/*:refs/heads/*'],
])('a fetch that nobody asked for brings new commits and tags, %s', async (_, into) => {
  repo.commit('first')
  const remote = join(repo.folder, 'remote')
  const there = (...args: string[]) => repo.git('-C', remote, ...args)
  repo.git('branch', 'done')
  repo.git('clone', '-q', '--bare', cwd, remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('fetch', '-q')
  if (into) repo.git('config', '--add', 'remote.origin.fetch', into)
  repo.git('notes', 'add', '--message', 'Reviewed')
  const own = repo.git('for-each-ref', 'refs/heads', 'refs/notes')
  const tip = repo.git('commit-tree', '-p', 'main', '-m', 'Theirs', 'main^{tree}').trim()
  repo.git('push', '-q', remote, `${tip}:refs/heads/main`)
  there('tag', 'v1', 'main')
  there('branch', '-D', 'done')
  await remoteChanges.fetchRepository({ cwd, limit: 1, unasked: true })
  expect(repo.git('for-each-ref', '--format=%(refname) %(objectname)', 'refs/remotes', 'refs/tags')).toBe(
    `refs/remotes/origin/main ${tip}\nrefs/tags/v1 ${tip}\n`,
  )
  expect(repo.git('for-each-ref', 'refs/heads', 'refs/notes')).toBe(own)
})

test.each([
  ['fetch', remoteChanges.fetchRepository],
  ['pull', remoteChanges.pullRepository],
  ['sync', remoteChanges.syncRepository],
])(
  'a %s forgets branches that were deleted at the remote, also where all tags are fetched',
  async (_, run) => {
    repo.commit('first')
    const remote = join(repo.folder, 'remote')
    repo.git('branch', 'done')
    repo.git('clone', '-q', '--bare', cwd, remote)
    repo.git('remote', 'add', 'origin', remote)
    repo.git('config', '--add', 'remote.origin.fetch', '+refs/tags/*:refs/tags/*')
    repo.git('fetch', '-q')
    repo.git('branch', '--set-upstream-to', 'origin/main')
    // Git can't store the new branch as long as the deleted one is there.
    repo.git('-C', remote, 'branch', '-m', 'done', 'done/again')
    repo.git('-C', remote, 'tag', 'v1', 'main')
    await run({ cwd, limit: 1 })
    expect(repo.git('for-each-ref', '--format=%(refname)', 'refs/remotes', 'refs/tags')).toBe(
      'refs/remotes/origin/done/again\nrefs/remotes/origin/main\nrefs/tags/v1\n',
    )
  },
)

test.each([
  ['pull', remoteChanges.pullRepository],
  ['sync', remoteChanges.syncRepository],
])(
  'after a merge that deleted the branch at the remote, a %s says so and publishes nothing',
  async (_, run) => {
    repo.commit('first')
    const remote = join(repo.folder, 'remote')
    repo.git('init', '-q', '--bare', remote)
    repo.git('remote', 'add', 'origin', remote)
    repo.git('switch', '-q', '-c', 'fix')
    repo.git('push', '-q', '-u', 'origin', 'fix')
    repo.git('-C', remote, 'update-ref', '-d', 'refs/heads/fix')
    repo.commit('later')
    // The first request finds that out, and the second one knows it.
    for (let i = 0; i < 2; i++)
      await expect(run({ cwd, limit: 1 })).rejects.toThrow("origin/fix doesn't exist at the remote")
    expect(repo.git('-C', remote, 'for-each-ref')).toBe('')
    const { summary } = (await remoteChanges.fetchRepository({ cwd, limit: 1 }))!
    expect(summary).toMatchObject({ branch: 'fix', upstream: null })
    // A colleague pushes the branch again.
    repo.git('push', '-q', remote, 'fix')
    await run({ cwd, limit: 1 })
  },
)

test('a fetch asks the same remotes as git, which lets the last setting count', async () => {
  repo.commit('first')
  for (const name of ['asked', 'skipped']) repo.git('remote', 'add', name, cwd)
  for (const [name, value] of [
    ['asked', 'true'],
    ['asked', 'false'],
    ['skipped', 'yes'],
  ])
    repo.git('config', '--add', `remote.${name}.skipFetchAll`, value!)
  await remoteChanges.fetchRepository({ cwd, limit: 1 })
  expect(repo.git('for-each-ref', '--format=%(refname)', 'refs/remotes')).toBe('refs/remotes/asked/main\n')
})

test.each([
  ['pull.ff', 'only', null],
  ['pull.rebase', 'true', 1],
  ['branch.main.rebase', 'merges', 1],
  ['pull.ff', 'true', 2],
])(
  'a pull and a sync follow the setting %s=%s, whatever other remotes do',
  async (setting, value, parents) => {
    repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, 'origin'))
    repo.git('remote', 'add', 'gone', join(repo.folder, 'gone'))
    repo.git('remote', 'add', 'origin', join(repo.folder, 'origin'))
    repo.commit('first')
    repo.git('push', '-q', '-u', 'origin', 'main')
    repo.git('config', setting, value)
    const theirs = join(repo.folder, 'theirs')
    repo.git('clone', '-q', join(repo.folder, 'origin'), theirs)
    for (const run of [remoteChanges.pullRepository, remoteChanges.syncRepository]) {
      repo.git(
        '-C',
        theirs,
        '-c',
        'user.name=Zoë',
        '-c',
        'user.email=z@z',
        'commit',
        '-q',
        '--allow-empty',
        '-m',
        'theirs',
      )
      repo.git('-C', theirs, 'push', '-q')
      const mine = repo.commit('mine')
      const refused = run({ cwd, limit: 5 }).then(
        () => undefined,
        ({ reason }) => reason,
      )
      expect(await refused).toBe(parents ? undefined : 'onlyForward')
      const [head, ...of] = repo.git('log', '-1', '--format=%H %P').trim().split(' ')
      expect(parents ? of.length : head).toBe(parents ?? mine)
      repo.git('-C', theirs, 'pull', '-q', '--no-rebase')
    }
  },
)

test.each(['true', 'merges'])(
  'a pull with pull.rebase=%s spares an ignored file that an earlier commit here had',
  async value => {
    repo.git('init', '-q', '--bare', '-b', 'main', join(repo.folder, 'origin'))
    repo.git('remote', 'add', 'origin', join(repo.folder, 'origin'))
    repo.write('.gitignore', 'keys')
    repo.commit('first')
    repo.git('push', '-q', '-u', 'origin', 'main')
    const theirs = repo.git('commit-tree', '-p', 'main', '-m', 'theirs', 'main^{tree}').trim()
    repo.git('push', '-q', 'origin', `${theirs}:main`)
    repo.write('keys', 'example')
    repo.git('add', '--force', 'keys')
    repo.commit('by mistake')
    repo.git('rm', '-q', 'keys')
    repo.commit('taken out')
    repo.write('keys', 'the only copy')
    repo.git('config', 'pull.rebase', value)
    await expect(remoteChanges.pullRepository({ cwd, limit: 1 })).rejects.toThrow('keys')
    expect(readFileSync(join(cwd, 'keys'), 'utf8')).toBe('the only copy')
  },
)

test('a branch made in a clone of a single branch is published, pulled and synced like others', async () => {
  repo.commit('first')
  const shallow = join(repo.folder, 'shallow')
  const remote = join(repo.folder, 'remote')
  repo.git('clone', '-q', '--bare', cwd, remote)
  repo.git('clone', '-q', '--depth=1', `file://${remote}`, shallow)
  repo.trust(shallow)
  const inClone = (...args: string[]) => repo.git('-C', shallow, ...args)
  for (const name of ['user.name', 'user.email']) inClone('config', name, 'test')
  inClone('switch', '-q', '-c', 'sale')
  // The first branch was pushed in a terminal, where git has noted what it follows.
  inClone('push', '-q', '-u', 'origin', 'sale')
  await remoteChanges.pushRepository({ cwd: shallow, limit: 1 })
  const upstream = async () => (await tasks.readRepoSnapshot({ cwd: shallow, limit: 1 }))?.summary.upstream
  expect(await upstream()).toBe('origin/sale')
  repo.git('push', '-q', remote, `${repo.commit('second')}:refs/heads/sale`)
  await remoteChanges.syncRepository({ cwd: shallow, limit: 1 })
  expect(inClone('log', '-1', '--format=%s')).toBe('second\n')
  inClone('switch', '-q', '-c', 'new')
  await remoteChanges.publishBranch({ cwd: shallow, name: 'new' })
  expect(await upstream()).toBe('origin/new')
})
