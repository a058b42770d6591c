/*
 * Empties the app log and offers to undo that.
 */
import { pluralizeCount } from '@shared/count-text.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { MAX_LOG_ENTRIES } from './app-log.ts'
import type { ShowUndoToast } from './undo-toasts.ts'

export function createLogActions(
  state: Pick<AppState, 'logs'>,
  showUndoToast: ShowUndoToast,
): { clearLogs: () => void } {
  return {
    clearLogs() {
      // Empties the array in place and returns its entries for the undo.
      const removed = state.logs.splice(0)
      if (!removed.length) return
      showUndoToast({
        title: 'Logs cleared',
        description: `${pluralizeCount(removed.length, 'log entry', 'log entries')} removed.`,
        // Entries logged since then stay, and the oldest are cut: 200 removed and 5 new ones leave
        // 195 old and 5 new.
        undo: () => (state.logs = [...removed, ...state.logs].slice(-MAX_LOG_ENTRIES)),
      })
    },
  }
}
