import type { CustomScriptBinding, PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import { createShellBindingInstance } from '@shared/workspace/pane-bindings.ts'
import type { OpenedPane, OpenPane, OpenPaneRequest, PaneTarget } from './open-pane.ts'

type Opened = Promise<OpenedPane | null>
type ShellFields = Omit<ShellBinding, 'kind'>

export interface PaneOpeners {
  openPane: OpenPane
  /** Shows the script where it is open, or else in the active tab. */
  openScript: (scriptId: string) => Opened
  openScriptInDedicatedTab: (scriptId: string) => Opened
  openScriptInNewTab: (scriptId: string) => Opened
  addScriptToActiveDashboard: (scriptId: string) => Opened
  openShellInDedicatedTab: (shell: ShellFields) => Opened
  openShellInNewTab: (shell: ShellFields) => Opened
  /** A further terminal at the same place. */
  openShellInNewDedicatedTab: (shell: ShellFields) => Opened
  openCustomScriptInDedicatedTab: (script: Omit<CustomScriptBinding, 'kind'>) => Opened
  addBindingToPaneTarget: (target: PaneTarget, binding: PaneBinding) => Promise<string | null>
}

/** The ways in which the rest of the page opens something. */
export function createPaneOpeners(openPane: OpenPane): PaneOpeners {
  const script = (scriptId: string): PaneBinding => ({ kind: 'script', scriptId })
  const dedicated = (binding: PaneBinding) =>
    openPane({ binding, placement: { mode: 'dedicated' }, reuse: { dedicated: true } })
  const newTab = (binding: PaneBinding, reuse?: OpenPaneRequest['reuse']) =>
    openPane({ binding, placement: { mode: 'newTab' }, reuse })

  return {
    openPane,
    openScript: scriptId =>
      openPane({
        binding: script(scriptId),
        placement: { mode: 'activeTab' },
        reuse: { anyOpenPane: true },
      }),
    openScriptInDedicatedTab: scriptId => dedicated(script(scriptId)),
    openScriptInNewTab: scriptId => newTab(script(scriptId), { anyOpenPane: true }),
    addScriptToActiveDashboard: scriptId =>
      openPane({ binding: script(scriptId), placement: { mode: 'activeTab' } }),
    openShellInDedicatedTab: shell => dedicated({ kind: 'shell', ...shell }),
    openShellInNewTab: shell => newTab({ kind: 'shell', ...shell }),
    openShellInNewDedicatedTab: shell => newTab(createShellBindingInstance({ kind: 'shell', ...shell })),
    openCustomScriptInDedicatedTab: fields => dedicated({ kind: 'customScript', ...fields }),
    addBindingToPaneTarget: async (target, binding) =>
      (await openPane({ binding, placement: { mode: 'paneTarget', target } }))?.paneId ?? null,
  }
}
