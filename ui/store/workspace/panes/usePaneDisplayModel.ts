/*
 * Derives what a pane's header needs from its leaf and the store, as computed values that follow
 * both.
 */
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import type { AiBinding, PaneBinding } from '@shared/workspace/pane-binding-types.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { computed, type ComputedRef } from 'vue'
import { isGitPaneBusy } from '@/model/git/state.ts'
import { getPaneIcon } from '@/model/workspace/panes/pane-icons.ts'
import { useVelmora } from '../../useVelmora.ts'

export interface PaneDisplayModel {
  label: ComputedRef<string>
  icon: ComputedRef<string>
  binding: ComputedRef<PaneBinding | null>
  aiBinding: ComputedRef<AiBinding | null>
  runtimeKey: ComputedRef<string | null>
  status: ComputedRef<string>
  /**
   * True for a terminal or a busy git pane, as long as the status is neither idle nor stopped. A
   * running script shows its status, while a finished one with the status 'stopped' doesn't.
   */
  showScriptStatus: ComputedRef<boolean>
}

/**
 * Takes a getter instead of a leaf, so the values stay right when the layout replaces the leaf.
 */
export function usePaneDisplayModel(pane: () => LayoutLeaf): PaneDisplayModel {
  const store = useVelmora()
  const binding = computed(() => pane().binding)
  const runtimeKey = computed(() => getBindingRuntimeKey(binding.value, pane().id))
  // The status of the terminal pane itself comes first. Otherwise the runtime key decides, and a
  // pane without a key is idle.
  const status = computed(
    () =>
      store.state.terminalPanes[pane().id]?.displayStatus ??
      (runtimeKey.value === null ? 'idle' : store.getScriptDisplayStatus(runtimeKey.value)),
  )
  return {
    label: computed(() => store.getPaneTitle(pane().id)),
    icon: computed(() => getPaneIcon(binding.value)),
    binding,
    aiBinding: computed(() => (binding.value?.kind === 'ai' ? binding.value : null)),
    runtimeKey,
    status,
    showScriptStatus: computed(
      () =>
        (isTerminalBinding(binding.value) || isGitPaneBusy(store.state, runtimeKey.value ?? '')) &&
        status.value !== 'idle' &&
        status.value !== 'stopped',
    ),
  }
}
