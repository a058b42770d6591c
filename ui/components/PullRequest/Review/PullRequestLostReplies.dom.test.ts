/*
 * Checks that a reply draft appears as lost only when its thread is missing from a known list. The
 * test provides a minimal review surface with drafts for threads 1 and 2, then passes no list,
 * both threads and finally thread 2 alone.
 */
import type { ReviewThreadsResult } from '@shared/pull-requests/reviews.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import { FakeBackend } from '@/store/app/fake-adapter.ts'
import type { ReviewSurface } from './review-surface.ts'

await new FakeBackend().openPage()
const { provideReviewSurface } = await import('./review-surface.ts')
const { default: PullRequestLostReplies } = await import('./PullRequestLostReplies.vue')

test('a reply stays on the screen when somebody deletes its thread', async () => {
  const replyDrafts = ref(new Map<number, string>().set(1, 'Because of the old clients.').set(2, 'Why?'))
  const discardReply = vi.fn()
  const known = ref<Partial<ReviewThreadsResult> | null>(null)
  const Changes = defineComponent(() => {
    // Provided by a parent component, because inject looks at the ancestors of a component and not
    // at its own provided values.
    provideReviewSurface({ review: { actions: { discardReply, replyDrafts } } } as unknown as ReviewSurface)
    return () => h(PullRequestLostReplies, { known: known.value as ReviewThreadsResult })
  })
  const page = mount(Changes, { global: { stubs: { UButton: { template: '<button v-bind="$attrs" />' } } } })
  expect(page.text()).toBe('')
  const threads = [1, 2].map(id => ({ id })) as ReviewThreadsResult['threads']
  known.value = { threads, truncated: false }
  await page.vm.$nextTick()
  expect(page.text()).toBe('')
  // slice(1) drops thread 1 and keeps thread 2, so only the first draft may appear.
  known.value = { threads: threads.slice(1), truncated: false }
  await page.vm.$nextTick()
  expect(page.text()).toContain('Because of the old clients.')
  expect(page.text()).not.toContain('Why?')
})
