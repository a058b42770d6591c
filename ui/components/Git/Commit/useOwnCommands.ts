import { nextTick, watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { lastCommandAt } from '@/platform/last-command.ts'
import { useVelmora } from '@/store/useVelmora.ts'

/** By then it is done, noticed and read. */
const COMMAND_MS = 3000

/** For what somebody changes in the repository by a command in a terminal, to which a pane must not hold them as to a stranger's work. */
export function useOwnCommands(
  place: () => {
    projectId: string
    /** Null in the project's own folder. */ worktreePath: string | null
  } | null,
): {
  /** Whether what the pane learns now may come of one: given just before, or while the pane was out of sight. */
  isOwnCommand: () => boolean
  /** Reads what a command has only just changed. */
  catchUp: () => Promise<void>
} {
  const { refreshGitLinkedWorktree, refreshGitWorktree } = useVelmora()
  const isVisible = usePaneDataVisibility()
  let [leftAt, shownAt] = [-Infinity, performance.now()]
  watch(
    isVisible,
    isShown => {
      if (isShown) shownAt = performance.now()
      else leftAt = performance.now()
    },
    { flush: 'sync' },
  )
  function isOwnCommand(): boolean {
    const givenAt = lastCommandAt()
    const learnableAt = givenAt > leftAt ? Math.max(givenAt, shownAt) : givenAt
    return performance.now() - learnableAt < COMMAND_MS
  }
  return {
    isOwnCommand,
    async catchUp() {
      const { projectId, worktreePath } = place() ?? {}
      if (!projectId || !isOwnCommand()) return
      // What can't be read now is told by what follows.
      if (worktreePath)
        await refreshGitLinkedWorktree(projectId, worktreePath, { rethrow: true }).catch(() => {})
      else await refreshGitWorktree(projectId, { silent: true })
      await nextTick()
    },
  }
}
