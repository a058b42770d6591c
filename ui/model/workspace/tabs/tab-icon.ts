import type { WorkspaceTab } from '@shared/contract/workspace.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import type { AppState } from '../../app/app-state.ts'
import { extensionIcon } from '../../extensions/extension-icons.ts'
import { findDeclaredPane } from '../../extensions/find-extension.ts'
import { dominantPaneKind } from '../panes/pane-icons.ts'
import { dashboardIcon } from './dashboard-icons.ts'

/** The icon of a tab's most frequent kind of pane. An extension's pane that is alone in its tab has its own icon. */
export function workspaceTabIcon(
  state: Pick<AppState, 'extensions'>,
  { icon, kind, root }: Pick<WorkspaceTab, 'icon' | 'kind' | 'root'>,
): string {
  if (kind === 'dashboard') return dashboardIcon(icon)
  const [only, ...others] = listLayoutPanes(root)
  const declared =
    only?.binding?.kind === 'extension' && !others.length && findDeclaredPane(state, only.binding)
  return declared ? extensionIcon(declared.icon) : dominantPaneKind(root)
}
