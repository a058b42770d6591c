import { palette } from '@/commands/palette/palette-store.ts'
import { undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { requestCapture } from '@/store/screenshots/annotated-screenshots.ts'
import { useAiPaneRegistry } from '../ai-pane-handles.ts'
import { takeLayoutStep } from '../layout-steps.ts'
import { landInDialog } from '../landing.ts'
import { isQuestionInFront } from '../modal-tracker.ts'
import { isWorkspaceCovered } from '../shortcut-target.ts'
import { handledAction, handledActionOutsideModal, type ShortcutHandlerGroup } from './types.ts'

function findSettingsDialog(): HTMLElement | null {
  const content = document.querySelector<HTMLElement>('[data-shortcut-scope="settingsModal"]')
  return content?.closest<HTMLElement>('[role="dialog"]') ?? content
}

export const createGlobalShortcutHandlers: ShortcutHandlerGroup = store => {
  const { state } = store
  /** In a pane with several threads the nearest tab is that of the thread. */
  const closeThreadInHand = () =>
    !!document.activeElement?.closest('[data-ai-thread-surface="pane"]') &&
    !!useAiPaneRegistry().get(store.activePaneId.value)?.closeAiThreadTab()
  const undo = handledAction(store, () => takeLayoutStep(store, 'undo'))
  const redo = handledAction(store, () => takeLayoutStep(store, 'redo'))
  return {
    commandPalette() {
      if (palette.open) palette.closePalette()
      else if (isQuestionInFront()) return false
      // Just after the start it takes a while to come.
      else palette.openPalette()
      return true
    },
    // Behind the inbox or a glance nobody sees the layout change: only what a message offers is undone there.
    undo() {
      if (!isWorkspaceCovered(store)) return undo()
      void undoOfferedSince(state, 0)?.()
      return true
    },
    redo: () => isWorkspaceCovered(store) || redo(),
    captureAnnotatedScreenshot() {
      requestCapture()
      return true
    },
    openSettings: handledAction(store, () => {
      if (!state.settingsOpen) {
        store.openSettings()
        return landInDialog()
      }
      const dialog = findSettingsDialog()
      if (!dialog || dialog.contains(document.activeElement)) return store.closeSettings()
      dialog.focus()
    }),
    newWorkspace: handledActionOutsideModal(() => {
      // A list or field beside the panes would keep the focus, and the keys for the empty tab.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      return store.newWorkspace()
    }),
    openInbox: handledActionOutsideModal(store.toggleInbox),
    // What is in front goes first.
    closeCurrentTab: handledAction(store, () => {
      if (store.inboxOpen.value) return store.setInboxOpen(false)
      if (store.isGlanceOpen.value) return store.dismissGlance()
      return closeThreadInHand() || store.closeCurrentTab()
    }),
    reopenClosedWorkspace: handledAction(store, store.reopenLastClosedWorkspace),
  }
}
