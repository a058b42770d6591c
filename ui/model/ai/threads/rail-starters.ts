/*
 * Suggests prompts that suit what is on screen. Without a project, a fixed list that spans
 * projects is returned; otherwise the kind of the active pane's binding decides, and a kind
 * without a case, or no binding, yields an empty list.
 */
import type { PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { formatPullRequestNumber } from '@/model/pull-requests/references.ts'

export interface PromptSuggestion {
  icon: string
  label: string
  /** The prompt is addressed to the built-in assistant. */
  orvo: boolean
  /** The output of the active pane is sent with the prompt. */
  withOutput?: true
}
const starter = (icon: string, label: string, orvo = false): PromptSuggestion => ({
  icon: `i-lucide-${icon}`,
  label,
  orvo,
})
/**
 * This same array is returned on each call without a project, so callers must not change it.
 */
const ACROSS_PROJECTS = [
  starter('circle-help', "What's waiting on me?", true),
  starter('panels-top-left', 'Start a thread in each project to…', true),
  starter('git-branch', 'Clean merged worktrees everywhere', true),
  starter('list', 'Summarize what my threads did today', true),
]

export function buildRailStarters(options: {
  projectId: string | null
  binding: PaneBinding | null
  paneLabel: string
  hasFailed: boolean
}): PromptSuggestion[] {
  const { binding, hasFailed, paneLabel, projectId } = options
  if (projectId === null) return ACROSS_PROJECTS
  switch (binding?.kind) {
    case 'pullRequest':
    case 'pullRequestDiff':
      return [
        starter(
          'git-pull-request',
          `Summarize unresolved comments on ${formatPullRequestNumber(binding, binding.number)}`,
        ),
      ]
    case 'task':
      // A task binding can have a label but no task id; then there is nothing to start and no
      // prompt is offered.
      return binding.taskId ? [starter('circle-dot', `Start ${binding.label} in a new worktree`, true)] : []
    case 'script':
    case 'shell':
    case 'customScript':
      // Only a failure is worth a prompt here, and it is the one suggestion that sends the output
      // along. An empty pane label also falls back to the general wording, which ?? would not do.
      return hasFailed
        ? [
            {
              ...starter('terminal', `Explain the failure in ${paneLabel || 'the terminal'}`),
              withOutput: true,
            },
          ]
        : []
    default:
      return []
  }
}
