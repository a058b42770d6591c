import { palette } from '@/commands/palette/palette-store.ts'
import { undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { requestCapture } from '@/store/screenshots/annotated-screenshots.ts'
import { useAiPaneRegistry } from '../ai-pane-handles.ts'
import { takeLayoutStep } from '../layout-steps.ts'
import { landInDialog } from '../landing.ts'
import { isQuestionInFront } from '../modal-tracker.ts'
import { isPageLevelTarget } from '../scope-resolution.ts'
import { isWorkspaceCovered } from '../shortcut-target.ts'
import { handledAction, handledActionOutsideModal, type ShortcutHandlerGroup } from './types.ts'

function findSettingsDialog(): HTMLElement | null {
  const content = document.querySelector<HTMLElement>('[data-shortcut-scope="settingsModal"]')
  return content?.closest<HTMLElement>('[role="dialog"]') ?? content
}

export const createGlobalShortcutHandlers: ShortcutHandlerGroup = (store, target) => {
  const { state } = store
  /**
   * Closes the thread with the focus, if its pane has several. The shortcut for closing a tab then doesn't close the pane's tab.
   */
  const closeThreadInHand = () =>
    !!document.activeElement?.closest('[data-ai-thread-surface="pane"]') &&
    !!useAiPaneRegistry().get(store.activePaneId.value)?.closeAiThreadTab()
  /** Closes the web page with the focus. Returns null if there is none. */
  function closePageInHand(): Promise<void> | null {
    const { activeElement } = document
    // Web pages aren't inside of their panes in the document.
    const isInPage =
      isPageLevelTarget(activeElement) ||
      activeElement!.closest('[data-browser-pane], [data-browser-view-slot]') !== null
    const [binding, pane] = [target.getActiveBinding(), target.getVisiblePane()]
    if (!isInPage || binding?.kind !== 'browser' || !pane) return null
    const address = { tabId: pane.tab.id, paneId: pane.paneId }
    return import('@/store/browser-views/close-page.ts').then(({ closePage }) =>
      closePage(address, binding.browserId),
    )
  }
  const undo = handledAction(store, () => takeLayoutStep(store, 'undo'))
  const redo = handledAction(store, () => takeLayoutStep(store, 'redo'))
  // Closes what is on top: the inbox, then a pane above the workspace, then the tab. A web page closes alone, as in a browser, because
  // the others beside it may hold forms.
  const closeTab = handledAction(store, () => {
    if (store.inboxOpen.value) return store.setInboxOpen(false)
    if (store.isGlanceOpen.value) return store.dismissGlance()
    return closePageInHand() ?? (closeThreadInHand() || store.closeCurrentTab())
  })
  const redoStep = () => isWorkspaceCovered(store) || redo()
  return {
    commandPalette() {
      if (palette.open) palette.closePalette()
      else if (isQuestionInFront()) return false
      else palette.openPalette()
      return true
    },
    // If the inbox covers the panes, nobody would see a change there. So only the action is undone for which a toast offers it.
    undo() {
      if (!isWorkspaceCovered(store)) return undo()
      void undoOfferedSince(state, 0)?.()
      return true
    },
    redo: redoStep,
    redoAlt: redoStep,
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
      // Removes the focus from a list or field beside the panes. Otherwise, keys wouldn't reach the new tab.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      return store.newWorkspace()
    }),
    openInbox: handledActionOutsideModal(store.toggleInbox),
    closeCurrentTab: closeTab,
    closeCurrentTabAlt: closeTab,
    reopenClosedWorkspace: handledAction(store, store.reopenLastClosedWorkspace),
  }
}
