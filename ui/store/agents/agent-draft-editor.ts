import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { shallowReactive } from 'vue'
import { noteWordsAtRisk } from '../app/words-at-risk.ts'

export interface AgentDraftEditor {
  /** Id of the agent that is being edited. "new" stands for an agent that wasn't saved yet. */
  editingAgentId: string | null
  newDraft: AgentDefinition | null
  /** Increases with each new draft. The editor watches it, because a new draft may have the same content as the last one. */
  draftVersion: number
  openDraft: (definition: AgentDefinition) => void
  /** By agent id, the edits that couldn't be saved when the agent's editor was closed. */
  readonly unsaved: Map<string, UnsavedAgent>
}
export interface UnsavedAgent {
  draft: AgentDefinition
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

// The window warns before it closes if agents are unsaved. This covers agents whose editor is closed: an open editor reports its
// own.
noteWordsAtRisk(() => {
  const { editingAgentId, newDraft, unsaved } = editor
  const [left] = [...unsaved.values()].map(({ draft }) => draft)
  const written = left ?? (editingAgentId === 'new' ? newDraft : null)
  if (!written) return null
  const { description, instructions, name } = written
  return `${name}${description}${instructions}`.trim() ? name.trim() || 'New agent' : null
})

export function useAgentDraftEditor(): AgentDraftEditor {
  return editor
}
