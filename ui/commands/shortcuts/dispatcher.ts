import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { loadKeyboardLayoutMap, noteAltKey } from '@/settings/shortcuts/event-key.ts'
import { offerCommands } from '@/settings/offered.ts'
import {
  isFocusPulseShortcut,
  isKeptFromPrograms,
  type ShortcutCommandId,
} from '@/settings/shortcuts/shortcut-commands.ts'
import { takeKeyboardFromPage } from '@/platform/guest-views.ts'
import { syncGlobalShortcutBinding } from '@/store/screenshots/annotated-screenshots.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { noteCommandActivation } from '@/store/workspace/panes/glance-intent.ts'
import type { CommandOffer } from './command-offer.ts'
import { createAiPaneShortcutHandlers, createAiRailShortcutHandlers } from './handlers/ai.ts'
import { createAutomationPaneShortcutHandlers } from './handlers/automations.ts'
import { createEmptyPaneShortcutHandlers } from './handlers/empty-pane.ts'
import { createEnvironmentShortcutHandlers } from './handlers/environments.ts'
import { createExplorerTreeShortcutHandlers, createPanelFocusShortcutHandlers } from './handlers/explorer.ts'
import { createGitPaneShortcutHandlers } from './handlers/git.ts'
import {
  createDiffPaneShortcutHandlers,
  createGitChangeListShortcutHandlers,
  createGitHistoryShortcutHandlers,
} from './handlers/git-views.ts'
import { createGlobalShortcutHandlers } from './handlers/global.ts'
import { createLibraryShortcutHandlers } from './handlers/library.ts'
import { createOverviewMapShortcutHandlers } from './handlers/overview-map.ts'
import { createExecutionShortcutHandlers, createPaneLayoutShortcutHandlers } from './handlers/panes.ts'
import { createPullRequestShortcutHandlers } from './handlers/pull-requests.ts'
import { createSpacesShortcutHandlers } from './handlers/spaces.ts'
import { createWorkspaceTabShortcutHandlers } from './handlers/tabs.ts'
import { createTaskShortcutHandlers } from './handlers/tasks.ts'
import { createTerminalShortcutHandlers } from './handlers/terminals.ts'
import type { ShortcutHandlerMap } from './handlers/types.ts'
import { createInterfaceZoomShortcutHandlers } from './handlers/window.ts'
import { createWindowPartShortcutHandlers } from './handlers/window-parts.ts'
import { findCommandsAtFocus, type KeyPlace } from './commands-at-focus.ts'
import { createAltWheelNavigation, handleNavigationMouseButton } from './navigation-input.ts'
import { useRecentSpacesCycler } from './recent-spaces-cycler.ts'
import { keyboardFocusPulse, usePaneExtraShortcutScopes } from './registries.ts'
import { isTabOnControl } from './scope-resolution.ts'
import { useShortcutBindings } from './shortcut-labels.ts'
import { createShortcutTarget, type ShortcutTarget } from './shortcut-target.ts'
import { setShortcutHandler, watchKeys } from './window-keys.ts'
import { isForWord, takeWordBack } from './word-key.ts'

/** Functions that create the handlers of shortcuts. To add those of a feature, add one here. */
const GROUPS = [
  createGlobalShortcutHandlers,
  createInterfaceZoomShortcutHandlers,
  createWindowPartShortcutHandlers,
  createExecutionShortcutHandlers,
  createPaneLayoutShortcutHandlers,
  createTerminalShortcutHandlers,
  createWorkspaceTabShortcutHandlers,
  createPanelFocusShortcutHandlers,
  createExplorerTreeShortcutHandlers,
  createEnvironmentShortcutHandlers,
  createSpacesShortcutHandlers,
  createGitPaneShortcutHandlers,
  createGitChangeListShortcutHandlers,
  createGitHistoryShortcutHandlers,
  createDiffPaneShortcutHandlers,
  createPullRequestShortcutHandlers,
  createAiRailShortcutHandlers,
  createAiPaneShortcutHandlers,
  createTaskShortcutHandlers,
  createAutomationPaneShortcutHandlers,
  createLibraryShortcutHandlers,
  createEmptyPaneShortcutHandlers,
  createOverviewMapShortcutHandlers,
]

let made: { handlers: ShortcutHandlerMap; target: ShortcutTarget } | undefined
function getDispatcher(): NonNullable<typeof made> {
  if (!made) {
    const store = useVelmora()
    const target = createShortcutTarget(store)
    made = { target, handlers: Object.assign({}, ...GROUPS.map(group => group(store, target))) }
  }
  return made
}

/** Runs a command. Returns false if there was nothing to do. */
export function dispatchShortcutAction(id: ShortcutCommandId): boolean {
  noteCommandActivation()
  return getDispatcher().handlers[id]?.() ?? false
}

/** Returns whether and how the command is available now. Undefined if its handler doesn't tell. */
export const askForOffer = (id: ShortcutCommandId): CommandOffer | null | undefined =>
  getDispatcher().handlers[id]?.offer?.()

/** Moves the focus to the pane that a shortcut has activated. Otherwise, a list beside the panes would keep it. */
function leadTo(paneId: string | null): void {
  if (paneId) {
    keyboardFocusPulse.value = { paneId }
    useVelmora().requestPaneFocus(paneId)
  } else if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}

/** The key that ran the last command, as `event.code`. It may still be held. */
let heldKey: string | null = null

/** Runs the first command for a key that has something to do. Returns whether there was one. */
export function handleShortcutEvent(event: KeyboardEvent, place: KeyPlace = {}): boolean {
  if (event.defaultPrevented || event.isComposing) return false
  if (event.repeat) {
    // If the key is still held, it is ignored. The command may have focused a terminal, where a repeated Ctrl+Z would stop the
    // program.
    if (event.code === heldKey) event.preventDefault()
    return event.code === heldKey
  }
  heldKey = null
  if (!place.inTerminal && isTabOnControl(event)) return false
  const cycler = useRecentSpacesCycler()
  if (event.key === 'Escape' && cycler.state.cycling) {
    cycler.cancel()
    event.preventDefault()
    return true
  }
  if (useVelmora().state.settings.terminalShellCtrlKeys && isForWord(event)) {
    takeWordBack(event)
    return false
  }
  const { getActivePaneId } = getDispatcher().target
  const before = getActivePaneId()
  const extraScopes = usePaneExtraShortcutScopes().get(before) ?? []
  const found = findCommandsAtFocus(event, place, extraScopes)
  for (const id of found) {
    if (!dispatchShortcutAction(id)) continue
    event.preventDefault()
    heldKey = event.code
    const paneId = getActivePaneId()
    if (paneId !== before) {
      // The command has activated another pane, which gets the next keys.
      takeKeyboardFromPage()
      if (isFocusPulseShortcut(id)) leadTo(paneId)
    }
    return true
  }
  // In a terminal, Ctrl+4 ends the program. On a Mac it is a shortcut for the fourth project, which may not exist.
  const isKept = !!place.inTerminal && found.some(isKeptFromPrograms)
  if (isKept) event.preventDefault()
  return isKept
}

/**
 * Handles shortcuts for the whole page. Terminals call `handleShortcutEvent` themselves, before the key reaches their program.
 */
export function useShortcutDispatcher(): void {
  loadKeyboardLayoutMap()
  watchKeys(noteAltKey)
  offerCommands(Object.keys(getDispatcher().handlers))
  watch(() => useShortcutBindings().value.captureAnnotatedScreenshot, syncGlobalShortcutBinding, {
    immediate: true,
  })
  setShortcutHandler(event => {
    const isInTerminal =
      event.target instanceof Element && event.target.closest('[data-terminal-surface] .xterm')
    return !isInTerminal && handleShortcutEvent(event)
  })
  useEventListener(window, 'mouseup', event => handleNavigationMouseButton(event, dispatchShortcutAction), {
    capture: true,
  })
  useEventListener(window, 'wheel', createAltWheelNavigation(dispatchShortcutAction), {
    capture: true,
    passive: false,
  })
}
