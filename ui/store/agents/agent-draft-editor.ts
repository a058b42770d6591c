import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { shallowReactive } from 'vue'
import { noteWordsAtRisk } from '../app/words-at-risk.ts'

export interface AgentDraftEditor {
  /** Id of the agent open in the editor; "new" for the draft. */
  editingAgentId: string | null
  newDraft: AgentDefinition | null
  /** Increases with each new draft. The editor watches it, because a new draft may have the same content as the last one. */
  draftVersion: number
  openDraft: (definition: AgentDefinition) => void
  /** Edits that couldn't be saved when their editor closed, by agent id. */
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
