import { useOverlay } from '@nuxt/ui/composables'
import type { Project } from '@shared/contract/workspace.ts'
import { worktreeTitle } from '@shared/project-envs.ts'
import { type OfferedMenu, offerMenus } from '@/commands/palette/offered-menus.ts'
import { getPaletteProjectId } from '@/commands/active-project.ts'
import { isWorkspaceCovered } from '@/commands/shortcuts/shortcut-target.ts'
import EnvNameModal from '@/components/ProjectExplorer/Environments/EnvNameModal.vue'
import { useEnvRowActions } from '@/components/ProjectExplorer/Environments/useEnvRowActions.ts'
import { useScriptsRowActions } from '@/components/ProjectExplorer/Scripts/useScriptsRowActions.ts'
import { useProjectMenu } from '@/components/ProjectExplorer/useProjectMenu.ts'
import { scriptNode, terminalNode } from '@/model/explorer/scripts-tree.ts'
import { computedEach } from '@/store/app/computed-each.ts'
import { findMeantWorktree } from '@/store/git/meant-worktree.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'

export function usePaletteMenus(): void {
  const store = useVelmora()
  const overlay = useOverlay()
  const menuOfProject = useProjectMenu()
  const { menuOf } = useEnvRowActions(
    () => store.state.activeTabId,
    naming => void overlay.create(EnvNameModal, { destroyOnClose: true }).open({ naming }),
  )

  const { menuOf: menuOfScript } = useScriptsRowActions()

  offerMenus(() => {
    const { explorer } = store.state
    const paneId = isWorkspaceCovered(store) ? null : store.activePaneId.value
    const binding = store.getPaneBinding(paneId ?? '')
    const script = binding?.kind === 'script' ? store.getScriptById(binding.scriptId) : null
    const node = script
      ? scriptNode(script, script.projectId, explorer.pinnedScriptIds)
      : binding?.kind === 'shell' && terminalNode(binding, explorer)
    return node
      ? [{ id: node.id, kind: node.kind, name: node.label, isInHand: true, items: menuOfScript(node) }]
      : []
  })
  /** Menus by project. They are kept, because a change in one project would otherwise build the menus of all again. */
  const menusOf = computedEach((project: Project) => {
    const { id: projectId, name } = project
    const worktrees = store.getProjectEnvs(projectId).flatMap(env => {
      const { label, worktree } = env
      if (!worktree) return []
      const title = worktreeTitle(worktree, store.getAiThreadSummary(worktree.threadId ?? '')?.title)
      const menu = {
        id: env.id,
        kind: 'worktree environment',
        name: label,
        description: title === label ? name : `${title} · ${name}`,
        projectId,
        items: menuOf(project, env),
      }
      return [{ menu, worktree }]
    })
    const own = { id: projectId, kind: 'project', name, projectId, items: menuOfProject(project) }
    return { own, worktrees }
  })
  offerMenus(() => {
    const { activeTabId: tabId } = store.state
    const paneId = store.activePaneId.value
    const inUse = getPaletteProjectId(store)
    return orderedProjects(store).flatMap((project): OfferedMenu[] => {
      const meant = findMeantWorktree(store, project.id, paneId ? { tabId, paneId } : null)
      const { own, worktrees } = menusOf(project)
      return [
        ...worktrees.map(({ menu, worktree }) => ({ ...menu, isInHand: worktree === meant })),
        { ...own, isInHand: project.id === inUse && !meant },
      ]
    })
  })
}
