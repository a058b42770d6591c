import { expect, test } from 'vitest'
import { WOULD_CONFLICT } from '@shared/errors.ts'
import { LOCAL_ENV_ID, worktreeEnvId } from '@shared/project-envs.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

const merge = { kind: 'merge', conflictedPaths: ['a', 'b'] }
const change = { path: 'a', unstagedKind: 'modified' }
test.each([
  ['commits what a merge would have committed first', [change], null, ['commit', 'merge']],
  ['only merges where all is committed', [], null, ['merge']],
  ['leaves a merge that has begun as it is', [change], merge, []],
])('to settle conflicts in a worktree it %s', async (_, unstaged, operation, expected) => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const path = '/trees/login'
  store.state.git.linkedWorktrees['id:/shop'] = [{ path, branch: 'login' }] as never
  const done: string[] = []
  Object.assign(backend.answers, {
    get_git_worktree: () => ({ staged: [], unstaged, summary: { branch: 'login', operation } }),
    commit_git_changes: ({ cwd, message }: Record<string, string>) =>
      cwd === path && message === 'task#1: Log in' && done.push('commit'),
    merge_git_branch: ({ cwd, name }: Record<string, string>) =>
      cwd === path && name === 'main' && done.push('merge') && { status: 'conflicts', operation: merge },
  })
  const { settleRefusal } = await import('./settle-refusal.ts')
  const place = { projectId: 'id:/shop', envId: worktreeEnvId(path) }
  const message = 'Merge task#1: Log in'
  const { open } = settleRefusal(`${WOULD_CONFLICT} a.`, { ...place, target: 'main', message })
  // Who sees no conflict yet presses again.
  await Promise.all([open(store), open(store)])
  expect(done).toEqual(expected)
  expect(store.state.git.conflictEditor.path).toBe(operation && 'a')
})

test.each([
  [
    'Uncommitted changes are in the way: a. Commit or stash them first where main is checked out, in /shop.',
    LOCAL_ENV_ID,
  ],
  [
    'Some changes of the worktree are still not committed. Commit or discard them first.',
    worktreeEnvId('/trees/login'),
  ],
])('leads to where the changes in the way can be committed: %s', async (refusal, envId) => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  store.state.git.linkedWorktrees['id:/shop'] = [
    { path: '/trees/login', folder: '/trees/login', branch: 'login' },
  ] as never
  const { settleRefusal } = await import('./settle-refusal.ts')
  const place = { projectId: 'id:/shop', envId: worktreeEnvId('/trees/login') }
  await settleRefusal(refusal, { ...place, target: 'main', message: '' }).open(store)
  expect(store.getPaneEnvLocation(store.state.activeTabId, store.activePaneId.value!)?.envId).toBe(envId)
})
