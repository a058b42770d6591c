import type { PaneBinding, PaneBindingKind } from '@shared/workspace/pane-binding-types.ts'
import type { Component } from 'vue'
import TerminalPane from '@/components/Terminal/TerminalPane.vue'
import EmptyPane from './EmptyPane.vue'
import UnavailablePane from './UnavailablePane.vue'

/** What each kind of pane is drawn by; a feature adds its line. */
const bodies: Partial<Record<PaneBindingKind, Component>> = {
  script: TerminalPane,
  shell: TerminalPane,
  customScript: TerminalPane,
}

export function paneBody(binding: PaneBinding | null): Component {
  return binding ? (bodies[binding.kind] ?? UnavailablePane) : EmptyPane
}
