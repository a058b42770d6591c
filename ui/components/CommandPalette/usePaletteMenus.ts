import { useOverlay } from '@nuxt/ui/composables'
import { worktreeTitle } from '@shared/project-envs.ts'
import { type OfferedMenu, offerMenus } from '@/commands/palette/offered-menus.ts'
import { getPaletteProjectId } from '@/commands/palette/palette-store.ts'
import { isWorkspaceCovered } from '@/commands/shortcuts/shortcut-target.ts'
import EnvNameModal from '@/components/ProjectExplorer/Environments/EnvNameModal.vue'
import { useEnvRowActions } from '@/components/ProjectExplorer/Environments/useEnvRowActions.ts'
import { useScriptsRowActions } from '@/components/ProjectExplorer/Scripts/useScriptsRowActions.ts'
import { useProjectMenu } from '@/components/ProjectExplorer/useProjectMenu.ts'
import { scriptNode, terminalNode } from '@/model/explorer/scripts-tree.ts'
import { findMeantWorktree } from '@/store/git/meant-worktree.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { orderedProjects } from '@/store/workspace/projects/ordered-projects.ts'

/** Adds the menu items of projects, worktrees, and the active script or terminal to the command palette. */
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
  offerMenus(() => {
    const { activeTabId: tabId } = store.state
    const paneId = store.activePaneId.value
    const inUse = getPaletteProjectId(store)
    return orderedProjects(store).flatMap((project): OfferedMenu[] => {
      const { id: projectId, name } = project
      const meant = findMeantWorktree(store, projectId, paneId ? { tabId, paneId } : null)
      const worktrees = store.getProjectEnvs(projectId).flatMap((env): OfferedMenu[] => {
        const { label, worktree } = env
        if (!worktree) return []
        const title = worktreeTitle(worktree, store.getAiThreadSummary(worktree.threadId ?? '')?.title)
        return [
          {
            id: env.id,
            kind: 'worktree environment',
            name: label,
            description: title === label ? name : `${title} · ${name}`,
            projectId,
            isInHand: worktree === meant,
            items: menuOf(project, env),
          },
        ]
      })
      const own: OfferedMenu = {
        id: projectId,
        kind: 'project',
        name,
        projectId,
        isInHand: projectId === inUse && !meant,
        items: menuOfProject(project),
      }
      return [...worktrees, own]
    })
  })
}
