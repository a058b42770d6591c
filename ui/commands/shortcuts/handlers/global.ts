import { palette } from '@/commands/palette/palette-store.ts'
import { undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { requestCapture } from '@/store/screenshots/annotated-screenshots.ts'
import { useAiPaneRegistry } from '../ai-pane-handles.ts'
import { takeLayoutStep } from '../layout-steps.ts'
import { ownerOfShellCtrlKey } from '../key-events.ts'
import { isQuestionInFront } from '../modal-tracker.ts'
import { useTerminalPaneHandles } from '../registries.ts'
import { isWorkspaceCovered } from '../shortcut-target.ts'
import { useShortcutBindings } from '../shortcut-labels.ts'
import { expectOpening } from '../../held-keys/waiting-words.ts'
import { isClosingOn, isWholeTabMeant, noteClosing } from '../word-key.ts'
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
  const bindings = useShortcutBindings()
  /** In a terminal the search's key may be meant to cut text. */
  function mayBeForProgram(): boolean {
    if (!document.activeElement?.closest('.xterm')) return false
    const isShells = ownerOfShellCtrlKey('commandPalette', bindings.value.commandPalette ?? '') !== null
    return isShells && !!useTerminalPaneHandles().get(store.activePaneId.value)?.isBeforeText()
  }
  /** From where one writes to an agent the nearest tab is that of the thread, if its pane has several. */
  const closeThreadInHand = () =>
    !isWholeTabMeant() &&
    !!document.activeElement?.closest('[data-ai-thread-surface="pane"]') &&
    !!useAiPaneRegistry().get(store.activePaneId.value)?.closeAiThreadTab()
  const ids = () => store.visibleTabs.value.map(({ id }) => id)
  let beside: string[] = []
  // What comes back may take a moment to hear keys.
  const undo = openingAction(store, () => takeLayoutStep(store, 'undo'))
  const redo = handledAction(store, () => takeLayoutStep(store, 'redo'))
  return {
    commandPalette() {
      if (palette.open) palette.closePalette()
      else if (isQuestionInFront()) return false
      // Just after the start it takes a while to come.
      else void expectOpening(() => palette.openPalette('', { mayBeCommand: mayBeForProgram() }))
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
      if (!state.settingsOpen) return expectOpening(() => store.openSettings())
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
      const goesOn = isClosingOn()
      noteClosing()
      // The first one has led back to where the person was before, and the next ones are for its neighbours.
      if (goesOn && beside.length) {
        const isLeft = (id: string) => id !== store.state.activeTabId && ids().includes(id)
        const next = beside.find(isLeft)
        return next && store.closeTab(next)
      }
      const at = ids().indexOf(store.state.activeTabId)
      const isThread = closeThreadInHand()
      beside = isThread ? [] : [...ids().slice(at + 1), ...ids().slice(0, at).toReversed()]
      return isThread || store.closeCurrentTab()
    }),
    reopenClosedWorkspace: handledAction(store, store.reopenLastClosedWorkspace),
  }
}
