import type { AiAttachment } from '@shared/ai/prompt-records.ts'
import { isPlainRecord } from '@shared/value-coercers.ts'
import { reactive, type Reactive, shallowRef, type ShallowRef } from 'vue'
import { newThreadDefaults, type RailThreadRequest, type RailThreadSettings } from './rail-thread-creation.ts'

export interface RailDraft {
  text: string
  document?: unknown
}
const keyOf = (space: string | null) => `velmora:ai-rail-draft:${JSON.stringify(space)}`

// Loads the unsent text for the assistant. If the browser can't store it, it is lost when the page reloads.
export function loadRailDraft(space: string | null): RailDraft {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(keyOf(space)) ?? '""')
    if (typeof stored === 'string') return { text: stored }
    if (isPlainRecord(stored) && typeof stored.text === 'string')
      return { text: stored.text, document: stored.document }
  } catch {}
  return { text: '' }
}
/** Stores the unsent text for the assistant. Null deletes it. */
export function saveRailDraft(space: string | null, draft: RailDraft | null): void {
  try {
    if (draft) localStorage.setItem(keyOf(space), JSON.stringify(draft))
    else localStorage.removeItem(keyOf(space))
  } catch {}
}

/** Parts of a draft besides its text. They last until the page reloads, as files are too large for local storage. */
export interface RailDraftParts {
  attachments: ShallowRef<AiAttachment[]>
  /** The agent that the user has chosen. Null for the default agent. */
  agent: ShallowRef<RailThreadRequest['agent'] | null>
  settings: Reactive<RailThreadSettings>
  reset: () => void
}
const partsBySpace = new Map<string | null, RailDraftParts>()
export function useRailDraftParts(space: string | null): RailDraftParts {
  const known = partsBySpace.get(space)
  if (known) return known
  const parts: RailDraftParts = {
    attachments: shallowRef([]),
    agent: shallowRef(null),
    settings: reactive(newThreadDefaults()),
    reset() {
      parts.attachments.value = []
      parts.agent.value = null
      Object.assign(parts.settings, newThreadDefaults())
    },
  }
  partsBySpace.set(space, parts)
  return parts
}
