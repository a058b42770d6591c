import type { AgentConfigOption } from '@shared/ai/agent-options.ts'
import { DEFAULT_AGENT_ID } from '@shared/agent-ids.ts'
import {
  AI_MODES,
  type AiMode,
  DEFAULT_AI_MODE,
  isFullAccessModeValue,
  nextAiMode,
} from '@shared/ai-modes.ts'
import { isSessionBusy } from '@shared/ai/session-status.ts'
import { computed, type ComputedRef, watch, type WritableComputedRef } from 'vue'
import { isOmpAgentId } from '@/model/agents/agents.ts'
import { type ChosenSettings, chosenSettings } from '@/model/ai/models/pending-settings.ts'
import { permissionModeOptions } from '@/model/ai/models/permission-modes.ts'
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
  const update = (change: SettingsChange) => updateAiSessionSettings(sessionKey(), change)
  const isOmp = () => isOmpAgentId(session.value?.provider)

  const chosen = computed(() => (session.value ? chosenSettings(session.value) : null))
  const sessionConfigOptions = computed(() => {
    const own = session.value?.configOptions ?? []
    return own.length ? own : (state.agentConfigOptions[session.value?.provider ?? ''] ?? [])
  })
  const sessionMode = computed({
    get: () => session.value?.mode ?? DEFAULT_AI_MODE,
    set: mode => update({ mode: isOmp() ? DEFAULT_AI_MODE : mode }),
  })

  // Reset a permission level that the agent doesn't know: it would be shown but have no effect. Check the chosen level, as the
  // backend still reports the old one during a turn.
  let dropped: string | null = null
  watch(
    () => {
      const level = chosen.value?.permissionMode ?? null
      // Don't reset during a turn. It would look like a change that the person has made for the next turn.
      const isWorking =
        !!session.value && (isSessionBusy(session.value) || session.value.status === 'awaiting-input')
      if (level === null || isWorking) return null
      const known = permissionModeOptions(sessionConfigOptions.value)
      const mayBeKnown = isFullAccessModeValue(level) || !sessionConfigOptions.value.length
      const isUnknown = isOmp() || (!mayBeKnown && !known.some(({ value }) => value === level))
      return isUnknown ? `${sessionKey()} ${level}` : null
    },
    unknown => {
      // If the backend refuses the reset, the unknown level comes back. Don't reset it a second time.
      if (unknown === null || unknown === dropped) return
      dropped = unknown
      update({ permissionMode: null, automatic: true })
    },
    { immediate: true },
  )

  return {
    sessionProvider: computed(() => session.value?.provider ?? DEFAULT_AGENT_ID),
    sessionModel: computed(() => session.value?.model ?? null),
    sessionEffort: computed({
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
      if (!chosen.value || isOmp()) return
      const mode = nextAiMode(chosen.value.mode)
      sessionMode.value = mode
      announce(`AI mode: ${AI_MODES.find(({ value }) => value === mode)!.label}`)
    },
  }
}
