import { type Component, defineAsyncComponent } from 'vue'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'

const whenShown = (load: () => Promise<{ default: Component }>) => defineAsyncComponent(load)

/**
 * The panels that this version has. One that comes adds its line, and so gets its tab and its keys. The
 * code comes when they are built.
 */
export const EXPLORER_PANELS: Readonly<Partial<Record<ExplorerTreeId, Component>>> = {
  ai: whenShown(() => import('./ProjectExplorerAiTree.vue')),
  scripts: whenShown(() => import('./ScriptsPanel.vue')),
  automations: whenShown(() => import('./ProjectExplorerAutomationsTree.vue')),
  git: whenShown(() => import('./ProjectExplorerGitTree.vue')),
  envs: whenShown(() => import('./ProjectExplorerEnvTree.vue')),
  activity: whenShown(() => import('./ProjectExplorerActivityTree.vue')),
}
