import type { AppState } from '@/model/app/app-state.ts'
import { DEFAULT_DASHBOARD_ICON } from '@/model/workspace/state.ts'

// Each function closes a dialog about tabs or panes, and discards its input.

export function cancelSaveDashboard(state: AppState): void {
  state.saveDashboardOpen = false
  state.saveDashboardName = ''
  state.saveDashboardIcon = DEFAULT_DASHBOARD_ICON
  state.saveDashboardAttachedProjectId = null
}
export function cancelRenameDashboard(state: AppState): void {
  state.renameDashboardOpen = false
  state.renameDashboardId = null
  state.renameDashboardName = ''
  state.renameDashboardIcon = DEFAULT_DASHBOARD_ICON
  state.renameDashboardAttachedProjectId = null
}
export function cancelRenameShell(state: AppState): void {
  state.renameShellOpen = false
  state.renameShellName = ''
  state.renameShellId = null
}
export function cancelCustomScript(state: AppState): void {
  state.customScriptModalOpen = false
  state.customScriptTarget = null
  state.customScriptDraft = { name: '', command: '', cwd: '' }
}
/** Closes all these dialogs. Call this after undo or redo, because their tabs and panes may no longer exist. */
export function closeLayoutDialogs(state: AppState): void {
  cancelSaveDashboard(state)
  cancelRenameDashboard(state)
  cancelRenameShell(state)
  cancelCustomScript(state)
}
