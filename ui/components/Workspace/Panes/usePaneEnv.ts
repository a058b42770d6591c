import { envShortLabel, findEnv, isLocalEnvId } from '@shared/project-envs.ts'
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type ComputedRef } from 'vue'
import { getPaneEnvId } from '@/model/workspace/panes/pane-environments.ts'
import { findTab } from '@/model/workspace/tabs/tab-lookup.ts'
import type { WorktreeEnv } from '@/store/workspace/base/project-envs.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export interface PaneEnv {
  envs: ComputedRef<readonly WorktreeEnv[]>
  effectiveEnvId: ComputedRef<string>
  /** The name of that one, also when it isn't known, such as before the worktrees are read. */
  label: ComputedRef<string>
  /** Its folder is no more, and what the pane holds of it can still be read. */
  isGone: ComputedRef<boolean>
  /** Somebody has chosen that it stays there whatever its tab shows. */
  isPinned: ComputedRef<boolean>
  /** There is something to choose. */
  isOffered: ComputedRef<boolean>
  switchTo: (envId: string) => void
  followProject: () => void
}

/** Where a pane works, and how it gets elsewhere. A thread's pane works where the thread does. */
export function usePaneEnv(tabId: () => string, pane: () => LayoutLeaf): PaneEnv {
  const store = useVelmora()
  const tab = computed(() => findTab(store.state, tabId()))
  const project = computed(() => store.getPaneProject(pane()))
  const envs = computed(() => (project.value ? store.getProjectEnvs(project.value.id) : []))
  const effectiveEnvId = computed(() =>
    tab.value && project.value ? getPaneEnvId(pane(), tab.value, project.value.id, envs.value) : 'local',
  )
  const activeEnv = computed(() => findEnv(envs.value, effectiveEnvId.value))
  const pin = (id: string | null) => store.pinPaneEnv(tabId(), pane().id, id)
  return {
    envs,
    effectiveEnvId,
    label: computed(() => activeEnv.value?.label ?? envShortLabel(effectiveEnvId.value)),
    isGone: computed(() => {
      if (activeEnv.value) return activeEnv.value.worktree?.prunable === true
      return !!project.value && !!store.state.git.linkedWorktrees[project.value.id]
    }),
    isPinned: computed(() => !!pane().pinnedEnvId),
    isOffered: computed(
      () =>
        !!project.value &&
        // These stay where they are: a thread and a task where they work, a review at its worktree, a pull request at its
        // branch, and the steps of an automation in the folders that they name.
        !['ai', 'automation', 'gitWorktree', 'pullRequest', 'pullRequestDiff', 'task'].includes(
          pane().binding?.kind ?? '',
        ) &&
        (envs.value.length > 1 || !isLocalEnvId(effectiveEnvId.value)),
    ),
    switchTo(id) {
      const projectActiveEnvId = project.value && store.getActiveEnvId(tabId(), project.value.id)
      pin(id === projectActiveEnvId ? null : id)
    },
    followProject: () => pin(null),
  }
}
