/*
 * Describes the rules by which tasks are worked on and supplies their defaults. `TaskRules` is the
 * common base: `TaskSettings` requires all of it for the general settings, while
 * `TaskProjectOverride` makes it optional, so that a project stores just what differs. Sizes of
 * tasks can refine some of these rules further.
 */
import type { AgentSelection } from '../ai-modes.ts'
import {
  defaultTaskSizes,
  type TaskSize,
  type TaskSizeSettings,
  type TaskStepMode,
  type TaskWorkflowPhase,
} from '../task-sizes.ts'

type Phases<T> = Record<TaskWorkflowPhase, T>

/** Settings that can be overridden for each project. */
interface TaskRules {
  maxParallel: Phases<number>
  maxAgentsPerStep: number
  stepModes: Phases<TaskStepMode>
  implementationPermissionMode: string
  autoCreateEnv: boolean
  autoAcceptSlicePlans: boolean
  reviewPlans: boolean
  sliceHumanReview: boolean
  maxReviewIterations: number
  autoCompleteOnApproval: boolean
  generateReviewRecap: boolean
  autoArchivePreviousStepThreads: boolean
  /**
   * The id of a size. `resolveTaskSize` falls back to it without checking that `sizes` contains
   * it.
   */
  defaultSize: string
  postCompletionAction: 'nothing' | 'createBranch' | 'migrateToProject' | 'openPullRequest'
  branchPrefix: string
  branchPush: 'keepLocal' | 'push'
  migrateMode: 'merge' | 'uncommittedChanges'
  pullRequestState: 'draft' | 'ready'
  pullRequestBodyTemplate: boolean
  pullRequestBodyTask: boolean
  pullRequestBodyAiSummary: boolean
  /** Whether the following settings replace the usual ones for tasks in the project's own folder. */
  noEnvOverrides: boolean
  noEnvPostCompletionAction: 'nothing' | 'commitToBranch' | 'openPullRequest'
  noEnvBranchCheckout: 'returnToCurrentBranch' | 'stayOnNewBranch'
  noEnvBranchPush: 'keepLocal' | 'push'
}
/**
 * `Partial` works on the top level only. Without the `Omit`, an override of `maxParallel` would
 * have to name all three phases, whereas now `{ maxParallel: { review: 1 } }` is enough.
 */
export interface TaskProjectOverride extends Partial<Omit<TaskRules, 'maxParallel' | 'stepModes'>> {
  maxParallel?: Partial<Phases<number>>
  stepModes?: Partial<Phases<TaskStepMode>>
  /** A path inside the project. */
  pullRequestTemplate?: string
  ai?: Partial<Phases<AgentSelection>>
  sizes?: Record<string, TaskSizeSettings>
}
/**
 * Fields declared here instead of in `TaskRules`, such as `maxConcurrentAgents`, can't be
 * overridden by a project. `sizes` is the exception, as an override has its own form of it.
 */
export interface TaskSettings extends TaskRules {
  maxConcurrentAgents: number
  sizes: TaskSize[]
  retiredSizes?: string[]
  commitReference: 'trailer' | 'off'
  projectOverrides: Record<string, TaskProjectOverride>
}

/**
 * Builds new nested objects on each call, so a caller may change its result without changing the
 * defaults of others. `defaultSize` must stay an id that `defaultTaskSizes` returns.
 */
export function defaultTaskSettings(): TaskSettings {
  return {
    maxParallel: { planning: 2, implementation: 1, review: 2 },
    maxConcurrentAgents: 3,
    maxAgentsPerStep: 2,
    stepModes: { planning: 'ai', implementation: 'ai', review: 'ai' },
    implementationPermissionMode: 'fullAccess',
    autoCreateEnv: true,
    autoAcceptSlicePlans: false,
    reviewPlans: true,
    sliceHumanReview: false,
    maxReviewIterations: 2,
    autoCompleteOnApproval: false,
    generateReviewRecap: true,
    autoArchivePreviousStepThreads: true,
    defaultSize: 'm',
    sizes: defaultTaskSizes(),
    commitReference: 'trailer',
    postCompletionAction: 'nothing',
    branchPrefix: 'task/',
    branchPush: 'keepLocal',
    migrateMode: 'merge',
    pullRequestState: 'draft',
    pullRequestBodyTemplate: true,
    pullRequestBodyTask: false,
    pullRequestBodyAiSummary: false,
    noEnvOverrides: false,
    noEnvPostCompletionAction: 'nothing',
    noEnvBranchCheckout: 'returnToCurrentBranch',
    noEnvBranchPush: 'keepLocal',
    projectOverrides: {},
  }
}
