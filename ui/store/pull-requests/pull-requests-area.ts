import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'

/** Pull requests and their reviews. */
export interface PullRequestsOperations {}

export function createPullRequestsArea(): StoreArea<PullRequestsOperations> {
  return { operations: {} }
}

export const usePullRequests = lateArea(createPullRequestsArea)
