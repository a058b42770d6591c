export type PlanStatus = 'pending' | 'in-progress' | 'done'

/** Converts a step's status to one of ours, because each agent spells it differently. */
export function normalizePlanStatus(status: string): PlanStatus {
  const word = status.toLowerCase().replace(/[-_\s]/g, '')
  if (word === 'done' || word === 'completed') return 'done'
  return word === 'inprogress' ? 'in-progress' : 'pending'
}
