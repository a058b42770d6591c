import type { PostCompletionResult, Task } from '@shared/contract/task-records.ts'
import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import { MAX_TEMPLATE } from '../../pull-requests/git/new-pull.ts'
import { resolveInside } from '../../resolve-inside.ts'
import { readPlainFile } from '../../read-plain-file.ts'

export interface TaskForge {
  /**
   * Returns the name of a folder's repository at its forge. Null if it has none. Throws if the forge's repository lacks the branch
   * `base`.
   */
  findRepo(cwd: string, base: string | null): Promise<string | null>
  /** Pushes the branch and opens a pull request. If there is one already, returns that. */
  open(wanted: {
    cwd: string
    head: string
    base: string | null
    title: string
    /** Returns the pull request's text. Gets the template that the repository has for it. */
    body: (template: string) => Promise<string>
    draft: boolean
    signal: AbortSignal
  }): Promise<{ repoFullName: string; number: number; alreadyExisted: boolean }>
  /** Lets an agent write a summary of the branch's changes. */
  describe(
    wanted: { projectId: string; cwd: string; head: string; base: string | null; about: string },
    ask: AgentWork['ask'],
  ): Promise<string | null>
}

/**
 * Puts references such as #1 and names such as @somebody into code marks. Otherwise, the forge would close issues and notify
 * people.
 */
export const neutralize = (text: string): string =>
  text
    .split(/(```[\s\S]*?```|`[^`\n]*`)/)
    .map((part, i) =>
      i % 2
        ? part
        : part.replaceAll(
            /(?:\b(?:close[sd]?|fix(?:e[sd])?|resolve[sd]?)\s+)?(?:[\w.-]+\/[\w.-]+)?#\d+\b|(?<![\w@])@[\w-]+(?:\/[\w-]+)?/gi,
            '`$&`',
          ),
    )
    .join('')

interface TaskWork {
  task: Task
  /** A folder of the repository that has the branch. It may be the worktree or the project's own. */
  cwd: string
  projectCwd: string
  branch: string
  base: string | null
  settings: EffectiveTaskSettings['effective']
  signal: AbortSignal
}

export async function openTaskPull(
  forge: TaskForge,
  work: AgentWork,
  { task, cwd, projectCwd, branch, base, settings, signal }: TaskWork,
): Promise<Pick<PostCompletionResult, 'pullRequest' | 'pullRequestOutcome'>> {
  const isDraft = settings.pullRequestState.value === 'draft'
  const ownTemplate = settings.pullRequestTemplate.value
  const body = async (usual: string) => {
    // The template's text becomes public, so it is read only if it really lies in the project.
    const path = ownTemplate ? resolveInside(projectCwd, ownTemplate) : null
    const own = path && (await readPlainFile(path, MAX_TEMPLATE).catch(() => null))
    const chosen = own?.toString() ?? usual
    const template = settings.pullRequestBodyTemplate.value ? chosen : ''
    const about = [task.title, task.body, template && `Follow the headings of this template:\n${template}`]
      .filter(Boolean)
      .join('\n\n')
    const wanted = { projectId: task.projectId, cwd, head: branch, base, about }
    // If the summary fails, the pull request is still opened, without one.
    const summary = settings.pullRequestBodyAiSummary.value
      ? await forge.describe(wanted, request => work.ask(request)).catch(() => null)
      : null
    const description = settings.pullRequestBodyTask.value ? neutralize(task.body) : ''
    return [summary ? neutralize(summary) : template, description].filter(Boolean).join('\n\n')
  }
  const wanted = { cwd, head: branch, base, title: task.title, body, draft: isDraft, signal }
  const { repoFullName, number, alreadyExisted } = await forge.open(wanted)
  return {
    pullRequest: { repoFullName, number },
    pullRequestOutcome: alreadyExisted ? 'alreadyOpen' : isDraft ? 'openedDraft' : 'openedReady',
  }
}
