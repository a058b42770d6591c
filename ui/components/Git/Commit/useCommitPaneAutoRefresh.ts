import { useEventListener } from '@vueuse/core'
import { computed, ref, watch, watchEffect } from 'vue'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import { registerActiveGitResource } from '@/store/git/active-resources.ts'
import { subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function useCommitPaneAutoRefresh(
  projectId: () => string | null,
  isBusy: () => boolean,
  worktreePath: () => string | null,
  isGone: () => boolean,
): void {
  const store = useVelmora()
  const isVisible = usePaneDataVisibility()
  const running = ref(0)
  const isStale = ref(true)

  const path = computed(() => {
    const id = projectId()
    return id && isVisible.value ? (worktreePath() ?? store.getProjectById(id)?.path ?? null) : null
  })
  async function read(id: string, linked: string | null): Promise<unknown> {
    // The pane itself shows that reading has failed, so no toast is needed.
    const how = { silent: true }
    if (!linked)
      return await Promise.all([store.refreshGitWorktree(id, how), store.refreshGitProjectSummary(id, how)])
    return isGone()
      ? await store.refreshGitLinkedWorktrees(id)
      : await store.refreshGitLinkedWorktree(id, linked)
  }
  async function refresh(): Promise<void> {
    const id = projectId()
    if (!id) return
    running.value++
    await read(id, worktreePath())
    running.value--
  }
  const markStale = () => void (isStale.value = true)

  watch([path, isGone], markStale)
  watchEffect(() => {
    if (!isStale.value || !path.value || isBusy() || running.value) return
    isStale.value = false
    void refresh()
  })
  watch(
    path,
    (cwd, _, onCleanup) => {
      if (!cwd) return
      const ends = [subscribeGitWorktreeChanges(cwd, markStale), registerActiveGitResource(refresh, cwd)]
      onCleanup(() => ends.forEach(end => end()))
    },
    { immediate: true },
  )
  useEventListener(window, 'focus', markStale)
}
