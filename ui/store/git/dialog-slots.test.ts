import { expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { Toast } from '@/platform/toast-queue.ts'
import { FakeBackend } from '../app/fake-adapter.ts'

const toasts = shallowRef<Toast[]>([])
vi.mock('@/platform/toast-queue.ts', async original => {
  const actual = await original<typeof import('@/platform/toast-queue.ts')>()
  const queue = actual.createToastQueue(toasts)
  return { ...actual, useToastQueue: () => queue }
})

test("the tag dialog closes before the refresh and the push end, and a late answer doesn't close the next dialog", async () => {
  const backend = new FakeBackend()
  Object.assign(backend.answers, {
    create_git_tag: () => [],
    push_git_tag: () => [],
    get_git_repo_snapshot: () => null,
  })
  backend.addProject('/shop')
  const store = await backend.openPage()
  await store.init()
  const open = (sha: string) => store.openGitTagDialog('id:/shop', { sha, shortSha: sha })
  open('a1')
  const release = backend.hold('push_git_tag')
  const read = backend.hold('get_git_repo_snapshot')
  const submitted = store.submitGitTagDialog({ name: 'v1', push: true })
  await expect.poll(() => store.state.git.tagDialog.open).toBe(false)
  open('b2')
  read()
  await expect.poll(() => backend.countCalls('push_git_tag')).toBe(1)
  release()
  expect(await submitted).toEqual({ isPushed: true })
  expect(store.state.git.tagDialog).toMatchObject({ open: true, sha: 'b2' })
})

test('a hard reset asks again if files were edited or commits made while its question was open', async () => {
  const backend = new FakeBackend()
  let [contentKey, headSha] = ['read', 'known']
  const reset = { mode: 'hard', from: 'b2', to: 'a1', stagedSha: null, stashId: null }
  Object.assign(backend.answers, {
    get_git_worktree: () => ({
      staged: [],
      unstaged: [{ path: 'cart.ts', contentKey }],
      summary: { dirty: true, headSha },
    }),
    get_git_repo_snapshot: () => null,
    reset_git_branch: () => reset,
    undo_git_reset: () => null,
  })
  backend.addProject('/reset')
  const store = await backend.openPage()
  await store.init()
  store.openGitResetConfirm('id:/reset', { sha: 'a1', shortSha: 'a1', subject: 'First' })
  await expect.poll(() => store.state.git.resetConfirm.changes).toContain('read')
  contentKey = 'newer'
  expect(await store.submitGitResetConfirm({ stashFirst: false })).toBe(false)
  expect(store.state.git.resetConfirm.isNewer).toBe(true)
  expect(backend.countCalls('reset_git_branch')).toBe(0)
  headSha = 'newer'
  expect(await store.submitGitResetConfirm({ stashFirst: true })).toBe(false)
  expect(store.state.git.resetConfirm.isMoved).toBe(true)
  expect(backend.countCalls('reset_git_branch')).toBe(0)
  // The dialog now shows the new commit, so the next press resets the branch.
  expect(await store.submitGitResetConfirm({ stashFirst: false })).toBe(true)
  // The commits that the branch has left are in no list, so they can be brought back until the toast is closed.
  const [toast] = toasts.value
  expect(toast).toMatchObject({ title: 'Reset to a1', actions: [{ label: 'Undo' }] })
  const press = toast!.actions![0]!.onClick as () => void
  press()
  await expect
    .poll(() => backend.calls.find(([name]) => name === 'undo_git_reset'))
    .toMatchObject(['undo_git_reset', { cwd: '/reset', reset }])
})
