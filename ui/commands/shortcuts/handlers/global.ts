import { palette } from '@/commands/palette/palette-store.ts'
import { listLayoutPanes } from '@shared/workspace/layout-tree.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { undoOfferedSince } from '@/store/app/undo-toasts.ts'
import { requestCapture } from '@/store/screenshots/annotated-screenshots.ts'
import { areShortcutsBlockedByModal } from '../modal-tracker.ts'
import { expectOpening } from '../typing-ahead.ts'
import { formatShortcutLabel, useShortcutBindings } from '../shortcut-labels.ts'
import { handledAction, handledActionOutsideModal, type ShortcutHandlerGroup } from './types.ts'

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
  const toasts = useToastQueue()
  const listPanes = () =>
    state.tabs.flatMap(({ root }) => listLayoutPanes(root).flatMap(({ binding, id }) => (binding ? id : [])))
  /** A step may take a pane away in which something runs on: who didn't mean that must see it, and the way back. */
  const travel = (step: () => Promise<void>, back: string) => async () => {
    const before = listPanes().map(id => ({ id, name: store.getPaneTitle(id) }))
    await step()
    toasts.remove('layout-step')
    const left = new Set(listPanes())
    const gone = before.filter(({ id }) => !left.has(id))
    if (!gone.length) return
    const key = formatShortcutLabel(useShortcutBindings().value[back])
    toasts.add({
      id: 'layout-step',
      title: `Closed ${gone.map(({ name }) => `“${name}”`).join(', ')}`,
      ...(key && { description: `${key} brings it back.` }),
      icon: 'i-lucide-undo-2',
    })
  }
  const undo = handledAction(store, travel(store.undo, 'redo'))
  const redo = handledAction(store, travel(store.redo, 'undo'))
  return {
    commandPalette() {
      if (palette.open) palette.closePalette()
      // A dialog that waits for an answer stays in front.
      else if (areShortcutsBlockedByModal()) return false
      else palette.openPalette()
      return true
    },
    // Nobody sees the workspace behind the inbox, nor what the browser would take back in a field there.
    undo() {
      if (!store.inboxOpen.value) return undo()
      void undoOfferedSince(state, 0)?.()
      return true
    },
    redo: () => store.inboxOpen.value || redo(),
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
    closeCurrentTab: handledAction(store, () =>
      store.inboxOpen.value ? store.setInboxOpen(false) : store.closeCurrentTab(),
    ),
    reopenClosedWorkspace: handledAction(store, store.reopenLastClosedWorkspace),
  }
}
