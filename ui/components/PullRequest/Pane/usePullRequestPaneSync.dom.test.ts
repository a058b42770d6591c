/*
 * Checks that the notice of a diverged checkout goes from no action to "resolve" once its changes
 * are committed. The test records a dirty checkout in the sync state, mounts an empty component
 * around usePullRequestPaneSync, changes the answer of the fake backend and then sends the
 * worktree notices by hand.
 */
import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const pull = pullRequestId({ repoFullName: 'ann/shop', number: 7 })
const backend = new FakeBackend()
backend.addProject('/shop')
backend.answers.watch_git_worktree = backend.answers.unwatch_git_worktree = () => null
const page = await backend.openPage()
await page.init()
/**
 * Imported dynamically, because static imports would be evaluated before the fake page is opened.
 */
const { installToastQueue } = await import('@/platform/toast-queue.ts')
const { handleGitWorktreeChanged } = await import('@/store/git/worktree-watch.ts')
const { usePullRequestCheckoutSyncState } = await import('@/store/pull-requests/checkout-sync.ts')
const { usePullRequestPaneSync } = await import('./usePullRequestPaneSync.ts')

test('a diverged checkout can be resolved as soon as its changes are committed', async () => {
  const checkout = {
    path: '/shop',
    kind: 'project',
    branch: 'figs',
    localAhead: 1,
    remoteAhead: 1,
    dirty: true,
    trackedDirty: true,
    push: 'upstream',
  } as const
  usePullRequestCheckoutSyncState().recordRead('id:/shop', pull, { checkouts: [checkout], headSha: 'a' })
  let sync!: ReturnType<typeof usePullRequestPaneSync>
  const Pane = defineComponent(() => {
    sync = usePullRequestPaneSync({
      projectId: () => 'id:/shop',
      pullId: () => pull,
      activeTab: () => 'comments',
      reloadOf: () => undefined,
      paneElement: () => null,
      focusActiveTab: () => {},
    })
    return () => null
  })
  mount(Pane, { global: { plugins: [{ install: installToastQueue }] } })
  const action = () => sync.notices.value[0]?.copy.action
  expect(action()).toBe('none')
  // The commit raises localAhead from 1 to 2 and clears both dirty flags. The branches still
  // diverge, as remoteAhead stays 1.
  const clean = { ...checkout, localAhead: 2, dirty: false, trackedDirty: false }
  backend.answers.get_git_pull_request_sync_status = () => ({ checkouts: [clean], headSha: 'a' })
  handleGitWorktreeChanged({ cwd: '/shop', refsChanged: false })
  // With refsChanged false, the pane returns before it asks the backend, so the count stays 0.
  expect(backend.countCalls('get_git_pull_request_sync_status')).toBe(0)
  handleGitWorktreeChanged({ cwd: '/shop', refsChanged: true })
  // The new read is asynchronous, so the action is polled.
  await expect.poll(action).toBe('resolve')
})
