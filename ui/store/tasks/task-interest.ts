import { updateBackendInterest } from '@/platform/backend-bridge.ts'

const counts = new Map<string, number>()

/** The projects whose tasks something on the page shows. */
export function listTaskInterestProjects(): string[] {
  return [...counts.keys()].toSorted()
}
let told: Promise<void> = Promise.resolve()
export function syncTaskInterest(): void {
  told = updateBackendInterest('tasks:changed', { projectIds: listTaskInterestProjects() })
}
/** What is read before the backend knows what to tell may lack a change that nobody will ever tell. */
export const whenTaskInterestIsTold = (): Promise<void> => told
function count(projectId: string, change: 1 | -1): void {
  const before = counts.get(projectId) ?? 0
  if (before + change) counts.set(projectId, before + change)
  else counts.delete(projectId)
  if (!before || !counts.has(projectId)) syncTaskInterest()
}
/** Wants to hear of a project's tasks until the answer is called. */
export function registerTaskInterest(projectId: string): () => void {
  let isReleased = false
  count(projectId, 1)
  return () => {
    if (!isReleased) count(projectId, -1)
    isReleased = true
  }
}
