import type { AppDataChange } from '@shared/contract/workspace.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export const isRecords = (value: unknown): value is AppDataChange =>
  isPlainRecord(value) && Array.isArray(value.projects) && Array.isArray(value.automations)

/** Finds changes in the answer to a command that other pages have to know, too. Null if there are none. */
export function changeForOthers(command: string, answer: unknown): AppDataChange | null {
  // This answer contains all data, and not only what has changed.
  if (command === 'get_app_state' || !isPlainRecord(answer)) return null
  const found = isRecords(answer) ? answer : Object.values(answer).find(isRecords)
  if (!found) return null
  // Dashboards are left out: each window has a layout of its own and saves it itself. This one would replace the layout that
  // another window shows.
  const { dashboards: _, order: { dashboards: __, ...order } = {}, ...change } = found
  const isSame = Object.values(change).every(part => Array.isArray(part) && !part.length)
  return isSame && !Object.keys(order).length ? null : { ...change, dashboards: [], order }
}
