/*
 * Looks up extensions and their panes in the app state. Finding an extension or a pane ignores the
 * status, so a disabled extension is found too, and an unknown id gives undefined. The list of
 * enabled extensions is empty while the setting is off, whatever the statuses say.
 */
import type { ExtensionPane, InstalledExtension } from '@shared/extensions/installed.ts'
import type { ExtensionBinding } from '@shared/workspace/pane-binding-types.ts'
import type { AppState } from '../app/app-state.ts'

export function findExtension(
  { extensions }: Pick<AppState, 'extensions'>,
  extensionId: string | undefined,
): InstalledExtension | undefined {
  return extensions.list.find(one => one.extensionId === extensionId)
}
export function findDeclaredPane(
  state: Pick<AppState, 'extensions'>,
  { extensionId, paneId }: Pick<ExtensionBinding, 'extensionId' | 'paneId'>,
): ExtensionPane | undefined {
  return findExtension(state, extensionId)?.panes.find(pane => pane.id === paneId)
}
export function listEnabledExtensions({
  extensions,
  settings,
}: Pick<AppState, 'extensions' | 'settings'>): InstalledExtension[] {
  return settings.extensionsEnabled ? extensions.list.filter(({ status }) => status.kind === 'enabled') : []
}
