import { type ShallowRef, shallowRef } from 'vue'
import {
  normalizePromptHistory,
  type PromptHistoryEntry,
  appendPromptHistory,
} from '@/model/assistant/prompt-history.ts'

const KEY = 'velmora:appAiPromptHistory'

/** An empty one where nothing can be read. */
export function loadPromptHistory(): PromptHistoryEntry[] {
  try {
    return normalizePromptHistory(JSON.parse(localStorage.getItem(KEY) ?? '[]'))
  } catch {
    return []
  }
}

let entries: ShallowRef<readonly PromptHistoryEntry[]> | undefined
/** What the assistant was asked before, in whatever thread; the latest last. */
export function useAppAiPromptHistory(): {
  entries: Readonly<ShallowRef<readonly PromptHistoryEntry[]>>
  append: (entry: PromptHistoryEntry) => void
} {
  const known = (entries ??= shallowRef(loadPromptHistory()))
  return {
    entries: known,
    append(entry) {
      known.value = appendPromptHistory(known.value, entry)
      try {
        localStorage.setItem(KEY, JSON.stringify(known.value))
      } catch {
        // It is remembered as long as the page lives.
      }
    },
  }
}
