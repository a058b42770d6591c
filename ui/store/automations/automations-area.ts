import type { StoreArea } from '../app/store-area.ts'

/** Automations and their runs. */
export interface AutomationsOperations {}

export function createAutomationsArea(): StoreArea<AutomationsOperations> {
  return { operations: {} }
}
