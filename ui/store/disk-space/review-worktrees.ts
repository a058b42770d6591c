/*
 * Asks the app's AI assistant to review worktrees that are blocked from cleanup. The reviews are
 * first fetched from the backend in parallel, then put into a prompt and sent with a context that
 * names the worktrees. Nothing is sent if the list is empty or the assistant or disk space is
 * unavailable.
 */
import type { DiskWorktree } from '@shared/contract/disk-space.ts'
import type { AppAiContext } from '@/model/assistant/app-ai-contexts.ts'
import { buildDiskReviewPrompt } from '@/model/disk-space/worktree-review-prompt.ts'
import { askAppAi } from '../assistant/ask-app-ai.ts'
import { canUseAppAiAssistant } from '../assistant/assistant-access.ts'
import { state } from '../app/state.ts'
import { useDiskSpace } from './disk-space-area.ts'

/** How many worktrees an agent is asked to review at once. More would make the prompt too long. */
const MAX_REVIEWED = 10

export const canReviewDiskWorktrees = (): boolean =>
  useDiskSpace().diskSpaceEnabled.value && canUseAppAiAssistant(state.settings)

/**
 * The list must not be empty, since the first worktree supplies the ids. A given project name
 * selects the plural form even for one worktree. With 14 worktrees, the label says 14 while
 * `paths` has the first 10.
 */
function describeContext(worktrees: readonly DiskWorktree[], projectName?: string): AppAiContext {
  const [first] = worktrees as readonly [DiskWorktree, ...DiskWorktree[]]
  const isSingle = projectName === undefined && worktrees.length === 1
  return {
    contextId: isSingle
      ? `disk-worktree:${first.path}`
      : `disk-worktrees:${first.projectId ?? first.projectName}`,
    kind: 'diskWorktree',
    label: isSingle
      ? `Worktree ${first.branch || first.path}`
      : `${projectName ?? first.projectName}: ${worktrees.length} blocked worktrees`,
    projectId: first.projectId ?? null,
    paths: worktrees.slice(0, MAX_REVIEWED).map(({ path }) => path),
  }
}

export async function reviewBlockedWorktrees(
  worktrees: readonly DiskWorktree[],
  projectName?: string,
): Promise<void> {
  if (!worktrees.length || !canReviewDiskWorktrees()) return
  const { getDiskWorktreeReview } = useDiskSpace()
  // A review that can't be fetched becomes null, so one failure doesn't stop the request for the
  // others.
  const entries = await Promise.all(
    worktrees.slice(0, MAX_REVIEWED).map(async worktree => ({
      worktree,
      review: await getDiskWorktreeReview(worktree.path).catch(() => null),
    })),
  )
  // The prompt also gets the full number, because `entries` may have been cut to the limit.
  askAppAi({
    text: buildDiskReviewPrompt(entries, projectName, worktrees.length),
    context: describeContext(worktrees, projectName),
  })
}
