import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'
import type { PullRequestsOperations } from './pull-request-operations.ts'

export function createPullRequestsArea(): StoreArea<PullRequestsOperations> {
  // Their code follows; nothing calls them yet.
  return { operations: {} as PullRequestsOperations }
}

export const usePullRequests = lateArea(createPullRequestsArea)
