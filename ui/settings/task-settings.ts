/*
 * Normalizes the task settings and computes changes to what single projects override. The same
 * rule reader handles the general settings and each project's overrides; its gaps are filled with
 * defaults only in the general settings, so a gap in an override stays visible as "not
 * overridden". Sizes are read first because the rules, retired sizes and overrides are checked
 * against them. The update functions return new objects and remove entries that have become empty.
 */
import type { AgentSelection } from '@shared/ai-modes.ts'
import { validateGitBranchPrefix } from '@shared/git-branch-prefix.ts'
import {
  defaultTaskSettings,
  type TaskProjectOverride,
  type TaskSettings,
} from '@shared/settings/task-settings.ts'
import {
  mapWorkflowPhases,
  normalizeAgentSelection,
  normalizeRetiredTaskSizes,
  normalizeTaskSizeOverrides,
  normalizeTaskSizes,
  parseStepMode,
  type TaskSize,
  type TaskWorkflowPhase,
} from '@shared/task-sizes.ts'
import {
  booleanOrAbsent,
  clampRoundedInt,
  dropAbsentFields,
  isPlainRecord,
  mapRecord,
  trimmedOrAbsent,
} from '@shared/value-coercers.ts'
import { isKeptProject } from './rules.ts'
import type { SettingsNormalizeContext } from './schema-engine.ts'

/**
 * Each pair is the minimum, then the maximum. The field definitions in the settings use the same
 * pairs, so a change here affects both the form and the normalization.
 */
export const taskWorkflowLimits = {
  maxParallel: [0, 64],
  maxConcurrentAgents: [1, 128],
  maxAgentsPerStep: [1, 32],
  maxReviewIterations: [0, 10],
} as const

/**
 * Returns the matching value from the list instead of the raw input, which gives it the narrow
 * type without a cast. The comparison is strict, so other casing or spaces give undefined.
 */
const oneOf =
  <const T extends string>(...values: T[]) =>
  (raw: unknown): T | undefined =>
    values.find(value => value === raw)

/**
 * A null result of the validation means that the prefix is valid.
 */
function branchPrefix(raw: unknown): string | undefined {
  return typeof raw === 'string' && validateGitBranchPrefix(raw) === null ? raw.trim() : undefined
}

/** Reads the rules that exist both in the general task settings and for single projects. Invalid rules are left out. */
function normalizeTaskRules(
  source: Record<string, unknown>,
  sizes: readonly TaskSize[],
): TaskProjectOverride {
  // Takes the bounds by the same key as the value, so that the two can't be mismatched.
  const integer = (key: 'maxAgentsPerStep' | 'maxReviewIterations') =>
    clampRoundedInt(source[key], taskWorkflowLimits[key])
  const flag = (key: string) => booleanOrAbsent(source[key])
  // Absent fields must be removed, not left as undefined: `normalizeTaskSettings` spreads this
  // result over the defaults, and a key holding undefined would overwrite its default.
  return dropAbsentFields({
    maxParallel: mapWorkflowPhases(source.maxParallel, value =>
      clampRoundedInt(value, taskWorkflowLimits.maxParallel),
    ),
    maxAgentsPerStep: integer('maxAgentsPerStep'),
    stepModes: mapWorkflowPhases(source.stepModes, parseStepMode),
    implementationPermissionMode: trimmedOrAbsent(source.implementationPermissionMode),
    autoCreateEnv: flag('autoCreateEnv'),
    autoAcceptSlicePlans: flag('autoAcceptSlicePlans'),
    reviewPlans: flag('reviewPlans'),
    sliceHumanReview: flag('sliceHumanReview'),
    maxReviewIterations: integer('maxReviewIterations'),
    autoCompleteOnApproval: flag('autoCompleteOnApproval'),
    generateReviewRecap: flag('generateReviewRecap'),
    autoArchivePreviousStepThreads: flag('autoArchivePreviousStepThreads'),
    defaultSize: sizes.find(({ id }) => id === source.defaultSize)?.id,
    postCompletionAction: oneOf(
      'nothing',
      'createBranch',
      'migrateToProject',
      'openPullRequest',
    )(source.postCompletionAction),
    branchPrefix: branchPrefix(source.branchPrefix),
    branchPush: oneOf('keepLocal', 'push')(source.branchPush),
    migrateMode: oneOf('merge', 'uncommittedChanges')(source.migrateMode),
    pullRequestState: oneOf('draft', 'ready')(source.pullRequestState),
    pullRequestBodyTemplate: flag('pullRequestBodyTemplate'),
    pullRequestBodyTask: flag('pullRequestBodyTask'),
    pullRequestBodyAiSummary: flag('pullRequestBodyAiSummary'),
    noEnvOverrides: flag('noEnvOverrides'),
    noEnvPostCompletionAction: oneOf(
      'nothing',
      'commitToBranch',
      'openPullRequest',
    )(source.noEnvPostCompletionAction),
    noEnvBranchCheckout: oneOf('returnToCurrentBranch', 'stayOnNewBranch')(source.noEnvBranchCheckout),
    noEnvBranchPush: oneOf('keepLocal', 'push')(source.noEnvBranchPush),
  })
}

/** Returns a path inside a project, relative to its folder. Undefined if it leads elsewhere or is invalid. */
function projectPath(raw: unknown): string | undefined {
  // Backslashes are converted first so that the checks below only deal with one separator:
  // '..\docs\a.md' becomes '../docs/a.md' and is then rejected for its '..' part.
  const path = trimmedOrAbsent(raw)?.replaceAll('\\', '/')
  // A colon in second place means a drive, as in 'C:/a.md'.
  if (!path || path.length > 256 || path.startsWith('/') || path[1] === ':') return undefined
  // Empty parts come from doubled or trailing slashes, so 'docs//a.md' and 'docs/' are rejected
  // too.
  return path.split('/').some(part => part === '' || part === '.' || part === '..') ? undefined : path
}

export function normalizeTaskSettings(raw: unknown, context: SettingsNormalizeContext = {}): TaskSettings {
  const source = isPlainRecord(raw) ? raw : {}
  const defaults = defaultTaskSettings()
  const sizes = normalizeTaskSizes(source.sizes)
  // The rules need the normalized sizes, because a default size is only accepted if its id is
  // among them.
  const rules = normalizeTaskRules(source, sizes)
  const retiredSizes = normalizeRetiredTaskSizes(source.retiredSizes, sizes)
  const projectOverrides = mapRecord(source.projectOverrides, (own, projectId) => {
    if (!isPlainRecord(own) || !isKeptProject(projectId, context, true)) return undefined
    // Only per-project values are read. `maxConcurrentAgents` and `commitReference` are general
    // settings, so they are dropped if they appear in an override.
    return dropAbsentFields({
      ...normalizeTaskRules(own, sizes),
      pullRequestTemplate: projectPath(own.pullRequestTemplate),
      ai: mapWorkflowPhases(own.ai, normalizeAgentSelection),
      sizes: normalizeTaskSizeOverrides(own.sizes, sizes),
    })
  })
  // Order matters: later entries replace earlier ones. `maxParallel` and `stepModes` are merged
  // again step by step, since spreading `rules` alone would replace the whole record, and a stored
  // value for one step would wipe out the defaults of the others. Any commit reference other than
  // 'off' becomes 'trailer'.
  return {
    ...defaults,
    ...rules,
    maxParallel: { ...defaults.maxParallel, ...rules.maxParallel },
    stepModes: { ...defaults.stepModes, ...rules.stepModes },
    maxConcurrentAgents:
      clampRoundedInt(source.maxConcurrentAgents, taskWorkflowLimits.maxConcurrentAgents) ??
      defaults.maxConcurrentAgents,
    sizes,
    ...(retiredSizes && { retiredSizes }),
    commitReference: source.commitReference === 'off' ? 'off' : 'trailer',
    projectOverrides,
  }
}

/** Changes what a project overrides in the task settings. If nothing is left, the project's entry is removed. */
export function updateProjectOverride(
  settings: TaskSettings,
  projectId: string,
  change: (override: TaskProjectOverride) => TaskProjectOverride,
): TaskSettings {
  // A project without an entry starts from an empty override, so `change` doesn't need to handle
  // undefined.
  const { [projectId]: current = {}, ...others } = settings.projectOverrides
  // `change` may clear a field by setting it to undefined; the key is removed before the check for
  // emptiness.
  const next = dropAbsentFields(change(current))
  const projectOverrides = Object.keys(next).length ? { ...others, [projectId]: next } : others
  return { ...settings, projectOverrides }
}

/** Changes the agent that a project uses for a step. Fields that are missing in `patch` stay as they are; null resets a field. */
export function patchTaskAiOverrides(
  override: TaskProjectOverride,
  step: TaskWorkflowPhase,
  patch: { [K in keyof AgentSelection]?: AgentSelection[K] | null },
): TaskProjectOverride {
  const { ai, ...rest } = override
  const { [step]: current, ...others } = ai ?? {}
  // Undefined is dropped before the merge and null after it. With current { a: 1, b: 2 } and patch
  // { a: null, b: undefined }, the merge gives { a: null, b: 2 } and the filter leaves { b: 2 }.
  // Filtering null before the merge would bring the old `a` back.
  const patched = Object.entries({ ...current, ...dropAbsentFields(patch) }).filter(
    ([, value]) => value !== null,
  )
  // Emptiness moves upwards: a step without fields is removed, and `ai` is removed with its last
  // step. `listModifiedTaskSubtabs` relies on this, as it takes any step in `ai` for a change.
  const next = patched.length ? { ...others, [step]: Object.fromEntries(patched) as AgentSelection } : others
  return Object.keys(next).length ? { ...rest, ai: next } : rest
}
