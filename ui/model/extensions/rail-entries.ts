/*
 * Lists the rail buttons of enabled extensions and resolves the panel behind a button. The lists
 * build on each other: all entries, then the visible ones, then the check whether a panel is
 * available. An entry's key is also what `railButtonsHidden` contains for a hidden button, so both
 * must be formed in the same way.
 */
import type { ExtensionRailItem, InstalledExtension } from '@shared/extensions/installed.ts'
import type { AppState } from '../app/app-state.ts'
import { extensionPanelId } from '../app/keys.ts'
import { findExtension, listEnabledExtensions } from './find-extension.ts'

export interface ExtensionRailEntry {
  key: string
  extension: InstalledExtension
  item: ExtensionRailItem
}
export interface ExtensionPanel {
  extensionId: string
  railItemId: string
}
type State = Pick<AppState, 'extensions' | 'settings'>

/** All buttons that extensions add to the rail, including hidden ones, which the settings can show again. */
export function listExtensionRailEntries(state: State): ExtensionRailEntry[] {
  return listEnabledExtensions(state).flatMap(extension =>
    extension.railItems.map(item => ({
      key: extensionPanelId(extension.extensionId, item.id),
      extension,
      item,
    })),
  )
}
export function listVisibleExtensionRailItems(state: State): ExtensionRailEntry[] {
  const { railButtonsHidden } = state.settings
  return listExtensionRailEntries(state).filter(({ key }) => !railButtonsHidden.includes(key))
}
export function isExtensionPanelAvailable(state: State, panel: ExtensionPanel | null): boolean {
  // If `panel` is null, the first comparison fails and `panel.railItemId` is never read.
  return listVisibleExtensionRailItems(state).some(
    ({ extension, item }) =>
      extension.extensionId === panel?.extensionId &&
      item.id === panel.railItemId &&
      item.action.kind === 'panel',
  )
}
export function findExtensionPanel(state: State, panel: ExtensionPanel | null) {
  // Searches all extensions, so a disabled one or a hidden button is found as well.
  // `isExtensionPanelAvailable` answers whether the panel may be shown. Both results can be
  // undefined.
  const extension = findExtension(state, panel?.extensionId)
  return { extension, item: extension?.railItems.find(({ id }) => id === panel?.railItemId) }
}
