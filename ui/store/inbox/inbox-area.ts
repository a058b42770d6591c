import type { StoreArea } from '../app/store-area.ts'

/** What waits for the person. */
export interface InboxOperations {}

export function createInboxArea(): StoreArea<InboxOperations> {
  return { operations: {} }
}
