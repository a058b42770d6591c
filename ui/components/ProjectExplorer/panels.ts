import { type Component, defineAsyncComponent } from 'vue'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import ProjectExplorerAiTree from './ProjectExplorerAiTree.vue'

const whenShown = (load: () => Promise<{ default: Component }>) => defineAsyncComponent(load)

/**
 * The panels of the explorer. Each entry gets a tab and a shortcut. The first panel is needed at startup; the others are loaded
 * when they are created.
 */
export const EXPLORER_PANELS: Readonly<Partial<Record<ExplorerTreeId, Component>>> = {
  ai: ProjectExplorerAiTree,
  scripts: whenShown(() => import('./Scripts/ScriptsPanel.vue')),
  automations: whenShown(() => import('./ProjectExplorerAutomationsTree.vue')),
  library: whenShown(() => import('./ProjectExplorerLibraryTree.vue')),
  git: whenShown(() => import('./Git/ProjectExplorerGit.vue')),
  pullRequests: whenShown(() => import('./PullRequests/ProjectExplorerPrTree.vue')),
  envs: whenShown(() => import('./Environments/ProjectExplorerEnvTree.vue')),
  activity: whenShown(() => import('./ProjectExplorerActivityTree.vue')),
}
