import type { StoreArea } from '../app/store-area.ts'

/** The agents that can be used, and their sign-ins. */
export interface AgentsOperations {}

export function createAgentsArea(): StoreArea<AgentsOperations> {
  return { operations: {} }
}
