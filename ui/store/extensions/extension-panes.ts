import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import type { PaneReusePolicy } from '@shared/settings/app-settings.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { createExtensionBinding } from '@shared/workspace/pane-binding-factories.ts'
import type { ExtensionBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '@/model/app/app-state.ts'
import type { PaneAddress } from '@/model/workspace/state.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { paneReusePolicyFor } from '@/settings/values/pane-policies.ts'
import type { Velmora } from '../store-slices.ts'

export type ExtensionPaneReference = Pick<ExtensionBinding, 'extensionId' | 'paneId' | 'projectId'>
export type ExtensionPaneStore = Pick<Velmora, 'openPane' | 'focusPane' | 'resolveUnresolvedPane'>

function findExtensionPane(
  tabs: readonly WorkspaceTab[],
  { activeTabId, focusedPaneByTab }: Pick<AppState, 'activeTabId' | 'focusedPaneByTab'>,
  { extensionId, paneId, projectId }: ExtensionPaneReference,
  policy: PaneReusePolicy,
): (PaneAddress & { binding: ExtensionBinding }) | null {
  if (policy === 'never') return null
  const isFirst = (tab: WorkspaceTab) => tab.id === activeTabId
  for (const tab of [...tabs.filter(isFirst), ...tabs.filter(other => !isFirst(other))]) {
    const panes = listLayoutPanes(tab.root)
    const focused = panes.filter(({ id }) => id === focusedPaneByTab[tab.id])
    for (const { binding, id } of [...focused, ...panes])
      if (
        binding?.kind === 'extension' &&
        binding.extensionId === extensionId &&
        binding.paneId === paneId &&
        (policy !== 'sameProject' || binding.projectId === projectId)
      )
        return { tabId: tab.id, paneId: id, binding }
  }
  return null
}

export async function openExtensionPane(
  reference: ExtensionPaneReference,
  state: AppState,
  store: ExtensionPaneStore,
  { reuse = true }: { reuse?: boolean } = {},
): Promise<PaneAddress | null> {
  if (!state.settings.extensionsEnabled || isRemoteControlClient()) return null
  const { extensionId, paneId, projectId } = reference
  const policy = paneReusePolicyFor(state.settings.extensionPaneReuse, extensionId, paneId)
  const found = reuse ? findExtensionPane(state.tabs, state, reference, policy) : null
  if (!found)
    return store.openPane({ binding: createExtensionBinding(reference), placement: { mode: 'activeTab' } })
  if (found.binding.projectId !== projectId) {
    const { projectId: _, ...binding } = found.binding
    await store.resolveUnresolvedPane(found.tabId, found.paneId, {
      ...binding,
      ...(projectId && { projectId }),
    })
  }
  store.focusPane(found.tabId, found.paneId)
  return found
}
