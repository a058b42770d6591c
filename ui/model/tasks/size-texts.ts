/*
 * Describes each task size in a few sentences: how the work is split, which steps a human leads,
 * which steps have custom workflows and how many fix rounds are allowed. The numbers come from the
 * resolved settings; without them the texts become more general instead of failing.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { EffectiveSizeValues, EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import {
  parseTaskShape,
  TASK_WORKFLOW_PHASES,
  type TaskSize,
  type TaskStepMode,
  taskSizeLabel,
  type TaskWorkflowPhase,
} from '@shared/task-sizes.ts'
import type { WorkflowCell } from './workflow-cells.ts'

interface SizeTextContext {
  sizes: readonly TaskSize[]
  /**
   * `effective` holds the general values, and `sizes` those of single sizes.
   */
  resolution: EffectiveTaskSettings | null
  stepModes?: Partial<Record<TaskWorkflowPhase, TaskStepMode>>
  cells?: readonly WorkflowCell[]
}
type Range = [from: { value: number }, to: { value: number }]
/**
 * Equal ends give one number: 3 and 3 read "3", 2 and 5 read "2 to 5".
 */
const formatCountRange = ([from, to]: Range) =>
  from.value === to.value ? `${from.value}` : `${from.value} to ${to.value}`

/**
 * `size` is passed in already resolved; undefined selects the wording without numbers.
 */
function describeTaskSizeShape(id: string, context: SizeTextContext, size?: EffectiveSizeValues): string {
  const { sizes, resolution } = context
  const general = resolution?.effective
  switch (parseTaskShape(sizes.find(known => known.id === id)?.shape)) {
    case 'singleThread':
      return 'One agent plans, implements and reviews in a single thread.'
    case 'threadPerStep':
      return 'A new agent per step: planner, implementer, reviewer.'
    case 'workstreams': {
      if (!size) return 'Plan split into workstreams, one agent each, then a verify agent.'
      const range = formatCountRange([size.minWorkstreams, size.maxWorkstreams])
      const count = size.reviewFocuses.value.length
      // The limit is a general setting, so it can be missing even when the size's own values are
      // known.
      const limit = general ? `, ${general.maxAgentsPerStep.value} at once` : ''
      const reviewers = pluralizeCount(count, 'reviewer')
      return `Plan split into ${range} workstreams, one agent each, then a verify agent; ${reviewers}${limit}.`
    }
    case 'slices': {
      // Both are needed here, because the sentence mixes values of the size with general ones.
      if (!size || !general) return 'Split into sub-tasks.'
      const range = formatCountRange([size.minSlices, size.maxSlices])
      const kinds = size.childSizes.value.map(child => taskSizeLabel(child, sizes)).join(' or ')
      const acceptance = general.autoAcceptSlicePlans.value
        ? 'slices are accepted automatically'
        : 'you approve the slices'
      const end = general.sliceHumanReview.value
        ? 'sub-tasks stop in Human review'
        : 'sub-tasks finish on their own'
      return `Split into ${range} ${kinds} sub-tasks, ${general.maxAgentsPerStep.value} planned at once; ${acceptance}, ${end}.`
    }
    default:
      return 'Runs only custom workflows.'
  }
}

function describeTaskSizeWorkflow(id: string, context: SizeTextContext): string {
  const size = context.resolution?.sizes[id]?.effective
  const general = context.resolution?.effective
  // Modes are looked up from the narrowest source: `stepModes` of the context wins for each step,
  // then those of the size, then the general ones.
  const modes = size?.stepModes ?? general?.stepModes
  const human = TASK_WORKFLOW_PHASES.filter(
    step => (context.stepModes?.[step] ?? modes?.[step].value) === 'human',
  )
  // Taken from the size as a whole if it is resolved, otherwise from the general settings.
  const rounds = (size ?? general)?.maxReviewIterations.value
  // Parts that don't apply are false, or 0 for an empty `human` list, and are filtered out before
  // joining. The AI fix rounds are left out when a human leads the review.
  return [
    describeTaskSizeShape(id, context, size),
    human.length && `Human-led: ${human.join(', ')}.`,
    ...(context.cells ?? [])
      .filter(cell => cell.size === id && cell.custom)
      .map(({ step, handlerName }) => `Custom ${step}: ${handlerName}.`),
    rounds !== undefined && !human.includes('review') && `Up to ${rounds} AI fix rounds.`,
  ]
    .filter(Boolean)
    .join(' ')
}
export function describeTaskSizes(context: SizeTextContext): Record<string, string> {
  return Object.fromEntries(context.sizes.map(({ id }) => [id, describeTaskSizeWorkflow(id, context)]))
}
