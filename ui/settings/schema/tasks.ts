/*
 * Builds the schema entries for tasks and for the agent used in planning, implementation and
 * review. Each of these phases has a provider, model, effort and speed, made from three shared
 * entry objects. `provider` and `effort` are exported, so a change to them also affects settings
 * in `ai.ts`.
 */
import { type AiEffortLevel, isAiEffortLevel } from '@shared/ai-modes.ts'
import { trimmedOrNull } from '@shared/value-coercers.ts'
import { text } from '../rules.ts'
import type { SettingsEntries, SettingsSchemaEntry } from '../schema-engine.ts'
import { defaultTaskSettings } from '@shared/settings/task-settings.ts'
import { normalizeTaskSettings } from '../task-settings.ts'

const section = 'default-models'

/** A setting for an agent. "agent:" is the beginning of a custom agent's id, so it is invalid without the rest. */
export const provider = text(section, {
  // The comparison uses the trimmed text, so ' agent: ' also becomes null, while 'agent:x' is
  // kept.
  normalize: raw => (trimmedOrNull(raw) === 'agent:' ? null : trimmedOrNull(raw)),
})
export const effort: SettingsSchemaEntry<AiEffortLevel | null> = {
  default: null,
  section,
  normalize: raw => (isAiEffortLevel(raw) ? raw : null),
}
const model = text(section)

export const tasks = {
  tasks: {
    default: defaultTaskSettings(),
    section: 'tasks',
    // The normalizer gets the context but not the fallback, which is skipped here.
    normalize: (raw, _, context) => normalizeTaskSettings(raw, context),
  },
  taskPlanningProvider: provider,
  taskPlanningModel: model,
  taskPlanningEffort: effort,
  taskPlanningSpeed: model,
  taskImplementationProvider: provider,
  taskImplementationModel: model,
  taskImplementationEffort: effort,
  taskImplementationSpeed: model,
  taskReviewProvider: provider,
  taskReviewModel: model,
  taskReviewEffort: effort,
  taskReviewSpeed: model,
} satisfies Partial<SettingsEntries>
