/*
 * Gives shell bindings their labels from the explorer state and records there which shells are
 * saved.
 */
import type { PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import { applyShellLabel } from '@shared/workspace/pane-bindings.ts'
import { getShellLocationKey } from '@shared/workspace/runtime-keys.ts'
import type { AppState } from '@/model/app/app-state.ts'

export interface ShellNames {
  resolveBindingLabel: (binding: PaneBinding) => PaneBinding
  rememberShellBinding: (binding: ShellBinding) => void
}

export function createShellNames({ explorer }: Pick<AppState, 'explorer'>): ShellNames {
  return {
    // Labels are read on each call, so a later change applies without recreating this object.
    // Other kinds come back as the same object.
    resolveBindingLabel: binding =>
      binding.kind === 'shell' ? applyShellLabel(binding, explorer.shellLabels) : binding,
    rememberShellBinding(binding) {
      const key = getShellLocationKey(binding)
      // Remembering a location twice leaves the list unchanged.
      if (!explorer.savedShellIds.includes(key)) explorer.savedShellIds.push(key)
    },
  }
}
