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
  label: ComputedRef<string>
  /** Whether the pane's worktree was deleted. What the pane shows can still be read. */
  isGone: ComputedRef<boolean>
  /** Whether the pane stays in its environment when the tab changes to another one. */
  isPinned: ComputedRef<boolean>
  isOffered: ComputedRef<boolean>
  switchTo: (envId: string) => void
  followProject: () => void
}

/**
 * The environment of a pane, which is the project's folder or one of its worktrees, and functions to change it. A pane with a
 * thread uses that of the thread.
 */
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
        // The environment of these panes can't be chosen. It comes from what they show, such as a thread, a task or a branch.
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
