import type { StoreArea } from '../app/store-area.ts'

/** Pull requests and their reviews. */
export interface PullRequestsOperations {}

export function createPullRequestsArea(): StoreArea<PullRequestsOperations> {
  return { operations: {} }
}
