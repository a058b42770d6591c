import type { AppDataChange } from '@shared/contract/workspace.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'

export const isRecords = (value: unknown): value is AppDataChange =>
  isPlainRecord(value) && Array.isArray(value.projects) && Array.isArray(value.automations)

/** What the answer to one page tells the others; null when nothing has changed for them. */
export function changeForOthers(command: string, answer: unknown): AppDataChange | null {
  // It reads them all.
  if (command === 'get_app_state' || !isPlainRecord(answer)) return null
  const found = isRecords(answer) ? answer : Object.values(answer).find(isRecords)
  if (!found) return null
  // Each page saves the dashboards that it shows as they stand there.
  const { dashboards: _, order: { dashboards: __, ...order } = {}, ...change } = found
  const isSame = Object.values(change).every(part => Array.isArray(part) && !part.length)
  return isSame && !Object.keys(order).length ? null : { ...change, dashboards: [], order }
}
