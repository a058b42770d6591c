import { isPlainRecord } from '@shared/value-coercers.ts'

/** What was written for a new thread of the assistant and not sent, by project space. */
export interface RailDraft {
  text: string
  document?: unknown
}
const keyOf = (space: string | null) => `velmora:ai-rail-draft:${JSON.stringify(space)}`

// The page works on without its storage: it only forgets.
export function loadRailDraft(space: string | null): RailDraft {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(keyOf(space)) ?? '""')
    if (typeof stored === 'string') return { text: stored }
    if (isPlainRecord(stored) && typeof stored.text === 'string')
      return { text: stored.text, document: stored.document }
  } catch {}
  return { text: '' }
}
/** Null forgets it. */
export function saveRailDraft(space: string | null, draft: RailDraft | null): void {
  try {
    if (draft) localStorage.setItem(keyOf(space), JSON.stringify(draft))
    else localStorage.removeItem(keyOf(space))
  } catch {}
}
