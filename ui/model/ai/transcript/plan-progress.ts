export type PlanStatus = 'pending' | 'in-progress' | 'done'

/** Agents write it as they like. */
export function normalizePlanStatus(status: string): PlanStatus {
  const word = status.toLowerCase().replace(/[-_\s]/g, '')
  if (word === 'done' || word === 'completed') return 'done'
  return word === 'inprogress' ? 'in-progress' : 'pending'
}
