/*
 * Presents the settings of one AI session as values that controls can read and write. Reads come
 * from the session in the store, with defaults while there is none. Writes all go through one
 * update function to the store, which addresses the session by its current key. The mode and
 * permission setters treat one kind of agent differently.
 */
import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import { AI_MODES, type AiMode, DEFAULT_AI_MODE, nextAiMode } from '@shared/ai-modes.ts'
import { computed, type ComputedRef, type WritableComputedRef } from 'vue'
import { isOmpAgentId } from '@/model/agents/agents.ts'
import { type ChosenSettings, chosenSettings } from '@/model/ai/models/pending-settings.ts'
import { workingModel } from '@/model/ai/models/models.ts'
import { findAiBindingForSessionKey } from '@/model/ai/threads/find-thread-pane.ts'
import { allTabs } from '@/model/workspace/tabs/tab-lookup.ts'
import { announce } from '@/platform/announcer.ts'
import type { SettingsChange } from '@/store/ai/sessions/session-settings.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface AiSessionSettingsModel {
  sessionProvider: ComputedRef<string>
  sessionModel: ComputedRef<string | null>
  sessionEffort: WritableComputedRef<string | null>
  sessionSpeed: WritableComputedRef<string | null>
  sessionMode: WritableComputedRef<AiMode>
  sessionPermissionMode: WritableComputedRef<string | null>
  sessionExtendedContext: WritableComputedRef<boolean>
  /** The settings, including changes that wait for the next turn. Shortcuts that go to the next value start from these. */
  chosen: ComputedRef<ChosenSettings | null>
  /** Options that the agent has reported in this thread. Before that, those it reported when it was last asked. */
  sessionConfigOptions: ComputedRef<readonly AgentConfigOption[]>
  /** Whether the thread uses the default agent and model, even after these are changed in the settings. */
  followsDefaultProvider: ComputedRef<boolean>
  changeModel: (choice: { provider: string; model: string | null; followsDefaultProvider: boolean }) => void
  cycleMode: () => void
}

export function useAiSessionSettingsModel(sessionKey: () => string): AiSessionSettingsModel {
  const { state, updateAiSessionSettings } = useVelmora()
  const session = computed(() => state.aiSessions[sessionKey()])
  // The key is read at each call, so a change goes to the session shown at that moment.
  const update = (change: SettingsChange) => updateAiSessionSettings(sessionKey(), change)
  // For these agents, the setters below replace any chosen mode with the default and any
  // permission mode with null.
  const isOmp = () => isOmpAgentId(session.value?.provider)

  const chosen = computed(() => (session.value ? chosenSettings(session.value) : null))
  const sessionConfigOptions = computed(() => {
    const own = session.value?.configOptions ?? []
    // An empty list counts as not reported yet, so the fallback applies to it as well.
    return own.length ? own : (state.agentConfigOptions[session.value?.provider ?? ''] ?? [])
  })
  const sessionMode = computed({
    get: () => session.value?.mode ?? DEFAULT_AI_MODE,
    set: mode => update({ mode: isOmp() ? DEFAULT_AI_MODE : mode }),
  })

  // The model shown is worked out from the stored one and the options, so it can change when
  // options arrive, without a write.
  const working = computed(() => workingModel(session.value?.model, sessionConfigOptions.value))

  return {
    sessionProvider: computed(() => session.value?.provider ?? DEFAULT_AGENT_ID),
    sessionModel: computed(() => working.value.model),
    sessionEffort: computed({
      // This getter and those for speed, mode and permissions read the session's own fields.
      // Changes still waiting for the next turn are found in chosen.
      get: () => session.value?.effort ?? null,
      set: effort => update({ effort }),
    }),
    sessionSpeed: computed({ get: () => session.value?.speed ?? null, set: speed => update({ speed }) }),
    sessionMode,
    sessionPermissionMode: computed({
      get: () => session.value?.permissionMode ?? null,
      set: mode => update({ permissionMode: isOmp() ? null : mode }),
    }),
    sessionExtendedContext: computed({
      get: () => session.value?.extendedContext ?? false,
      set: extendedContext => update({ extendedContext }),
    }),
    chosen,
    sessionConfigOptions,
    followsDefaultProvider: computed(
      () => findAiBindingForSessionKey(allTabs(state), sessionKey())?.followsDefaultProvider === true,
    ),
    changeModel: update,
    cycleMode() {
      // Nothing is announced either in these cases, as the mode wouldn't change.
      if (!chosen.value || isOmp()) return
      // Starting from chosen lets repeated presses move on while an earlier change is still
      // waiting. From the session's own mode, each press would give the same result.
      const mode = nextAiMode(chosen.value.mode)
      sessionMode.value = mode
      // The lookup relies on nextAiMode returning a value listed in AI_MODES.
      announce(`AI mode: ${AI_MODES.find(({ value }) => value === mode)!.label}`)
    },
  }
}
