import type { ReviewThread } from '@shared/pull-requests/reviews.ts'
import { type ComputedRef, inject, type InjectionKey, provide } from 'vue'
import type { PullRequestCommentActions } from '../Threads/usePullRequestCommentActions.ts'
import type { PullRequestReview } from './usePullRequestReview.ts'

/** What every card of a review needs, between the lines of the diff as in the list. */
export interface ReviewSurface {
  review: PullRequestReview
  comments: PullRequestCommentActions
  viewerLogin: ComputedRef<string | null>
  /** The viewer wrote it, and may only comment. */
  isOwn: ComputedRef<boolean>
  /** Such as "Merged already", by somebody else perhaps while the review is written. */
  ending: ComputedRef<string | null>
  /** The diff's commit is known. */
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
