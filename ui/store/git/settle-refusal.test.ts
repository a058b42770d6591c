import { expect, test } from 'vitest'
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
  const { open } = settleRefusal('wouldConflict', { ...place, target: 'main', message })
  // The second press comes before a conflict is shown.
  await Promise.all([open(store), open(store)])
  expect(done).toEqual(expected)
  expect(store.state.git.conflictEditor.path).toBe(operation && 'a')
})

test.each([
  ['unfinishedAtTarget', 'main', LOCAL_ENV_ID],
  ['unfinishedAtTarget', 'cart', worktreeEnvId('/trees/cart')],
  ['unfinished', 'main', worktreeEnvId('/trees/login')],
] as const)(
  'opens the checkout in which the blocking changes can be committed: %s, %s',
  async (reason, target, envId) => {
    const backend = new FakeBackend()
    backend.addProject('/shop')
    const store = await backend.openPage()
    await store.init()
    store.state.git.linkedWorktrees['id:/shop'] = ['login', 'cart'].map(branch => ({
      path: `/trees/${branch}`,
      folder: `/trees/${branch}`,
      branch,
    })) as never
    const { settleRefusal } = await import('./settle-refusal.ts')
    const place = { projectId: 'id:/shop', envId: worktreeEnvId('/trees/login') }
    await settleRefusal(reason, { ...place, target, message: '' }).open(store)
    expect(store.getPaneEnvLocation(store.state.activeTabId, store.activePaneId.value!)?.envId).toBe(envId)
  },
)
