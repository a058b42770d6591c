import { updateBackendInterest } from '@/platform/backend-bridge.ts'

const counts = new Map<string, number>()

function listTaskInterestProjects(): string[] {
  return [...counts.keys()].toSorted()
}
let told: Promise<void> = Promise.resolve()
export function syncTaskInterest(): void {
  told = updateBackendInterest('tasks:changed', { projectIds: listTaskInterestProjects() })
}
/**
 * Resolves once the backend knows for which projects this page needs events. Load tasks only afterwards, or changes in between
 * would be missed.
 */
export const whenTaskInterestIsTold = (): Promise<void> => told
function count(projectId: string, change: 1 | -1): void {
  const before = counts.get(projectId) ?? 0
  if (before + change) counts.set(projectId, before + change)
  else counts.delete(projectId)
  if (!before || !counts.has(projectId)) syncTaskInterest()
}
export function registerTaskInterest(projectId: string): () => void {
  let isReleased = false
  count(projectId, 1)
  return () => {
    if (!isReleased) count(projectId, -1)
    isReleased = true
  }
}
