import { computed, type ComputedRef } from 'vue'
import { subagentTitle } from '@/model/ai/runs/run-labels.ts'
import type { AiRunTreeEntry } from '@/model/ai/runs/run-tree.ts'
import { useAiPaneInteractions } from './ai-pane-interactions.ts'

export interface SubagentEntry {
  child: ComputedRef<AiRunTreeEntry | undefined>
  title: ComputedRef<string | undefined>
  /** Opens the subagent in the side panel. Returns false if it isn't listed there. */
  openSource: () => boolean
}

/** Finds the subagent with this session in the thread's side panel. */
export function useSubagentEntry(sessionId: () => string | undefined): SubagentEntry {
  const interactions = useAiPaneInteractions()
  const entries = computed(() =>
    interactions?.subagents.listed.value ? interactions.subagents.entries.value : [],
  )
  const index = computed(() => entries.value.findIndex(entry => entry.sessionId === sessionId()))
  const child = computed(() => entries.value[index.value])
  return {
    child,
    title: computed(() => child.value && subagentTitle(child.value, index.value + 1)),
    openSource() {
      if (!interactions || !child.value) return false
      const { selection } = interactions
      selection.select(child.value.sessionId)
      if (child.value.anchorTurnId) selection.openForTurn(child.value.anchorTurnId)
      else {
        selection.setScope('all')
        selection.setSidePaneOpen(true)
      }
      return true
    },
  }
}
