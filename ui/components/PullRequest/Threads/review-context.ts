/*
 * Shares the open state of the comments and the active thread with descendant components through
 * injection.
 */
import type { ForgeItemId } from '@shared/pull-requests/item-id.ts'
import { computed, type ComputedRef, inject, type InjectionKey, provide, type Ref } from 'vue'

export interface ReviewContext {
  commentsOpen: Ref<boolean>
  activeThreadId: Ref<ForgeItemId | null>
}
const KEY: InjectionKey<ReviewContext> = Symbol('pull-request-review-context')

export function provideReviewContext(context: ReviewContext): void {
  provide(KEY, context)
}
export const useReviewContext = (): ReviewContext | null => inject(KEY, null)

export function useIsActiveThread(threadId: () => ForgeItemId | null): ComputedRef<boolean> {
  const context = useReviewContext()
  return computed(() => {
    const id = threadId()
    // The null check matters because with no active thread, null would equal null and an item
    // without a thread would count as active.
    return id !== null && context?.activeThreadId.value === id
  })
}
