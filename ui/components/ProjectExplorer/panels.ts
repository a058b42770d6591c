import { type Component, defineAsyncComponent } from 'vue'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import ScriptsPanel from './ScriptsPanel.vue'

const whenShown = (load: () => Promise<{ default: Component }>) => defineAsyncComponent(load)

/**
 * The panels that this version has. One that comes adds its line, and so gets its tab and its keys. Only the first one is
 * there from the start; the code of the others comes when they are built.
 */
export const EXPLORER_PANELS: Readonly<Partial<Record<ExplorerTreeId, Component>>> = {
  ai: whenShown(() => import('./AiTree.vue')),
  scripts: ScriptsPanel,
  git: whenShown(() => import('./GitTree.vue')),
  envs: whenShown(() => import('./EnvPanel.vue')),
  activity: whenShown(() => import('./ActivityTree.vue')),
}
