import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { type ComputedRef, inject, type InjectionKey, provide } from 'vue'
import type { PullRequestCommentActions } from '../Threads/usePullRequestCommentActions.ts'
import type { PullRequestReview } from './usePullRequestReview.ts'

/** Provided data and actions for all comment cards of a review, in the diff and in the list. */
export interface ReviewSurface {
  review: PullRequestReview
  comments: PullRequestCommentActions
  viewerLogin: ComputedRef<string | null>
  isOwn: ComputedRef<boolean>
  /** Says that the pull request was merged or closed during the review, such as "Merged already". Otherwise null. */
  ending: ComputedRef<string | null>
  ready: ComputedRef<boolean>
  sendToAi: (thread: ReviewThread) => unknown
}
const KEY: InjectionKey<ReviewSurface> = Symbol('pull-request-review-surface')

export function provideReviewSurface(surface: ReviewSurface): void {
  provide(KEY, surface)
}
export function useReviewSurface(): ReviewSurface {
  const surface = inject(KEY, null)
  if (!surface) throw new Error('This belongs into a review.')
  return surface
}
