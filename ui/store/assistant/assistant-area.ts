import type { StoreArea } from '../app/store-area.ts'
import { lateArea } from '../late-area.ts'

/** The assistant over the workspace. */
export interface AssistantOperations {}

export function createAssistantArea(): StoreArea<AssistantOperations> {
  return { operations: {} }
}

export const useAssistant = lateArea(createAssistantArea)
