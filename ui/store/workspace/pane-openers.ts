/*
 * Names the common ways to open something and turns each into a request for `openPane`. They
 * differ only in the binding they make, the placement and which open panes may answer; all state
 * changes happen behind `openPane`. A pane activation can still override the placement and reuse
 * chosen here.
 */
import type { CustomScriptBinding, PaneBinding, ShellBinding } from '@shared/workspace/pane-binding-types.ts'
import {
  createCustomScriptBinding,
  createScriptBinding,
  createShellBinding,
  createShellBindingInstance,
  type FieldsOf,
} from '@shared/workspace/pane-binding-factories.ts'
import type { OpenedPane, OpenPane, OpenPaneRequest, PaneTarget } from './open-pane.ts'

type Opened = Promise<OpenedPane | null>
type ShellFields = FieldsOf<ShellBinding>

export interface PaneOpeners {
  openPane: OpenPane
  /** Shows the script where it is open, or else in the active tab. */
  openScript: (scriptId: string) => Opened
  openScriptInDedicatedTab: (scriptId: string) => Opened
  openScriptInNewTab: (scriptId: string) => Opened
  /**
   * Asks for no reuse, so a script that is already open gets a further pane.
   */
  addScriptToActiveDashboard: (scriptId: string) => Opened
  openShellInDedicatedTab: (shell: ShellFields) => Opened
  openShellInNewTab: (shell: ShellFields) => Opened
  /** A further terminal at the same place. */
  openShellInNewDedicatedTab: (shell: ShellFields) => Opened
  openCustomScriptInDedicatedTab: (script: FieldsOf<CustomScriptBinding>) => Opened
  /**
   * Gives just the pane id, or null if the target tab is transient.
   */
  addBindingToPaneTarget: (target: PaneTarget, binding: PaneBinding) => Promise<string | null>
}

/** The ways in which the rest of the page opens something. */
export function createPaneOpeners(openPane: OpenPane): PaneOpeners {
  // `openPane` places 'dedicated' and 'newTab' alike. What sets this one apart is that a reusable
  // pane is looked for first.
  const dedicated = (binding: PaneBinding) =>
    openPane({ binding, placement: { mode: 'dedicated' }, reuse: { dedicated: true } })
  // Without `reuse` a new tab is made each time.
  const newTab = (binding: PaneBinding, reuse?: OpenPaneRequest['reuse']) =>
    openPane({ binding, placement: { mode: 'newTab' }, reuse })

  return {
    openPane,
    openScript: scriptId =>
      openPane({
        binding: createScriptBinding(scriptId),
        placement: { mode: 'activeTab' },
        reuse: { anyOpenPane: true },
      }),
    openScriptInDedicatedTab: scriptId => dedicated(createScriptBinding(scriptId)),
    // Despite the placement, a pane that already shows this script is focused instead of opening a
    // tab.
    openScriptInNewTab: scriptId => newTab(createScriptBinding(scriptId), { anyOpenPane: true }),
    addScriptToActiveDashboard: scriptId =>
      openPane({ binding: createScriptBinding(scriptId), placement: { mode: 'activeTab' } }),
    openShellInDedicatedTab: shell => dedicated(createShellBinding(shell)),
    openShellInNewTab: shell => newTab(createShellBinding(shell)),
    // Makes a separate shell instance, where `openShellInNewTab` uses the plain shell binding.
    openShellInNewDedicatedTab: shell => newTab(createShellBindingInstance(shell)),
    openCustomScriptInDedicatedTab: fields => dedicated(createCustomScriptBinding(fields)),
    addBindingToPaneTarget: async (target, binding) =>
      (await openPane({ binding, placement: { mode: 'paneTarget', target } }))?.paneId ?? null,
  }
}
