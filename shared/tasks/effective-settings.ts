/*
 * Answers questions of the task workflow from settings that were already resolved, where each
 * value comes with the level that defines it. `flattenEffectiveTaskSettings` and
 * `inheritedTaskSettings` bring a resolution into the same flat form, with or without the task's
 * own settings, so the functions after them work on either. Those find the task's size first and
 * then prefer the values of that size to the general ones.
 */
import type { AgentSelection } from '../ai-modes.ts'
import type { Task, TaskSettingValue, TaskWorkflowStep } from '../contract/task-records.ts'
import type { TaskProjectOverride, TaskSettings } from '../settings/task-settings.ts'
import {
  TASK_SIZE_SHAPES,
  TASK_WORKFLOW_PHASES,
  type TaskShape,
  type TaskSizeSettings,
  type TaskStepMode,
} from '../task-sizes.ts'

type PerStep<T> = Record<TaskWorkflowStep, T>
/**
 * Makes each field required, so that its level can be told even without a value: an optional
 * `model` becomes a setting whose value may be `null`.
 */
type Valued<T> = { [K in keyof T]-?: TaskSettingValue<NonNullable<T[K]> | null> }
type PlainKey = Exclude<
  keyof TaskSettings,
  'maxParallel' | 'stepModes' | 'sizes' | 'retiredSizes' | 'projectOverrides'
>

/** Each setting with the level that defines it. */
export type EffectiveTaskValues = { [K in PlainKey]: TaskSettingValue<TaskSettings[K]> } & {
  stepModes: PerStep<TaskSettingValue<TaskStepMode>>
  maxParallel: PerStep<TaskSettingValue<number>>
  ai: PerStep<Valued<AgentSelection>>
  pullRequestTemplate: TaskSettingValue<TaskProjectOverride['pullRequestTemplate'] | null>
  /** Only for tasks. */
  childSizes?: TaskSettingValue<string[]>
}
type SizeListKey = Exclude<keyof TaskSizeSettings, 'stepModes' | 'ai'>
export type EffectiveSizeValues = {
  [K in SizeListKey]-?: TaskSettingValue<NonNullable<TaskSizeSettings[K]>>
} & {
  shape: TaskShape | null
  ai: PerStep<Valued<AgentSelection>>
  stepModes: PerStep<TaskSettingValue<TaskStepMode>>
}
export interface EffectiveTaskSettings {
  effective: EffectiveTaskValues
  /** The settings that apply where the task (or the project) has none of its own. */
  inherited: EffectiveTaskValues
  sizes: Record<string, { effective: EffectiveSizeValues; inherited: EffectiveSizeValues }>
}
/** The settings as the workflow rules use them. */
export type FlatTaskSettings = EffectiveTaskValues & {
  sizes: Record<string, { effective: EffectiveSizeValues }>
}

export function flattenEffectiveTaskSettings(
  resolution: EffectiveTaskSettings | null,
): FlatTaskSettings | null {
  // A shallow copy: the nested records are still those of the resolution and shouldn't be changed
  // through the result.
  return resolution && { ...resolution.effective, sizes: resolution.sizes }
}
/** The settings without the task's own, for rules that apply those themselves. */
export function inheritedTaskSettings(resolution: EffectiveTaskSettings | null): FlatTaskSettings | null {
  if (!resolution) return null
  // Puts the inherited values under the key `effective`, where the functions below look for them.
  const sizes = Object.entries(resolution.sizes).map(
    ([id, { inherited }]) => [id, { effective: inherited }] as const,
  )
  return { ...resolution.inherited, sizes: Object.fromEntries(sizes) }
}

type SizedTask = Pick<Task, 'size'>
export function resolveTaskSize(
  { size }: SizedTask,
  settings: Partial<FlatTaskSettings> | null,
): string | null {
  // A size that the settings don't know, perhaps a removed one, gives way to the default size. If
  // no sizes are given, the task's size can't be checked and is returned as it is.
  if (size && (!settings?.sizes || Object.hasOwn(settings.sizes, size))) return size
  return settings?.defaultSize?.value ?? null
}
const sizeValues = (size: string | null, settings: Partial<FlatTaskSettings> | null) =>
  size && settings?.sizes && Object.hasOwn(settings.sizes, size) ? settings.sizes[size]!.effective : undefined

export function getStepModesForSize(
  task: SizedTask,
  settings: FlatTaskSettings,
): PerStep<TaskSettingValue<TaskStepMode>> {
  // Without values for the size, the general step modes apply.
  return sizeValues(resolveTaskSize(task, settings), settings)?.stepModes ?? settings.stepModes
}

export interface StepModeRow {
  step: TaskWorkflowStep
  /** Whether an agent runs the step. */
  checked: boolean
  /** Whether an agent would run it without the task's own setting. */
  inheritedAi: boolean
}
/**
 * Expects settings from `inheritedTaskSettings`, because the task's own modes are applied here.
 * With others, `inheritedAi` might already include them. For an inherited `ai` and an own `human`,
 * the row has `inheritedAi` true and `checked` false.
 */
export function listStepModeRows(
  task: Pick<Task, 'size' | 'overrides'>,
  settings: FlatTaskSettings,
): StepModeRow[] {
  const modes = getStepModesForSize(task, settings)
  return TASK_WORKFLOW_PHASES.map(step => {
    const inheritedAi = modes[step].value === 'ai'
    const own = task.overrides?.stepModes?.[step]
    return { step, inheritedAi, checked: own ? own === 'ai' : inheritedAi }
  })
}

/** Whether the task's work is done by its sub-tasks. */
export function usesTaskSlices(
  task: Pick<Task, 'size' | 'facts' | 'workflow'>,
  settings: Partial<FlatTaskSettings> | null,
  fallback = false,
): boolean {
  const { childDone, childTotal } = task.facts
  // Accepted sub-tasks that are still open count more than the size: with 3 of 5 done the answer
  // is true, whatever the size is now. With 5 of 5, the size decides.
  if (task.workflow.acceptedProposalId && childDone < childTotal) return true
  const size = resolveTaskSize(task, settings)
  if (!size) return fallback
  // Once sizes are given, `fallback` is no longer used: a size without values there yields false.
  if (settings?.sizes) return sizeValues(size, settings)?.shape === 'slices'
  // Without them, only the shapes of built-in sizes are known, so a custom size yields `fallback`.
  return Object.hasOwn(TASK_SIZE_SHAPES, size) ? TASK_SIZE_SHAPES[size] === 'slices' : fallback
}
