export type PlanStatus = 'pending' | 'in-progress' | 'done'

/** Agents spell the status differently. */
export function normalizePlanStatus(status: string): PlanStatus {
  const word = status.toLowerCase().replace(/[-_\s]/g, '')
  if (word === 'done' || word === 'completed') return 'done'
  return word === 'inprogress' ? 'in-progress' : 'pending'
}
