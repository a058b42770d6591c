/*
 * Holds the actions of the agents page: edit, duplicate, enable, open the file and delete. Those
 * that take time go through one runner, which marks the agent as busy and lets no second action
 * start meanwhile. The shared draft editor holds the id of the agent being edited, and the actions
 * change it only if the person hasn't moved on.
 */
import type { AgentDefinition } from '@shared/agents/agent-definition.ts'
import { onScopeDispose, type Ref, ref, type ShallowRef, shallowRef } from 'vue'
import { useAttempt } from '@/components/Common/useAttempt.ts'
import { makeAgentCopy } from '@/model/agents/agent-drafts.ts'
import { useAgentDefinitions } from '@/store/agents/agent-definitions.ts'
import { useAgentDraftEditor } from '@/store/agents/agent-draft-editor.ts'
import { openPathInEditor } from '@/store/app/open-local.ts'

export interface AgentsPage {
  busyId: Readonly<Ref<string | null>>
  error: Readonly<Ref<string>>
  pendingDelete: ShallowRef<AgentDefinition | null>
  run: (id: string, task: () => Promise<unknown>) => Promise<void>
  edit: (agent: AgentDefinition) => void
  duplicate: (agent: AgentDefinition) => Promise<void>
  setEnabled: (agent: AgentDefinition, enabled: boolean) => Promise<void>
  openFile: (agent: AgentDefinition) => Promise<void>
  answerDelete: (isConfirmed: boolean) => Promise<void>
}

export function useAgentsPage(): AgentsPage {
  const store = useAgentDefinitions()
  const editor = useAgentDraftEditor()
  const busyId = ref<string | null>(null)
  const { attempt, error } = useAttempt()
  const pendingDelete = shallowRef<AgentDefinition | null>(null)
  let isGone = false
  onScopeDispose(() => (isGone = true))

  // A call during another action is dropped, not queued. The id is set before the first await, so
  // two quick clicks can't both get through.
  async function run(id: string, task: () => Promise<unknown>): Promise<void> {
    if (isGone || busyId.value !== null) return
    busyId.value = id
    await attempt(task)
    busyId.value = null
  }
  return {
    busyId,
    error,
    pendingDelete,
    run,
    edit({ id, source }) {
      if (source !== 'builtin') editor.editingAgentId = id
    },
    duplicate: agent =>
      run(agent.id, async () => {
        // Remembers which agent was open. If the person opens another one while the copy is being
        // saved, the copy doesn't replace it in the editor.
        const shown = editor.editingAgentId
        const { id } = await store.save(makeAgentCopy(agent, store.agents))
        if (!isGone && editor.editingAgentId === shown) editor.editingAgentId = id
      }),
    setEnabled: ({ id }, enabled) => run(id, () => store.setEnabled(id, enabled)),
    openFile: ({ id, path }) => run(id, async () => path && (await openPathInEditor(path))),
    async answerDelete(isConfirmed) {
      const agent = pendingDelete.value
      // Cleared before the removal starts, so either answer ends the question and a second answer
      // finds nothing to delete.
      pendingDelete.value = null
      if (!agent || !isConfirmed) return
      await run(agent.id, async () => {
        await store.remove(agent.id)
        // Reached only if the removal succeeded. After a failure the editor stays open.
        if (editor.editingAgentId === agent.id) editor.editingAgentId = null
      })
    },
  }
}
