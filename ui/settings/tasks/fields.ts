/*
 * Describes the task settings as data: which fields exist, how they are labeled and limited, and
 * in which group and subtab they appear. Small builders create the definitions, so that ids and
 * limits follow one pattern, and the functions at the end look them up. Two kinds of id are in
 * use: a field's own id, such as 'stepModes.' plus a step, and the id of its row, which starts
 * with 'tasks.' and is derived from the field. Groups refer to fields directly, while subtabs
 * refer to groups by id.
 */
import type { TaskSettings } from '@shared/settings/task-settings.ts'
import {
  TASK_SIZE_LIMITS,
  TASK_WORKFLOW_PHASES,
  type TaskShape,
  type TaskSizeSettings,
  type TaskWorkflowPhase,
} from '@shared/task-sizes.ts'
import { taskWorkflowLimits } from '../task-settings.ts'
import { taskStepLabels } from './step-labels.ts'

/**
 * A kind describes the values, not the key, so fields can share one: `noEnvBranchPush` has the
 * kind 'branchPush' because both accept 'keepLocal' and 'push'. The two completion actions need
 * separate kinds because they differ: without a worktree there is 'commitToBranch', but neither
 * 'createBranch' nor 'migrateToProject'.
 */
export type TaskFieldKind =
  | 'boolean'
  | 'number'
  | 'stringList'
  | 'sizeList'
  | 'size'
  | 'stepMode'
  | 'permissionMode'
  | 'commitReference'
  | 'postCompletionAction'
  | 'migrateMode'
  | 'branchPrefix'
  | 'branchPush'
  | 'pullRequestState'
  | 'pullRequestTemplate'
  | 'noEnvPostCompletionAction'
  | 'noEnvBranchCheckout'

export interface TaskSettingsField {
  /**
   * Must be unique among the groups, because lookups return the first match. It equals `key`, or
   * `key`, a dot and the step for fields with a step.
   */
  id: string
  /**
   * The property that is read and written in the settings record. `pullRequestTemplate` is added
   * by hand because normalization keeps it only in project overrides, not in the general settings.
   */
  key: keyof TaskSettings | keyof TaskSizeSettings | 'pullRequestTemplate'
  /** Set if the setting has a value for each step of a task. This field then edits the one for `step`. */
  step?: TaskWorkflowPhase
  label: string
  description?: string
  kind: TaskFieldKind
  min?: number
  max?: number
  /** Whether a project can have its own value. */
  project?: true
  /** False if the field only exists for single projects. */
  global?: false
  /**
   * Gets a function that reads the value of another field, so the caller decides whether general
   * or project values count. Hiding a field doesn't clear its stored value.
   */
  visibleWhen?: (read: (key: TaskSettingsField['key']) => unknown) => boolean
  /** Set if the field is for task sizes: it is then only shown for sizes whose tasks have this shape. */
  shape?: TaskShape
}
export interface TaskSettingsFieldGroup {
  id: string
  label: string
  description: string
  fields: readonly TaskSettingsField[]
}

/**
 * Leaves out what the builders set themselves, so that details can't replace an id or key by
 * accident.
 */
type Details = Omit<TaskSettingsField, 'id' | 'key' | 'label' | 'kind'>
/**
 * Turns a limit pair into field bounds: [1, 32] becomes { min: 1, max: 32 }.
 */
const range = ([min, max]: readonly [number, number]) => ({ min, max })
/**
 * Uses the key as the id, so it suits settings with one value. A setting with a value per step
 * would get the same id for each step; `stepMode` and the `maxParallel` fields add the step for
 * this reason.
 */
const perProject = (
  key: TaskSettingsField['key'],
  label: string,
  kind: TaskFieldKind,
  details: Details = {},
): TaskSettingsField => ({ id: key, key, label, kind, project: true, ...details })
/**
 * Removes the `project` key completely, since its type allows true but not false. The fields built
 * this way match those that `normalizeTaskSettings` reads only from the general settings.
 */
const forAllProjects = (...args: Parameters<typeof perProject>): TaskSettingsField => {
  const { project: _project, ...field } = perProject(...args)
  return field
}
/**
 * The id format is also used by `findTaskStepModeField`, so the two must change together. The
 * label can be replaced because the fields for sizes use a longer one.
 */
const stepMode = (step: TaskWorkflowPhase, label = taskStepLabels[step]): TaskSettingsField => ({
  id: `stepModes.${step}`,
  key: 'stepModes',
  step,
  label,
  kind: 'stepMode',
  project: true,
})
/**
 * Shared by the review group and the fields for sizes, which keeps limits and wording the same in
 * both.
 */
const maxReviewIterations = perProject('maxReviewIterations', 'AI fix rounds', 'number', {
  ...range(taskWorkflowLimits.maxReviewIterations),
  description:
    'How many times AI review may send work back to implementation before the task goes to human review anyway.',
})
/**
 * Shows a field only while `noEnvOverrides` is exactly true; an unset value hides it.
 */
const withNoEnv: Details = { visibleWhen: read => read('noEnvOverrides') === true }

/**
 * The order here is the order in which `getTaskSettingsGroups` returns groups and fields, whatever
 * order a subtab names them in. A new group must also be named in `taskSettingsSubtabs`, or no
 * subtab will contain it.
 */
export const taskSettingsFieldGroups: readonly TaskSettingsFieldGroup[] = [
  {
    id: 'steps',
    label: 'Steps',
    description:
      'Whether AI agents or people handle each step once a task reaches its column, and how many tasks can be in that step at once per project. Tasks past the limit wait their turn.',
    fields: [
      ...TASK_WORKFLOW_PHASES.flatMap((step): TaskSettingsField[] => [
        stepMode(step),
        {
          id: `maxParallel.${step}`,
          key: 'maxParallel',
          step,
          label: `Max parallel · ${taskStepLabels[step]}`,
          kind: 'number',
          project: true,
          ...range(taskWorkflowLimits.maxParallel),
        },
      ]),
      perProject('implementationPermissionMode', 'Implementation permissions', 'permissionMode', {
        description:
          'Full access lets implementation agents edit files and run commands without asking. Planning and review agents are always read-only.',
      }),
    ],
  },
  {
    id: 'agents',
    label: 'Agents',
    description: 'Limits on how many AI agents task workflows run at the same time.',
    fields: [
      forAllProjects('maxConcurrentAgents', 'Max concurrent agents', 'number', {
        ...range(taskWorkflowLimits.maxConcurrentAgents),
        description: 'Across every project. Steps that would go over it stay queued until an agent finishes.',
      }),
      perProject('maxAgentsPerStep', 'Parallel agents per step', 'number', {
        ...range(taskWorkflowLimits.maxAgentsPerStep),
        description:
          'Read-only agents a single step may run side by side, such as reviewers or slice planners.',
      }),
    ],
  },
  {
    id: 'planning',
    label: 'Planning',
    description:
      "How a task's size shapes its workflow, whether you review plans, and how slice plans become sub-tasks.",
    fields: [
      perProject('defaultSize', 'Default size', 'size', { description: 'Used for tasks without a size.' }),
      perProject('reviewPlans', 'Review plans', 'boolean', {
        description:
          'Tasks AI planned wait in Planned for you to start their implementation, so you can read the plan first. When off, implementation starts as soon as planning finishes.',
      }),
      perProject('autoAcceptSlicePlans', 'Auto-accept slice plans', 'boolean', {
        description:
          'Create the sub-tasks of a slice plan right away instead of waiting for you to accept the plan.',
      }),
    ],
  },
  {
    id: 'review',
    label: 'Review',
    description: 'What happens between AI review and your own review.',
    fields: [
      maxReviewIterations,
      perProject('sliceHumanReview', 'Human review for each slice', 'boolean', {
        description:
          'Stop every slice at Human review. When off, a slice is done once AI review approves it, and you review the whole change on the parent.',
      }),
      perProject('autoCompleteOnApproval', 'Complete when approved', 'boolean', {
        description:
          'Approving a task in Human review also completes it, running the After completion action and moving it to Done right away. When off, an approved task waits in Human review until you press Complete task, which first shows what the action will do.',
      }),
      perProject('generateReviewRecap', 'Recap in Human review', 'boolean', {
        description:
          'When a task enters Human review, AI posts a comment recapping the outcome, with the Approve button.',
      }),
      perProject('autoArchivePreviousStepThreads', 'Archive previous step threads', 'boolean', {
        description: 'When a step starts, archive the AI threads of the steps before it.',
      }),
    ],
  },
  {
    id: 'environment',
    label: 'Environment & commits',
    description: 'Where agents work, and how their commits point back to the task.',
    fields: [
      perProject('autoCreateEnv', 'Auto-create environment', 'boolean', {
        description:
          'Create a worktree for a task when its first planning or implementation step starts. When off, agents work in the environment assigned to the task, or in the project folder.',
      }),
      forAllProjects('commitReference', 'Commit trailer', 'commitReference', {
        description:
          "Added to commit messages generated in a task's worktree, by agents and by Generate commit message.",
      }),
    ],
  },
  {
    id: 'afterCompletion',
    label: 'After completion',
    description:
      'What completing a task does with its worktree. Runs when you complete the task from Human review, before it moves to Done; a failure keeps the task in Human review.',
    fields: [
      perProject('postCompletionAction', 'After completion', 'postCompletionAction'),
      perProject('migrateMode', 'Migrate as', 'migrateMode'),
      perProject('branchPrefix', 'Branch prefix', 'branchPrefix', {
        description:
          "Put in front of every task branch. Can't start with `velmora/`, which the app keeps for branches it deletes with their worktree.",
      }),
      perProject('branchPush', 'Push the branch', 'branchPush'),
      perProject('pullRequestState', 'Pull request', 'pullRequestState'),
      perProject('pullRequestTemplate', 'Template', 'pullRequestTemplate', {
        global: false,
        description:
          "Automatic picks the repository's default template; set one when the repository has several.",
      }),
      perProject('pullRequestBodyTemplate', 'Description: repository template', 'boolean', {
        description: 'The template file the repository provides for pull requests.',
      }),
      perProject('pullRequestBodyTask', 'Description: task description', 'boolean', {
        description:
          "Copies the task's description into the public pull request. Local task text becomes visible to everyone who can see the repository. References and mentions in it (`#3`, `Fixes #3`, `@name`) are wrapped in code so they don't close issues or notify people.",
      }),
      perProject('pullRequestBodyAiSummary', 'Description: AI-written summary', 'boolean', {
        description:
          "An agent summarizes the branch's commits and changes (with the task's title and plan as context), using the commit message generation agent. With the template on, it follows the template's headings. Neutralized like the task description. If the agent fails, the pull request opens without it.",
      }),
    ],
  },
  {
    id: 'noEnvOverrides',
    label: 'After completion without a worktree',
    description:
      'Tasks that worked in the project folder. Branch prefix and pull request settings come from After completion.',
    fields: [
      perProject('noEnvOverrides', 'Overrides for no-env tasks', 'boolean', {
        description:
          'Tasks that worked in the project folder have no worktree or branch; their changes are uncommitted in the folder. Turn this on to commit those changes after completion. When off, completing them changes nothing in git.',
      }),
      perProject(
        'noEnvPostCompletionAction',
        'After completion (no env)',
        'noEnvPostCompletionAction',
        withNoEnv,
      ),
      perProject('noEnvBranchCheckout', 'Project folder afterwards', 'noEnvBranchCheckout', withNoEnv),
      perProject('noEnvBranchPush', 'Push the branch (no env)', 'branchPush', withNoEnv),
    ],
  },
]

export type TaskSettingsSubtab = 'workflow' | 'steps' | 'sizes' | 'completion'
/**
 * The order also sets the order of the modified subtabs, and decides which subtab wins if a row id
 * matched more than one.
 */
export const taskSettingsSubtabs: readonly {
  value: TaskSettingsSubtab
  label: string
  /**
   * Ids from `taskSettingsFieldGroups`. They are plain strings, so the type check doesn't notice a
   * misspelled one; its group would just be missing.
   */
  groups: readonly string[]
  /** Ids of rows that aren't created from the list of fields. */
  fieldIds: readonly string[]
}[] = [
  {
    value: 'workflow',
    label: 'Workflow',
    groups: ['agents', 'planning', 'review', 'environment'],
    fieldIds: [],
  },
  { value: 'steps', label: 'Steps', groups: ['steps'], fieldIds: ['tasks.step-ai'] },
  { value: 'sizes', label: 'Sizes', groups: [], fieldIds: ['tasks.sizes', 'tasks.size-overrides'] },
  {
    value: 'completion',
    label: 'After completion',
    groups: ['afterCompletion', 'noEnvOverrides'],
    fieldIds: [],
  },
]

/**
 * 'none' is allowed in addition to the shapes, so a chosen value can't be used as a `TaskShape`
 * without checking for it.
 */
export const taskSizeShapeOptions: readonly { label: string; value: TaskShape | 'none' }[] = [
  { label: 'Single thread', value: 'singleThread' },
  { label: 'Thread per step', value: 'threadPerStep' },
  { label: 'Workstreams', value: 'workstreams' },
  { label: 'Slices', value: 'slices' },
  { label: 'Custom workflow only', value: 'none' },
]

/**
 * The minimum and maximum fields share these details, so both accept the same range and both
 * appear only for sizes with this shape.
 */
const workstreams: Details = { ...range(TASK_SIZE_LIMITS.workstreams), shape: 'workstreams' }
const slices: Details = { ...range(TASK_SIZE_LIMITS.slices), shape: 'slices' }
/**
 * These fields edit single sizes, and some ids repeat those in the groups, such as
 * 'maxReviewIterations' and the step modes. That causes no clash because `findTaskSettingsField`
 * doesn't search this list; adding it there would make those ids ambiguous.
 */
export const taskSizeFields: readonly TaskSettingsField[] = [
  ...TASK_WORKFLOW_PHASES.map(step => stepMode(step, `${taskStepLabels[step]} mode`)),
  maxReviewIterations,
  perProject('minWorkstreams', 'Min workstreams', 'number', workstreams),
  perProject('maxWorkstreams', 'Max workstreams', 'number', workstreams),
  perProject('reviewFocuses', 'Review focuses', 'stringList', { max: 8, shape: 'workstreams' }),
  perProject('minSlices', 'Min slices', 'number', slices),
  perProject('maxSlices', 'Max slices', 'number', slices),
  perProject('childSizes', 'Child sizes', 'sizeList', { shape: 'slices' }),
]

/**
 * Searches the groups only, so an id that exists just for sizes, such as 'minSlices', gives
 * undefined.
 */
export function findTaskSettingsField(id: string): TaskSettingsField | undefined {
  return taskSettingsFieldGroups.flatMap(({ fields }) => fields).find(field => field.id === id)
}
export function findTaskStepModeField(step: TaskWorkflowPhase): TaskSettingsField {
  // The assertion holds because the 'steps' group creates a step mode field for every entry of
  // `TASK_WORKFLOW_PHASES`, with an id in this same format. Removing those fields or changing the
  // format would make this return undefined in spite of its type.
  return findTaskSettingsField(`stepModes.${step}`)!
}
export function filterVisibleSettingsFields(
  fields: readonly TaskSettingsField[],
  read: (key: TaskSettingsField['key']) => unknown,
): TaskSettingsField[] {
  // Fields without a condition are always kept, and the order doesn't change.
  return fields.filter(({ visibleWhen }) => !visibleWhen || visibleWhen(read))
}
/** Returns the id of the row that contains a field. Two fields of the same step share a row. */
export function taskSettingsFieldId({ id, key, step }: TaskSettingsField): string {
  // The step is used as it is: 'stepModes.x' and 'maxParallel.x' both give 'tasks.step-x'.
  if (step && (key === 'stepModes' || key === 'maxParallel')) return `tasks.step-${step}`
  // Turns camel case into lower case with hyphens: 'autoCreateEnv' becomes 'auto-create-env', and
  // the row id 'tasks.auto-create-env'. Renaming a field's id therefore changes its row id as
  // well. Only the first dot is replaced, which is enough because ids contain at most one.
  const name = id.replace('.', '-').replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)
  return `tasks.${name}`
}
export function getTaskSettingsGroups(subtab: TaskSettingsSubtab): TaskSettingsFieldGroup[] {
  // The 'sizes' subtab names no groups, so its result is an empty list; its rows are known only
  // through `fieldIds`.
  const groups = taskSettingsSubtabs.find(({ value }) => value === subtab)?.groups ?? []
  return taskSettingsFieldGroups.filter(({ id }) => groups.includes(id))
}
/**
 * Expects a row id as made by `taskSettingsFieldId`, not a field's own id. 'tasks.step-ai' is
 * found directly in the `fieldIds` of 'steps'. 'tasks.auto-create-env' matches a field of the
 * 'environment' group, which belongs to 'workflow'. A row id that matches neither way gives
 * undefined, such as 'tasks.min-slices', whose field is in no group.
 */
export function taskSettingsSubtabOfFieldId(id: string): TaskSettingsSubtab | undefined {
  return taskSettingsSubtabs.find(
    ({ fieldIds, value }) =>
      fieldIds.includes(id) ||
      getTaskSettingsGroups(value).some(({ fields }) =>
        fields.some(field => taskSettingsFieldId(field) === id),
      ),
  )?.value
}
