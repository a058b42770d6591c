import type { Component } from 'vue'
import type { ExplorerTreeId } from '@shared/explorer-trees.ts'
import ActivityTree from './ActivityTree.vue'
import AiTree from './AiTree.vue'
import EnvPanel from './EnvPanel.vue'
import ScriptsPanel from './ScriptsPanel.vue'

/** The panels that this version has. One that comes adds its line, and so gets its tab and its keys. */
export const EXPLORER_PANELS: Readonly<Partial<Record<ExplorerTreeId, Component>>> = {
  ai: AiTree,
  scripts: ScriptsPanel,
  envs: EnvPanel,
  activity: ActivityTree,
}
