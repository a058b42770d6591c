import { isDeepStrictEqual } from 'node:util'
import type { AgentSelection } from '@shared/ai-modes.ts'
import type {
  Task,
  TaskOverrides,
  TaskSettingSource,
  TaskSettingValue,
} from '@shared/contract/task-records.ts'
import type { AppSettings } from '@shared/settings/app-settings.ts'
import { defaultTaskSettings, type TaskProjectOverride } from '@shared/settings/task-settings.ts'
import {
  normalizeTaskSizes,
  parseTaskShape,
  TASK_SIZE_DEFAULTS,
  TASK_WORKFLOW_PHASES,
  type TaskSize,
  type TaskSizeSettings,
  type TaskWorkflowPhase,
} from '@shared/task-sizes.ts'
import type {
  EffectiveSizeValues,
  EffectiveTaskSettings,
  EffectiveTaskValues,
} from '@shared/tasks/effective-settings.ts'

interface Level {
  source: TaskSettingSource
  values: object | undefined
}
const read = (values: object | undefined, key: string): unknown =>
  (values as Record<string, unknown> | undefined)?.[key]

/**
 * Finds the value of a setting, and the level (global, project, task) that it comes from. If a level only repeats the value of
 * the one above, it doesn't count as the source.
 */
function pick<T>(
  levels: readonly Level[],
  key: string,
  fallback: T,
  step?: TaskWorkflowPhase,
): TaskSettingValue<T> {
  let result: TaskSettingValue<T> = { value: fallback, source: 'default' }
  for (const { source, values } of levels) {
    const value = step ? read(read(values, key) as object | undefined, step) : read(values, key)
    if (value === undefined || value === null) continue
    // Global settings are stored with all usual values, so having one there doesn't mean that the person has set it.
    if (source === 'global' && isDeepStrictEqual(value, result.value)) continue
    result = { value: value as T, source }
  }
  return result
}
const perStep = <T>(make: (step: TaskWorkflowPhase) => T) =>
  Object.fromEntries(TASK_WORKFLOW_PHASES.map(step => [step, make(step)])) as Record<TaskWorkflowPhase, T>

const AI_KEYS = ['agentId', 'model', 'effort', 'speed'] as const
/**
 * Returns which agents the person has chosen for the steps of tasks, for all projects. That is stored with the other settings for
 * agents.
 */
function globalAi(settings: Partial<AppSettings>): Record<TaskWorkflowPhase, AgentSelection> {
  return perStep(step => {
    const purpose = `task${step[0]!.toUpperCase()}${step.slice(1)}`
    const own = (part: string) => read(settings, purpose + part) ?? undefined
    return {
      agentId: own('Provider'),
      model: own('Model'),
      effort: own('Effort'),
      speed: own('Speed'),
    } as AgentSelection
  })
}

export function resolveTaskSettings(
  settings: Partial<AppSettings>,
  projectId: string,
  task?: Task,
): EffectiveTaskSettings {
  const defaults = defaultTaskSettings()
  const global = { ...defaults, ...settings.tasks }
  const sizes = normalizeTaskSizes(global.sizes)
  const project: TaskProjectOverride | undefined = settings.tasks?.projectOverrides?.[projectId]
  const ownAgent = settings.defaultAiProvider

  function valuesOf(
    own: TaskProjectOverride | undefined,
    overrides: TaskOverrides | undefined,
  ): EffectiveTaskValues {
    const levels: Level[] = [
      { source: 'global', values: global },
      { source: 'project', values: own },
      { source: 'task', values: overrides },
    ]
    const sizeId = sizes.some(({ id }) => id === task?.size) ? task!.size! : global.defaultSize
    const {
      maxParallel,
      stepModes,
      sizes: _sizes,
      retiredSizes: _retired,
      projectOverrides: _own,
      ...plain
    } = defaults
    const values = Object.entries(plain).map(([key, value]) => [key, pick<unknown>(levels, key, value)])
    return {
      ...(Object.fromEntries(values) as EffectiveTaskValues),
      pullRequestTemplate: pick(levels.slice(1), 'pullRequestTemplate', null),
      stepModes: perStep(step => pick(levels, 'stepModes', stepModes[step], step)),
      maxParallel: perStep(step => pick(levels, 'maxParallel', maxParallel[step], step)),
      ai: aiValues(own, task && sizeId, own?.sizes?.[sizeId], overrides),
    }
  }
  /** Returns the agents for each step, either for tasks of one size or for all. */
  function aiValues(
    own: TaskProjectOverride | undefined,
    sizeId: string | undefined,
    ownSize: TaskSizeSettings | undefined,
    overrides: TaskOverrides | undefined,
  ): EffectiveTaskValues['ai'] {
    const levels: Level[] = [
      { source: 'global', values: { ai: globalAi(settings) } },
      { source: 'global', values: sizes.find(({ id }) => id === sizeId) },
      { source: 'project', values: own },
      { source: 'project', values: sizeId === undefined ? undefined : ownSize },
      { source: 'task', values: overrides },
    ]
    return perStep(step => {
      const chosen = levels.map(({ source, values }) => ({
        source,
        values: read(read(values, 'ai') as object | undefined, step) as object | undefined,
      }))
      const fallback = { agentId: ownAgent || null, model: null, effort: null, speed: null }
      return Object.fromEntries(
        AI_KEYS.map(key => [key, pick<unknown>(chosen, key, fallback[key])]),
      ) as EffectiveTaskValues['ai'][TaskWorkflowPhase]
    })
  }

  /**
   * Returns the settings for tasks of one size. They take precedence over those for all sizes, whatever level these come from.
   */
  function sizeValues(
    size: TaskSize,
    own: TaskSizeSettings | undefined,
    general: EffectiveTaskValues,
    overrides: TaskOverrides | undefined,
  ): EffectiveSizeValues {
    const levels: Level[] = [
      { source: 'global', values: size },
      { source: 'project', values: own },
      { source: 'task', values: overrides && { stepModes: overrides.stepModes } },
    ]
    const value = <T>(key: string, fallback: T) => pick<T>(levels, key, fallback)
    const rounds = pick(levels, 'maxReviewIterations', general.maxReviewIterations.value)
    return {
      shape: parseTaskShape(size.shape) ?? null,
      ai: aiValues(project, size.id, own, overrides),
      stepModes: perStep(step => {
        const mode = pick(levels, 'stepModes', general.stepModes[step].value, step)
        return mode.source === 'default' ? general.stepModes[step] : mode
      }),
      maxReviewIterations: rounds.source === 'default' ? general.maxReviewIterations : rounds,
      minWorkstreams: value<number>('minWorkstreams', TASK_SIZE_DEFAULTS.minWorkstreams),
      maxWorkstreams: value<number>('maxWorkstreams', TASK_SIZE_DEFAULTS.maxWorkstreams),
      reviewFocuses: value<string[]>('reviewFocuses', [...TASK_SIZE_DEFAULTS.reviewFocuses]),
      minSlices: value<number>('minSlices', TASK_SIZE_DEFAULTS.minSlices),
      maxSlices: value<number>('maxSlices', TASK_SIZE_DEFAULTS.maxSlices),
      childSizes: value<string[]>('childSizes', [...TASK_SIZE_DEFAULTS.childSizes]),
    }
  }

  const effective = valuesOf(project, task?.overrides)
  // A task inherits its settings from the project, and a project from the global ones.
  const inherited = task ? valuesOf(project, undefined) : valuesOf(undefined, undefined)
  return {
    effective,
    inherited,
    sizes: Object.fromEntries(
      sizes.map(size => {
        const own = project?.sizes?.[size.id]
        return [
          size.id,
          {
            effective: sizeValues(size, own, effective, task?.overrides),
            inherited: sizeValues(size, task ? own : undefined, inherited, undefined),
          },
        ]
      }),
    ),
  }
}

/**
 * Returns a function that finds a task's settings. It remembers results for a moment, because every change asks for the settings
 * of all tasks, and most have the same.
 */
export function createTaskSettings(
  settings: () => Partial<AppSettings>,
): (task: Task) => EffectiveTaskSettings {
  let known: { settings: Partial<AppSettings>; answers: Map<string, EffectiveTaskSettings> } | null = null
  return task => {
    if (!known) {
      known = { settings: settings(), answers: new Map() }
      // The results are forgotten right afterwards, because settings may change at any time.
      queueMicrotask(() => (known = null))
    }
    const key = JSON.stringify([task.projectId, task.size, task.overrides])
    const answer = known.answers.get(key) ?? resolveTaskSettings(known.settings, task.projectId, task)
    known.answers.set(key, answer)
    return answer
  }
}
