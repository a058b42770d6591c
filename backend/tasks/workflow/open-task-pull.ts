import { join } from 'node:path'
import type { PostCompletionResult, Task } from '@shared/contract/task-records.ts'
import type { EffectiveTaskSettings } from '@shared/tasks/effective-settings.ts'
import type { AgentWork } from '../../ai/work-threads.ts'
import { MAX_TEMPLATE } from '../../pull-requests/git/new-pull.ts'
import { readPlainFile } from '../../read-plain-file.ts'

export interface TaskForge {
  /** The repository's name at its forge; null if it has none. */
  findRepo(cwd: string): Promise<string | null>
  /** Pushes the branch, then opens a pull request or returns the existing one. */
  open(wanted: {
    cwd: string
    head: string
    base: string | null
    title: string
    /** Called with the repository's template. */
    body: (template: string) => Promise<string>
    draft: boolean
    signal: AbortSignal
  }): Promise<{ repoFullName: string; number: number; alreadyExisted: boolean }>
  /** Writes a summary of the branch's changes. */
  describe(
    wanted: { projectId: string; cwd: string; head: string; base: string | null; about: string },
    ask: AgentWork['ask'],
  ): Promise<string | null>
}

/** Puts references and mentions into code marks, so that they close no issues and notify nobody. */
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
  /** A folder of the repository that has the branch. */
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
    const own = ownTemplate
      ? await readPlainFile(join(projectCwd, ownTemplate), MAX_TEMPLATE).catch(() => null)
      : null
    const chosen = own?.toString() ?? usual
    const template = settings.pullRequestBodyTemplate.value ? chosen : ''
    const about = [task.title, task.body, template && `Follow the headings of this template:\n${template}`]
      .filter(Boolean)
      .join('\n\n')
    const wanted = { projectId: task.projectId, cwd, head: branch, base, about }
    // Open the pull request even if the summary fails.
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
