/*
 * Moves a session's effort, speed and extended context on to their next value by writing to the
 * refs of the given settings model. If a function returns false, it has written nothing, so the
 * caller can react to a setting without alternatives.
 */
import { effectiveEffort, effortOptions, effortOverride } from '@/model/ai/models/session-settings-view.ts'
import { supportsExtendedContext } from '@/model/ai/models/models.ts'
import { getSpeedTierOptions, hasOnlyStandardSpeed, nextSpeedTier } from '@/model/ai/models/speed-tiers.ts'
import type { AiSessionSettingsModel } from './useAiSessionSettingsModel.ts'

/** Functions that switch a setting to its next value. Each returns false if there is no other value. */
export interface SessionSettingCycles {
  cycleReasoningEffort: () => boolean
  cycleSpeed: () => boolean
  toggleExtendedContext: () => boolean
}

export function useSessionSettingCycles(model: AiSessionSettingsModel): SessionSettingCycles {
  const { chosen, sessionConfigOptions, sessionEffort, sessionExtendedContext, sessionModel, sessionSpeed } =
    model
  return {
    cycleReasoningEffort() {
      const options = effortOptions(sessionConfigOptions.value)
      if (options.length < 2) return false
      const now = effectiveEffort(chosen.value?.effort ?? null, sessionConfigOptions.value)
      const at = options.findIndex(({ value }) => value === now)
      // With three options and the last one active, (2 + 1) % 3 = 0 leads back to the first. A
      // current effort that isn't listed gives -1, so the first option follows as well.
      sessionEffort.value = effortOverride(
        options[(at + 1) % options.length]!.value,
        sessionConfigOptions.value,
      )
      return true
    },
    cycleSpeed() {
      const choice = getSpeedTierOptions(sessionConfigOptions.value)
      const next = choice && !hasOnlyStandardSpeed(choice) ? nextSpeedTier(chosen.value?.speed, choice) : null
      if (next) sessionSpeed.value = next.next
      return next !== null
    },
    toggleExtendedContext() {
      if (!supportsExtendedContext(sessionModel.value, sessionConfigOptions.value)) return false
      sessionExtendedContext.value = !sessionExtendedContext.value
      return true
    },
  }
}
