/*
 * Works out what a task size inherits from the global settings when it sets nothing itself. Each
 * value is paired with its source, `global` if it is taken from the task or step settings and
 * `default` if it is a fallback. The agent, model, effort and speed are resolved separately for
 * each workflow step.
 */
import { DEFAULT_AI_EFFORT } from '@shared/ai-modes.ts'
import type { TaskSettingValue } from '@shared/contract/task-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { TASK_SIZE_DEFAULTS, TASK_WORKFLOW_PHASES, type TaskWorkflowPhase } from '@shared/task-sizes.ts'

type StepAi = Record<'agentId' | 'model' | 'effort' | 'speed', TaskSettingValue>
const perStep = <T>(make: (step: TaskWorkflowPhase) => T) =>
  Object.fromEntries(TASK_WORKFLOW_PHASES.map(step => [step, make(step)])) as Record<TaskWorkflowPhase, T>

/** Returns the agent and model that all projects use for a step, unless they have their own. */
function globalStepAiChoice(settings: AppSettings, step: TaskWorkflowPhase): StepAi {
  // Builds the start of the setting's name: `planning` gives `taskPlanning`, and with the part
  // `Provider` the key is `taskPlanningProvider`.
  const purpose = `task${step[0]!.toUpperCase()}${step.slice(1)}`
  // An empty string counts as not set, just like null.
  const own = (part: string) => (settings as unknown as Record<string, string | null>)[purpose + part] || null
  const pick = (part: string, fallback: string | null): TaskSettingValue => {
    const value = own(part)
    return value ? { value, source: 'global' } : { value: fallback, source: 'default' }
  }
  const agentId = pick('Provider', settings.defaultAiProvider)
  // The default model belongs with the default agent. A step with its own agent but no model
  // therefore gets null instead of a model meant for another agent.
  const followsDefault = agentId.source === 'default'
  const model = own('Model')
  return {
    agentId,
    model:
      model || !followsDefault
        ? { value: model, source: 'global' }
        : { value: settings.defaultAiModel ?? null, source: 'default' },
    effort: pick('Effort', DEFAULT_AI_EFFORT),
    speed: pick('Speed', null),
  }
}

export function globalTaskSizeInheritance(settings: AppSettings): object {
  const { maxReviewIterations, stepModes } = settings.tasks
  // Arrays are copied so that a caller who changes the result can't change the shared defaults.
  const defaults = Object.entries(TASK_SIZE_DEFAULTS).map(([key, value]) => [
    key,
    { value: Array.isArray(value) ? [...value] : value, source: 'default' },
  ])
  // The order matters: the entries after the spread replace defaults of the same name.
  return {
    ...Object.fromEntries(defaults),
    stepModes: perStep(step => ({ value: stepModes[step], source: 'global' })),
    ai: perStep(step => globalStepAiChoice(settings, step)),
    maxReviewIterations: { value: maxReviewIterations, source: 'global' },
  }
}
