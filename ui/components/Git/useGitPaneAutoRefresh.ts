import { watch } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { registerActiveGitResource } from '@/store/git/active-resources.ts'
import { subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'

/** Refreshes a pane when it becomes visible, when it shows something else, and when the repository changes. */
export function useGitPaneAutoRefresh(options: {
  /** Identifies the pane's content; null if it has none. */
  identity: () => string | null
  cwd: () => string | null
  /** Whether only new commits and branches cause a refresh, and not edited files. */
  refsOnly?: () => boolean
  refresh: () => Promise<unknown>
  /** Whether the pane lists the changed files of `cwd`. */
  listsChanges?: boolean
}): void {
  const { identity, cwd, refsOnly, refresh, listsChanges } = options
  const isVisible = usePaneDataVisibility()

  watch(
    () => (isVisible.value && identity() && cwd() ? ([identity()!, cwd()!] as const) : null),
    (shown, before, onCleanup) => {
      if (!shown) return
      let [isRunning, isPending, hasEnded] = [false, false, false]
      // Any number of changes during a refresh cause one more refresh.
      const request = async () => {
        isPending = true
        if (isRunning) return
        isRunning = true
        try {
          while (isPending && !hasEnded) {
            isPending = false
            await refresh()
          }
        } finally {
          isRunning = false
        }
      }
      const ends = [
        subscribeGitWorktreeChanges(shown[1], ({ refsChanged }) => {
          if (!(refsOnly?.() && refsChanged === false)) void request()
        }),
        registerActiveGitResource(request, listsChanges ? shown[1] : undefined),
      ]
      onCleanup(() => {
        hasEnded = true
        for (const end of ends) end()
      })
      void request()
    },
    { immediate: true },
  )
}
