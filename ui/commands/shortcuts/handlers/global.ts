import { palette } from '@/commands/palette/palette-store.ts'
import { undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { requestCapture } from '@/store/screenshots/annotated-screenshots.ts'
import { useAiPaneRegistry } from '../ai-pane-handles.ts'
import { takeLayoutStep } from '../layout-steps.ts'
import { landInDialog } from '../landing.ts'
import { isQuestionInFront } from '../modal-tracker.ts'
import { isWorkspaceCovered } from '../shortcut-target.ts'
import {
  handledAction,
  openingAction,
  handledActionOutsideModal,
  type ShortcutHandlerGroup,
} from './types.ts'

function findSettingsDialog(): HTMLElement | null {
  const content = document.querySelector<HTMLElement>('[data-shortcut-scope="settingsModal"]')
  return content?.closest<HTMLElement>('[role="dialog"]') ?? content
}

/** What is typed from now on is meant for what comes, which may take a moment. */
function letGoOfKeyboard(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

export const createGlobalShortcutHandlers: ShortcutHandlerGroup = store => {
  const { state } = store
  /** From where one writes to an agent the nearest tab is that of the thread, if its pane has several. */
  const closeThreadInHand = () =>
    !!document.activeElement?.closest('[data-ai-thread-surface="pane"]') &&
    !!useAiPaneRegistry().get(store.activePaneId.value)?.closeAiThreadTab()
  // What comes back may take a moment to hear keys.
  const undo = openingAction(store, () => takeLayoutStep(store, 'undo'))
  const redo = handledAction(store, () => takeLayoutStep(store, 'redo'))
  return {
    commandPalette() {
      if (palette.open) palette.closePalette()
      else if (isQuestionInFront()) return false
      // Just after the start it takes a while to come.
      else palette.openPalette()
      return true
    },
    // Nor does anybody see what the browser would take back in a field there.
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
      // The new tab leaves the keyboard to lists and fields beside it, but who makes it by key goes on there.
      letGoOfKeyboard()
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
