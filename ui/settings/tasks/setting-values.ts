/*
 * Translates task setting values between their stored form and the text shown to the user. The
 * tables of choices and descriptions are keyed by field kind and then by the stored value as a
 * string, so options, formatting and explanations all look a value up the same way. Kinds that
 * refer to task sizes have no table and work on the list of sizes the caller passes in. Formatted
 * text can then be combined with the source of the value to show where a setting comes from.
 */
import type { TaskSettingSource } from '@shared/contract/task-records.ts'
import { parseTaskShape, type TaskSize, taskSizeLabel } from '@shared/task-sizes.ts'
import type { TaskFieldKind } from './fields.ts'

/**
 * The value is a string for every kind, booleans included; `parseTaskSettingChoice` turns it back
 * into what is stored.
 */
export interface TaskSettingChoice {
  label: string
  value: string
}
const taskSettingScopeLabels: Readonly<Record<TaskSettingSource, string>> = {
  default: 'default',
  global: 'global',
  project: 'from project',
  task: 'this task',
}

/**
 * Options appear in the order in which the keys are written, so reordering a table below reorders
 * its list.
 */
const choices = (values: Readonly<Record<string, string>>): TaskSettingChoice[] =>
  Object.entries(values).map(([value, label]) => ({ label, value }))
/**
 * Kinds without a fixed set of values are missing here. `taskSettingOptions` then gives an empty
 * list and `formatTaskSettingValue` shows the raw text.
 */
const CHOICES: Partial<Record<TaskFieldKind, TaskSettingChoice[]>> = {
  boolean: choices({ true: 'On', false: 'Off' }),
  stepMode: choices({ ai: 'AI', human: 'Human' }),
  permissionMode: choices({ fullAccess: 'Full access', default: 'Ask for permissions' }),
  commitReference: choices({ trailer: 'Refs: task#N', off: 'None' }),
  postCompletionAction: choices({
    nothing: 'Do nothing',
    createBranch: 'Create branch',
    migrateToProject: 'Migrate to project folder',
    openPullRequest: 'Create branch and open pull request',
  }),
  branchPush: choices({ keepLocal: 'Keep it local', push: 'Push it' }),
  migrateMode: choices({ merge: 'Merge', uncommittedChanges: 'Uncommitted changes' }),
  pullRequestState: choices({ draft: 'Draft', ready: 'Ready for review' }),
  noEnvPostCompletionAction: choices({
    nothing: 'Do nothing',
    commitToBranch: 'Commit to a branch',
    openPullRequest: 'Commit to a branch and open pull request',
  }),
  noEnvBranchCheckout: choices({
    returnToCurrentBranch: 'Back on its branch',
    stayOnNewBranch: 'Stay on the new branch',
  }),
}
export function taskSettingOptions(kind: TaskFieldKind, sizes: readonly TaskSize[]): TaskSettingChoice[] {
  const toChoice = ({ id, label }: TaskSize) => ({ label, value: id })
  if (kind === 'size') return sizes.map(toChoice)
  // A list of sizes offers fewer choices than a single size: sizes whose shape doesn't parse and
  // those with the shape `slices` are left out.
  if (kind === 'sizeList')
    return sizes.filter(({ shape }) => parseTaskShape(shape) && shape !== 'slices').map(toChoice)
  return CHOICES[kind] ?? []
}

/**
 * The inner keys must match the choice values of the same kind in `CHOICES`; a key that differs
 * would simply never be found.
 */
const DESCRIPTIONS: Partial<Record<TaskFieldKind, Readonly<Record<string, string>>>> = {
  postCompletionAction: {
    nothing: 'The worktree and its branch stay as they are.',
    createBranch:
      "Moves the task's worktree onto a branch named with the prefix and the task, such as `task/12-fix-login`, at the same commit. Later fixes commit to that branch. The worktree stays. Tasks without a worktree of their own are completed without it.",
    migrateToProject:
      "Brings the worktree's work into the branch checked out in the project folder when that branch is the one the worktree was made from.",
    openPullRequest:
      "Creates the task branch, pushes it (never force-pushing) and opens a pull request against the branch the worktree was made from, linked to the task, on the project's forge.",
  },
  pullRequestState: {
    draft: "A draft can't be merged until someone marks it ready.",
    ready: 'Reviewers can merge it as soon as checks pass.',
  },
  migrateMode: {
    merge:
      "Merges the worktree's branch, then removes the worktree and its internal branch. Refused when uncommitted changes in the project folder are in the way or the merge conflicts; nothing is left half-merged.",
    uncommittedChanges:
      "Applies the worktree's changes to the project folder without committing, and keeps the worktree and its branch. Refused when files it touches already have uncommitted edits. While the changes stay uncommitted, AI implementation of other tasks in the project folder waits for them.",
  },
  noEnvPostCompletionAction: {
    nothing: "Completing changes nothing in git: the agent's changes stay uncommitted in the project folder.",
    commitToBranch:
      'Commits only the files the agent changed onto a new branch named with the prefix. Refused when the project folder has other uncommitted edits, or files the agent changed had edits from before it started. Commit hooks run.',
    openPullRequest: 'Also pushes the branch and opens a pull request with the pull request settings above.',
  },
  noEnvBranchCheckout: {
    returnToCurrentBranch:
      "Commits on the new branch, then switches the project folder back to the branch it was on: the agent's changes leave the folder and live on the new branch.",
    stayOnNewBranch: 'The project folder stays on the new branch after the commit.',
  },
  branchPush: {
    keepLocal: 'Nothing leaves this machine.',
    push: 'Pushes the branch to the remote `git push` would use and sets its upstream. Never force-pushes: a rejected push fails the completion.',
  },
}
/** Returns a text that explains a value. Undefined if the value needs no explanation. */
export function describeTaskSettingValue(kind: TaskFieldKind, value: unknown): string | undefined {
  // Converting to a string lets any value be looked up. Null becomes the key `null`, which no
  // table has, so the result is undefined.
  return DESCRIPTIONS[kind]?.[String(value)]
}

/**
 * Gives the text for a stored value. A value that no size or choice matches is mostly shown as it
 * is, so an outdated id stays visible instead of turning blank.
 */
export function formatTaskSettingValue(
  kind: TaskFieldKind,
  value: unknown,
  sizes: readonly TaskSize[],
): string {
  // Without this check, a missing value would be shown as the word "null" or "undefined".
  const text = value === null || value === undefined ? '' : String(value as string)
  switch (kind) {
    case 'boolean':
      // Tests the value itself, not its text, so null and undefined count as Off.
      return value ? 'On' : 'Off'
    case 'size':
      // An id that is no longer among the sizes has no label and is shown itself.
      return taskSizeLabel(text, sizes) ?? text
    case 'sizeList':
      return Array.isArray(value) ? value.map(id => taskSizeLabel(String(id), sizes)).join(', ') : ''
    case 'stringList':
      return Array.isArray(value) ? value.join('; ') : ''
    case 'pullRequestTemplate':
      // An empty template or prefix is a meaningful setting, so it gets words of its own instead
      // of a blank.
      return text || 'Automatic'
    case 'branchPrefix':
      return text || 'No prefix'
    default:
      return CHOICES[kind]?.find(choice => choice.value === text)?.label ?? text
  }
}
export const formatTaskSettingSource = (valueText: string, source: TaskSettingSource) =>
  `${valueText} · ${taskSettingScopeLabels[source]}`
/**
 * Names the inherited value when both it and its source are known: "On" from `project` gives
 * "Inherit (On · from project)". An empty text counts as unknown and gives plain "Inherit".
 */
export function formatInheritLabel(valueText?: string | null, source?: TaskSettingSource | null): string {
  return valueText && source ? `Inherit (${formatTaskSettingSource(valueText, source)})` : 'Inherit'
}
/**
 * Reverses the string form of a choice: for a boolean, `true` gives true and any other text gives
 * false. Other kinds keep the string.
 */
export const parseTaskSettingChoice = (kind: TaskFieldKind, choice: string): unknown =>
  kind === 'boolean' ? choice === 'true' : choice
