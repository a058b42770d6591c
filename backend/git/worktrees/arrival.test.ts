import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestRepository } from '../test-repository.ts'
import { findArrival, findArrivedAt, hasArrived, noteArrived } from './arrival.ts'

let repo: TestRepository
let cwd: string
beforeEach(() => {
  repo = new TestRepository()
  cwd = repo.cwd
  repo.write('file', 'a\nb\nc\n')
  repo.commit('first')
  repo.git('switch', '-qc', 'work')
})
afterEach(() => repo.remove())

const change = (text: string, message = text) => {
  writeFileSync(join(cwd, 'file'), text)
  return repo.commit(message)
}
const ask = (head: string) => hasArrived({ cwd, head, target: 'main' })
const squash = () => {
  repo.git('merge', '-q', '--squash', 'work')
  repo.commit('squashed')
}
const rebase = () => void repo.git('cherry-pick', 'main..work')
/** Merges at a remote. The local branch doesn't have that merge yet. */
const atRemote = (merge: () => void) => () => {
  merge()
  repo.git('update-ref', 'refs/remotes/origin/main', 'main')
  repo.git('reset', '-q', '--hard', 'HEAD~2')
}

test.each([
  ['a merge', () => void repo.git('merge', '-q', '--no-ff', 'work')],
  ['a squash', squash],
  ['a rebase', rebase],
  ['a rebase at the remote', atRemote(rebase)],
])(
  "after %s commits stay merged when the same lines change, and later commits aren't merged",
  async (_, merge) => {
    change('a\nB\nc\n')
    const head = change('a\nBB\nc\n')
    repo.git('switch', '-q', 'main')
    repo.write('other', 'x\n')
    repo.commit('other')
    expect(await ask(head)).toBe(false)
    merge()
    expect(await ask(head)).toBe(true)
    change('a\nsomebody else\nc\n')
    expect(await ask(head)).toBe(true)
    repo.git('switch', '-q', 'work')
    const later = change('a\nBBB\nc\n')
    expect(await findArrival({ cwd, head: later, target: 'main' })).toMatchObject({
      left: [later],
      since: head,
    })
  },
)

test('a revert on the target branch counts, too, if it came there with a merge', async () => {
  const head = change('a\nB\nc\n')
  repo.git('switch', '-q', 'main')
  squash()
  repo.git('revert', '--no-edit', 'HEAD')
  repo.git('branch', 'theirs')
  repo.git('reset', '-q', '--hard', 'HEAD~2')
  repo.write('other', 'x\n')
  repo.commit('other')
  repo.git('merge', '-q', 'theirs')
  expect(await ask(head)).toBe(false)
})

test.each([
  ['a squash', squash, ['HEAD']],
  ['a rebase', rebase, ['HEAD', 'HEAD~1']],
])(
  'after %s commits are unmerged once they were reverted, until that is taken back',
  async (_, merge, made) => {
    change('a\nB\nc\n')
    const head = change('a\nBB\nc\n')
    repo.git('switch', '-q', 'main')
    repo.write('other', 'x\n')
    repo.commit('other')
    merge()
    expect(await ask(head)).toBe(true)
    const revert = () => {
      repo.git('revert', '--no-edit', ...made)
      return ask(head)
    }
    expect([await revert(), await revert()]).toEqual([false, true])
    change('a\nsomebody else\nc\n')
    expect(await ask(head)).toBe(true)
  },
)

test('a squash merge is recognized even if the same lines have changed before the first check', async () => {
  change('a\nB\nc\n')
  const head = change('a\nBB\nc\n')
  repo.git('switch', '-q', 'main')
  squash()
  change('a\nsomebody else\nc\n')
  expect(await ask(head)).toBe(true)
})

test.each([
  ['a squash', squash],
  ['a rebase', rebase],
])('a commit that only changes the indentation after %s counts as unmerged', async (_, merge) => {
  const head = change('a\nif b:\n  b()\nc\n')
  repo.git('switch', '-q', 'main')
  repo.write('other', 'x\n')
  repo.commit('other')
  merge()
  expect(await ask(head)).toBe(true)
  repo.git('switch', '-q', 'work')
  const indented = change('a\nif b:\n  b()\n  c\n')
  const back = change('a\nif b:\n    b()\nc\n')
  expect(await ask(indented)).toBe(false)
  expect(await ask(back)).toBe(false)
  repo.git('commit', '-q', '--amend', '-m', 'in one')
  repo.git('reset', '-q', '--soft', 'main~2')
  expect(await ask(repo.commit('in one'))).toBe(false)
})

test('commits are unmerged again after the target branch was reset to before their merge or squash', async () => {
  const head = change('a\nB\nc\n')
  repo.git('switch', '-q', 'main')
  squash()
  expect(await ask(head)).toBe(true)
  repo.git('reset', '-q', '--hard', 'HEAD~1')
  expect(await ask(head)).toBe(false)
})

test('commits count as merged once a forge has merged their pull request, even before a fetch', async () => {
  const head = change('a\nB\nc\n')
  const last = change('a\nBB\nc\n')
  await noteArrived({ cwd, head: last, branch: 'main' })
  expect(await Promise.all([ask(head), ask(last)])).toEqual([true, true])
  expect(await findArrivedAt({ cwd, head: last, target: 'main' })).toBeNull()
  repo.git('switch', '-q', 'main')
  squash()
  const squashed = repo.git('rev-parse', 'main').trim()
  repo.git('update-ref', 'refs/remotes/origin/main', 'main')
  repo.git('reset', '-q', '--hard', 'HEAD~1')
  expect(await findArrivedAt({ cwd, head: last, target: 'main' })).toBe(squashed)
})

test('commits that were only pushed count as unmerged, even if the remote has the name of the target branch', async () => {
  const head = change('a\nB\nc\n')
  repo.git('update-ref', 'refs/remotes/main/work', head)
  expect(await ask(head)).toBe(false)
  repo.git('update-ref', 'refs/remotes/main/main', head)
  expect(await ask(head)).toBe(true)
})

test('the check for merged commits throws if git fails', async () => {
  await expect(ask('1'.repeat(40))).rejects.toThrow('bad object')
  repo.write('.git/HEAD', 'nothing')
  await expect(ask('main')).rejects.toThrow('not a git repository')
})

test.each([
  ['a picture', () => repo.write('picture', new Uint8Array([0, 1, 2, 3]))],
  ['an empty file', () => repo.write('picture', '')],
])('%s is unmerged once its squash was reverted', async (_, make) => {
  make()
  const head = repo.commit('picture')
  repo.git('switch', '-q', 'main')
  repo.write('other', 'x\n')
  repo.commit('other')
  squash()
  expect(await ask(head)).toBe(true)
  repo.git('revert', '--no-edit', 'HEAD')
  expect(await ask(head)).toBe(false)
})

test('a clone that has left out files asks the remote once for all that is compared', async () => {
  const head = change('a\nB\nc\n')
  repo.git('switch', '-q', 'main')
  for (const text of ['a\nb\nc\nd\n', 'a\nb\nc\nd\ne\n', 'a\nb\nc\nd\nf\n']) change(text)
  repo.git('config', 'uploadpack.allowFilter', 'true')
  const [clone, trace] = ['clone', 'trace'].map(name => join(repo.folder, name)) as [string, string]
  repo.git('clone', '-q', '--filter=blob:none', `file://${cwd}`, clone)
  repo.trust(clone)
  vi.stubEnv('GIT_TRACE2_EVENT', trace)
  expect((await findArrival({ cwd: clone, head, target: 'main' })).left).toEqual([head])
  vi.unstubAllEnvs()
  expect(readFileSync(trace, 'utf8').match(/"event":"cmd_name".*"name":"fetch"/g)).toHaveLength(1)
})
