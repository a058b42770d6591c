import { pullRequestId } from '@shared/pull-requests/pull-request-id.ts'
import type { PullRequestDetail } from '@shared/pull-requests/records.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'

const opened: unknown[] = []
const checkOut = vi.fn(() => Promise.resolve('wt:/work/pull-7'))
vi.mock('@/store/pull-requests/pull-request-envs.ts', () => ({
  ensurePullRequestEnv: checkOut,
  findPullRequestEnvId: () => null,
}))
vi.mock('@/store/workspace/routing/context-routing.ts', () => ({
  useContextRouting: () => ({ openAiPaneWith: (payload: unknown) => opened.push(payload) }),
}))
await new FakeBackend().openPage()
const { installToastQueue } = await import('@/platform/toast-queue.ts')
const { setConfirmationPresenter } = await import('@/store/app/confirmation.ts')
const { usePullRequestAiReview } = await import('./usePullRequestAiReview.ts')

test("the checkout is confirmed while the changes are still loading, and a second press doesn't open a second agent", async () => {
  let arrive = () => {}
  const loading = new Promise<void>(resolve => (arrive = resolve))
  const questions: string[] = []
  setConfirmationPresenter(({ title }) => Promise.resolve(questions.push(title) > 0))
  const summary = { number: 7, title: 'Pay by card', state: 'open', merged: false }
  let review: ReturnType<typeof usePullRequestAiReview>
  const View = defineComponent(() => {
    review = usePullRequestAiReview({
      place: () => ({
        pullId: pullRequestId({ repoFullName: 'ann/shop', number: 7 }),
        repoFullName: 'ann/shop',
        number: 7,
        projectId: 'p',
        cwd: '/shop',
        tabId: 't',
        paneId: 'n',
      }),
      pullRequest: () => ({ summary, body: '' }) as PullRequestDetail,
      files: () => [],
      omittedFileCount: () => 0,
      threads: () => [],
      threadsLoaded: () => true,
      loadFileText: () => Promise.resolve(null),
      ensureData: () => loading,
    })
    return () => h('i')
  })
  mount(View, { global: { plugins: [{ install: installToastQueue }] } })
  const presses = [1, 2].map(() => review.reviewWithAi())
  await expect.poll(() => checkOut).toHaveBeenCalledOnce()
  expect([questions, opened]).toEqual([['Check out pull request #7 first?'], []])
  arrive()
  await Promise.all(presses)
  expect(opened).toMatchObject([
    { promptText: expect.stringContaining('checked out in this working directory') },
  ])
  expect(questions).toHaveLength(1)
})
