import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { shallowReactive } from 'vue'
import { noteWordsAtRisk } from '../app/words-at-risk.ts'

export interface AgentDraftEditor {
  /** The agent that is open in the editor; "new" for the draft. */
  editingAgentId: string | null
  newDraft: AgentDefinition | null
  /** Grows with each draft, also one like the last. */
  draftVersion: number
  openDraft: (definition: AgentDefinition) => void
  /** What was written and couldn't be saved when its editor closed, by the agent's id. */
  readonly unsaved: Map<string, UnsavedAgent>
}
export interface UnsavedAgent {
  draft: AgentDefinition
  /** The record as it was last read or saved, as JSON. */
  baseline: string
}
const editor: AgentDraftEditor = shallowReactive<AgentDraftEditor>({
  editingAgentId: null,
  newDraft: null,
  draftVersion: 0,
  unsaved: new Map(),
  openDraft(definition) {
    editor.newDraft = JSON.parse(JSON.stringify(definition)) as AgentDefinition
    editor.draftVersion++
    editor.editingAgentId = 'new'
  },
})

// Those whose editor is closed; an open one tells of itself.
noteWordsAtRisk(() => {
  const { editingAgentId, newDraft, unsaved } = editor
  const [left] = [...unsaved.values()].map(({ draft }) => draft)
  const written = left ?? (editingAgentId === 'new' ? newDraft : null)
  if (!written) return null
  const { description, instructions, name } = written
  return `${name}${description}${instructions}`.trim() ? name.trim() || 'New agent' : null
})

/** Hands an agent to the editor in the settings. */
export function useAgentDraftEditor(): AgentDraftEditor {
  return editor
}
