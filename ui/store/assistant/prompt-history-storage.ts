import { type ShallowRef, shallowRef } from 'vue'
import {
  normalizePromptHistory,
  type PromptHistoryEntry,
  appendPromptHistory,
} from '@/model/assistant/prompt-history.ts'

const KEY = 'velmora:appAiPromptHistory'

export function loadPromptHistory(): PromptHistoryEntry[] {
  try {
    return normalizePromptHistory(JSON.parse(localStorage.getItem(KEY) ?? '[]'))
  } catch {
    return []
  }
}

let entries: ShallowRef<readonly PromptHistoryEntry[]> | undefined
/** The prompts that the user has sent to the assistant, from all its threads. The latest is last. */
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
        // If the browser can't store the entry, it is still kept until the page reloads.
      }
    },
  }
}
