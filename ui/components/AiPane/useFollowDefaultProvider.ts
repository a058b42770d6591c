/*
 * Moves a thread without turns over to the default agent and model when these settings change and
 * the agent is available. The watched getter and its callback both ask wanted(), so the update is
 * built from the state at the moment it is sent.
 */
import { defaultAgentIn } from '@shared/agent-ids.ts'
import type { AiBinding } from '@shared/workspace/pane-binding-types.ts'
import { watch } from 'vue'
import { isAgentAvailable } from '@/model/agents/agents.ts'
import { normalizeModelId } from '@/model/ai/models/models.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useFollowDefaultProvider(binding: () => AiBinding | null, sessionKey: () => string): void {
  const { getProjectForBinding, state, updateAiSessionSettings } = useVelmora()

  function wanted(): { provider: string; model: string | null } | null {
    const session = state.aiSessions[sessionKey()]
    if (!binding()?.followsDefaultProvider || !session) return null
    if (session.recovering || session.status !== 'ready' || session.turns.length) return null
    const provider = defaultAgentIn(state.settings, getProjectForBinding(binding())?.id)
    const model = normalizeModelId(state.settings.defaultAiModel)
    const agent = state.availableAgents.find(({ id }) => id === provider)
    const isSame = session.provider === provider && session.model === model
    // Null once the session has both values, so an update that took effect is not sent again.
    return agent && isAgentAvailable(agent) && !isSame ? { provider, model } : null
  }
  watch(
    () => {
      // wanted() makes a new object at each call, so the pair is watched as one string, which
      // stays equal while neither part changes.
      const target = wanted()
      return target && `${target.provider}\0${target.model ?? ''}`
    },
    () => {
      const target = wanted()
      if (!target) return
      updateAiSessionSettings(sessionKey(), { ...target, followsDefaultProvider: true, automatic: true })
    },
    { immediate: true },
  )
}
