import type { AppDataChange } from '@shared/contract/workspace.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export const isRecords = (value: unknown): value is AppDataChange =>
  isPlainRecord(value) && Array.isArray(value.projects) && Array.isArray(value.automations)

/** The changes in a response that other pages must know too; null if there are none. */
export function changeForOthers(command: string, answer: unknown): AppDataChange | null {
  // This response contains all records, not changes.
  if (command === 'get_app_state' || !isPlainRecord(answer)) return null
  const found = isRecords(answer) ? answer : Object.values(answer).find(isRecords)
  if (!found) return null
  // Each page keeps its own state of dashboards, and saves them as it shows them.
  const { dashboards: _, order: { dashboards: __, ...order } = {}, ...change } = found
  const isSame = Object.values(change).every(part => Array.isArray(part) && !part.length)
  return isSame && !Object.keys(order).length ? null : { ...change, dashboards: [], order }
}
