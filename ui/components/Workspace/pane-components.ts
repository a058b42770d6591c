import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import { type Component, defineAsyncComponent } from 'vue'
import EmptyPane from './EmptyPane.vue'
import UnavailablePane from './UnavailablePane.vue'

const ScriptPane = defineAsyncComponent(() => import('./ScriptPane.vue'))

/** What each kind of pane is drawn by; a feature adds its line. */
const components: Partial<Record<PaneBindingKind, Component>> = {
  script: ScriptPane,
  shell: ScriptPane,
  customScript: ScriptPane,
}

export function paneComponent(binding: PaneBinding | null): Component {
  return binding ? (components[binding.kind] ?? UnavailablePane) : EmptyPane
}
