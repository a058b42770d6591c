import { useThrottleFn, watchDebounced } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { getActivePlatformAdapter } from '@/platform/backend-bridge.ts'
import { type GitWorktreeChangedNotice, subscribeGitWorktreeChanges } from '@/store/git/worktree-watch.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const LOOK_MS = 1000

/** Keeps the environments of visible projects up to date. Returns a function that refreshes them now. */
export function useEnvRefresh(
  projectIds: () => readonly string[],
  isShown: () => boolean,
): () => Promise<void> {
  const store = useVelmora()
  const { state, activeTab, getProjectById, getTabEnvProjects, refreshProjectCheckout, refreshProjectEnvs } =
    store
  // Projects are refreshed one after another, as each refresh starts several processes.
  async function refresh(wanted: readonly string[]): Promise<void> {
    for (const id of wanted) if (isShown()) await refreshProjectEnvs(id)
  }
  watch(
    () => (isShown() ? projectIds().join('\n') : ''),
    () => void refresh(projectIds()),
    { immediate: true },
  )
  // Follow changes by terminals and agents.
  watch(
    () => (isShown() ? projectIds().join('\n') : ''),
    (shown, _, onCleanup) => {
      const ends = shown.split('\n').flatMap(id => {
        const path = getProjectById(id)?.path
        const follow = () => void refreshProjectEnvs(id)
        // Limit how often changed files are read, because an agent may change files all the time.
        const look = useThrottleFn(() => refreshProjectCheckout(id), LOOK_MS, true)
        const hear = ({ refsChanged }: GitWorktreeChangedNotice) =>
          void (refsChanged === false ? look() : follow())
        return path ? [subscribeGitWorktreeChanges(path, hear)] : []
      })
      onCleanup(() => ends.forEach(end => end()))
    },
    { immediate: true },
  )
  // Worktrees are outside of the project's folder, so their changes aren't reported with it.
  const listWorktrees = () =>
    projectIds().flatMap(id =>
      store.getGitLinkedWorktrees(id).flatMap(({ path, prunable }) => (prunable ? [] : path)),
    )
  watch(
    () => (isShown() ? listWorktrees().join('\n') : ''),
    (shown, _, onCleanup) => {
      const ends = shown.split('\n').flatMap(path => {
        const found = store.getGitLinkedWorktreeForPath(path)
        if (!found) return []
        const look = () => store.refreshGitLinkedWorktreeSummary(found.projectId, path)
        return [subscribeGitWorktreeChanges(path, useThrottleFn(look, LOOK_MS, true))]
      })
      onCleanup(() => ends.forEach(end => end()))
    },
    { immediate: true },
  )
  onScopeDispose(
    getActivePlatformAdapter().window.onFocusChanged(focused => void (focused && refresh(projectIds()))),
  )
  // Refreshes whenever a terminal starts or stops running something, because that may have changed files or branches.
  const running = () =>
    Object.values(state.paneStatuses)
      .filter(({ displayStatus }) => displayStatus === 'running')
      .map(({ key }) => key)
      .join('\n')
  watchDebounced(
    running,
    () => {
      const inTab = getTabEnvProjects(activeTab.value?.id ?? '').map(({ id }) => id)
      void refresh(projectIds().filter(id => inTab.includes(id)))
    },
    { debounce: 300 },
  )
  return () => refresh(projectIds())
}
