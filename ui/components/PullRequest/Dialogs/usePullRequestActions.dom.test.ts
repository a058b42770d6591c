/*
 * Runs merge and enableAutoMerge against a fake backend and records the question that each one
 * asks. The mocked overlay calls the dialog's confirmAction as soon as it is opened, so no dialog
 * has to be rendered. The presenter notes the title and label, then answers no.
 */
import { expect, test, vi } from 'vitest'
import { createApp } from 'vue'
import type { PullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

/** Replaces dialogs: each is submitted at once, and closes without a result. */
vi.mock('@nuxt/ui/composables', async load => ({
  ...(await load<object>()),
  useOverlay: () => ({
    create: () => ({
      open: ({ confirmAction }: { confirmAction: (request: object) => Promise<boolean> }) => ({
        result: confirmAction({ deleteBranch: false }).then(() => null),
      }),
    }),
  }),
}))

test('enabling auto-merge asks about that, not about a merge now', async () => {
  const backend = new FakeBackend()
  backend.addProject('/shop')
  // Both actions get this same mergeConfirmation from the backend. Auto-merge must not show it,
  // but build its own title from the pull request id.
  const question = { title: 'Merge pull request #4?', confirmLabel: 'Merge' }
  Object.assign(backend.answers, {
    get_pull_request_actions: () => ({
      canMerge: true,
      canEnableAutoMerge: true,
      mergeMethods: ['merge'],
      mergeConfirmation: question,
    }),
    get_pull_request: () => ({ summary: { number: 4 }, baseRef: 'main', headRef: 'fix' }),
    get_pull_request_commits: () => [],
    list_git_branches: () => [],
  })
  const store = await backend.openPage()
  await store.init()
  const { installToastQueue } = await import('@/platform/toast-queue.ts')
  installToastQueue(createApp({}))
  const { setConfirmationPresenter } = await import('@/store/app/confirmation.ts')
  const asked: (string | undefined)[][] = []
  setConfirmationPresenter(({ confirmLabel, title }) => {
    asked.push([title, confirmLabel])
    return Promise.resolve(false)
  })
  const { usePullRequestActions } = await import('./usePullRequestActions.ts')
  const actions = usePullRequestActions()
  const pullId = 'acme/shop#4' as PullRequestId
  // The mocked dialog resolves to null whatever the answer was, so both actions end before they
  // send a request. Only the recorded questions matter here.
  await actions.merge('id:/shop', pullId)
  await actions.enableAutoMerge('id:/shop', pullId)
  expect(asked).toEqual([
    ['Merge pull request #4?', 'Merge'],
    ['Enable auto-merge for pull request #4?', 'Enable auto-merge'],
  ])
})
