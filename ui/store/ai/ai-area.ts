import type { StoreArea } from '../app/store-area.ts'

/** Threads with AI agents. */
export interface AiOperations {}

export function createAiArea(): StoreArea<AiOperations> {
  return { operations: {} }
}
