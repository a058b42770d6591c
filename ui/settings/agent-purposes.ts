/*
 * Lists the purposes for which the app uses an AI model and names, for each, the settings fields
 * that hold the choice. Entries contain keys, not values, so a reader looks the current choice up
 * in the settings. Two helpers derive those keys from a purpose's id, which leaves most entries
 * with only their texts and exceptions. The functions at the end go the other way, from purposes
 * to their keys and then to the changes that clear them.
 */
import type { AppSettings } from '@shared/settings/app-settings.ts'

type Key = keyof AppSettings
export interface AgentPurpose {
  id: string
  label: string
  description: string
  /** Whether a custom agent can be chosen for this purpose, or only a model. */
  allowsAgents: boolean
  providerKey: Key
  modelKey: Key
  /**
   * Absent if the purpose has no setting for effort. The same holds for `speedKey`, and
   * `agentPurposeKeys` skips what is absent.
   */
  effortKey?: Key
  speedKey?: Key
  /** Meaning of an empty choice: an error ("required"), the feature is off, or the default agent is used. */
  agentMode: 'required' | 'optional-off' | 'optional-default'
}
/**
 * Each name is the prefix of settings keys. Adding one compiles only if `AppSettings` has matching
 * `…Provider` and `…Model` fields.
 */
type Name =
  | 'aiTitle'
  | 'gitCommitMessage'
  | 'aiCompletion'
  | 'terminalCommandSuggestion'
  | 'automationModify'
  | 'appAiPrompt'
  | 'prSemanticGrouping'
  | 'gitCommitSplit'
  | TaskName
/**
 * These names also need `…Effort` and `…Speed` fields, because `taskPurpose` derives them.
 */
type TaskName = 'taskPlanning' | 'taskImplementation' | 'taskReview'

/**
 * For example, 'aiTitle' yields the keys `aiTitleProvider` and `aiTitleModel`. `extra` is spread
 * last, so it can replace what was derived before it, such as `agentMode`.
 */
const purpose = (
  id: Name,
  label: string,
  description: string,
  extra: Partial<AgentPurpose> = {},
): AgentPurpose => ({
  id,
  label,
  description,
  allowsAgents: false,
  providerKey: `${id}Provider`,
  modelKey: `${id}Model`,
  agentMode: 'optional-default',
  ...extra,
})
const taskPurpose = (id: TaskName, label: string, description: string) =>
  purpose(id, label, description, { allowsAgents: true, effortKey: `${id}Effort`, speedKey: `${id}Speed` })

/**
 * The first entry is written out, because its keys start with `defaultAi` rather than with its id,
 * so `purpose` couldn't derive them.
 */
export const aiAgentPurposes: readonly AgentPurpose[] = [
  {
    id: 'default',
    label: 'Default AI agent',
    description: 'Used when opening new AI panes and as the fallback for tasks below.',
    allowsAgents: false,
    providerKey: 'defaultAiProvider',
    modelKey: 'defaultAiModel',
    speedKey: 'defaultAiSpeed',
    agentMode: 'required',
  },
  purpose(
    'aiTitle',
    'Thread title generation',
    'Names new AI threads — and the unnamed worktree env they run in — from the first prompt. Set to Off to keep the prompt as the title.',
    { agentMode: 'optional-off' },
  ),
  purpose(
    'gitCommitMessage',
    'Commit message generation',
    'Drafts Conventional Commit subjects from staged changes (or unstaged when nothing is staged).',
  ),
  purpose(
    'aiCompletion',
    'Terminal inline completion',
    'Replaces the terminal autocomplete ghost text with an AI-generated suggestion. Set to Off to keep the regular ghost text.',
    { agentMode: 'optional-off' },
  ),
  purpose(
    'terminalCommandSuggestion',
    'Terminal AI command',
    'Powers the AI command suggestion menu in a terminal pane.',
  ),
  purpose(
    'automationModify',
    'Automation graph modifier',
    'Powers automation graph edits requested through App AI. Falls back to the default AI agent.',
  ),
  purpose(
    'appAiPrompt',
    'Orvo',
    'Powers Orvo threads that manage the app. Falls back to the default AI agent.',
  ),
  purpose(
    'prSemanticGrouping',
    'PR semantic grouping',
    "Groups a pull request's changed files into labelled review groups. Falls back to the default AI agent.",
    { allowsAgents: true, effortKey: 'prSemanticGroupingEffort' },
  ),
  purpose(
    'gitCommitSplit',
    'Split commits',
    "Splits the working tree's changes into a series of commits to review. Falls back to the default AI agent.",
    { allowsAgents: true, effortKey: 'gitCommitSplitEffort' },
  ),
  taskPurpose(
    'taskPlanning',
    'Task planning',
    'Plans tasks entering Todo. Projects and tasks can override it.',
  ),
  taskPurpose(
    'taskImplementation',
    'Task implementation',
    'Implements planned tasks. Projects and tasks can override it.',
  ),
  taskPurpose('taskReview', 'Task review', 'Reviews implemented tasks. Projects and tasks can override it.'),
]

export function agentPurposeKeys({ providerKey, modelKey, effortKey, speedKey }: AgentPurpose): Key[] {
  // The filter also narrows the type, so that the result contains no undefined keys.
  return [providerKey, modelKey, effortKey, speedKey].filter(key => key !== undefined)
}
/** Returns the changes that reset these choices to the default agent. Empty if nothing is set. */
export function resetAgentPurposeKeys(
  purposes: readonly AgentPurpose[],
  settings: AppSettings,
): Partial<AppSettings> {
  // `?? null` treats a missing value like null. Other values count as set, even false or an empty
  // text.
  const set = purposes.flatMap(agentPurposeKeys).filter(key => (settings[key] ?? null) !== null)
  // If only `aiTitleModel` is set, the result is `{ aiTitleModel: null }`.
  return Object.fromEntries(set.map(key => [key, null]))
}
