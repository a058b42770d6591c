import type { DiskWorktree } from '@shared/contract/disk-space.ts'
import { buildDiskReviewPrompt } from '@/model/disk-space/worktree-review-prompt.ts'
import { useVelmora } from '../useVelmora.ts'
import { useDiskSpace } from './disk-space-area.ts'

/** More would fill the prompt with what nobody reads at once. */
const MAX_REVIEWED = 10

export const canReviewDiskWorktrees = (): boolean => useDiskSpace().diskSpaceEnabled.value

/** Lets the assistant look at worktrees that may hold work which exists nowhere else. */
export async function reviewBlockedWorktrees(
  worktrees: readonly DiskWorktree[],
  projectName?: string,
): Promise<void> {
  if (!worktrees.length || !canReviewDiskWorktrees()) return
  const { getDiskWorktreeReview } = useDiskSpace()
  const entries = await Promise.all(
    worktrees.slice(0, MAX_REVIEWED).map(async worktree => ({
      worktree,
      review: await getDiskWorktreeReview(worktree.path).catch(() => null),
    })),
  )
  useVelmora().startRailThread({ text: buildDiskReviewPrompt(entries, projectName, worktrees.length) })
}
