import { type Component, defineAsyncComponent } from 'vue'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import ProjectExplorerAiTree from './ProjectExplorerAiTree.vue'

const whenShown = (load: () => Promise<{ default: Component }>) => defineAsyncComponent(load)

/**
 * The panels that this version has. One that comes adds its line, and so gets its tab and its keys. The
 * first one is part of what a start shows; the code of the others comes when they are built.
 */
export const EXPLORER_PANELS: Readonly<Partial<Record<ExplorerTreeId, Component>>> = {
  ai: ProjectExplorerAiTree,
  scripts: whenShown(() => import('./Scripts/ScriptsPanel.vue')),
  automations: whenShown(() => import('./ProjectExplorerAutomationsTree.vue')),
  library: whenShown(() => import('./ProjectExplorerLibraryTree.vue')),
  git: whenShown(() => import('./Git/ProjectExplorerGitTree.vue')),
  pullRequests: whenShown(() => import('./PullRequests/ProjectExplorerPrTree.vue')),
  envs: whenShown(() => import('./Environments/ProjectExplorerEnvTree.vue')),
  activity: whenShown(() => import('./ProjectExplorerActivityTree.vue')),
}
