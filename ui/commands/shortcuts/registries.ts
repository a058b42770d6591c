import type { DropdownMenuItem } from '@nuxt/ui'
import type { ExplorerRowVerb } from '@/model/explorer/row-verbs.ts'
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { ShortcutScopeName } from '@/settings/shortcuts/shortcut-scopes.ts'

export interface KeyedRegistry<T> {
  /** Registers a component's functions until it is unmounted. If several components use the same key, the newest usable one counts. */
  register: (key: string, handle: T) => void
  get: (key: string | null | undefined) => T | null
}

/** Creates a registry in which mounted components offer functions to shortcuts. */
export function createKeyedRegistry<T extends object>(
  isUsable: (handle: T) => boolean = () => true,
): () => KeyedRegistry<T> {
  const handles = new Map<string, T[]>()
  const registry: KeyedRegistry<T> = {
    get: key => (key && handles.get(key)?.findLast(isUsable)) || null,
    register(key, handle) {
      handles.set(key, [...(handles.get(key) ?? []), handle])
      onScopeDispose(() => {
        const rest = handles.get(key)?.filter(other => other !== handle) ?? []
        if (rest.length) handles.set(key, rest)
        else handles.delete(key)
      })
    },
  }
  return () => registry
}

/**
 * Functions of a terminal's pane for shortcuts and agents. A shortcut's function returns false if it did nothing, and the program
 * in the terminal then gets the key.
 */
export interface TerminalPaneHandle {
  clear: () => boolean
  edit: () => boolean
  scrollToTop: () => boolean
  scrollToBottom: () => boolean
  selectAll: () => boolean
  openLinks: () => boolean
  completeCommand: () => boolean
  /** Asks an AI agent for a command that does what the user describes. */
  suggestCommand: () => boolean
  stopCommand: () => boolean
  copySelection: () => boolean
  paste: () => boolean
  /** Shows the previous commands and their output while a full-screen program covers them. */
  peekBlocks: () => boolean
  /** Switches between a list of commands with their output and the plain terminal. */
  toggleRawMode: () => boolean
  /** Whether a command was typed, but not run yet. */
  isHalfWritten: () => boolean
  /** Returns the latest output, without secrets and hidden commands. */
  readForAgent: () => Promise<string>
}
export const useTerminalPaneHandles = createKeyedRegistry<TerminalPaneHandle>()
export const useTaskPaneHandles = createKeyedRegistry<{
  /** Returns why the task can't be moved to the next step. Null if it can. */
  findObstacle: () => string | null
  advance: () => boolean
}>()
export const usePaneRenameHandles = createKeyedRegistry<{ rename: () => boolean }>()

/** Scopes whose shortcuts work in the active pane even if none of its elements has the focus. */
export const usePaneExtraShortcutScopes = createKeyedRegistry<readonly ShortcutScopeName[]>()

/**
 * The pane that a shortcut has just activated, which is highlighted briefly. The object is new each time, so that the same pane
 * can be highlighted again.
 */
export const keyboardFocusPulse = shallowRef<{ paneId: string } | null>(null)

/** Whether the whole window should be in full screen, with all its panes. */
export const windowFullscreenRequested = ref(false)

/** The tab bar registers here, so that a shortcut can rename a tab. */
export const useTabRenameHandles = createKeyedRegistry<{
  requestTabRename: (tabId: string) => boolean
}>()

export interface ExplorerTree {
  /** Moves the focus to a row, by default to that of the active pane. */
  focus: (rowId?: string | null) => void
  /** Moves the focus to the row of the active pane, and expands the rows above it. */
  revealActive: () => void
  actOnRow: (verb: ExplorerRowVerb) => boolean
  focusedRowProjectId: () => string | null
  /** Loads the panel's data again. Missing if the panel is always up to date. */
  refresh?: () => unknown
  /** Returns menu items that expand or collapse all rows. Empty if there is nothing to expand. */
  treeExpansionMenuItems: () => DropdownMenuItem[]
  /** Whether the panel has a row for the active pane. */
  showsActiveRow: () => boolean
}
/** The panels of the explorer. Each registers under its id while it is mounted. */
export const useExplorerTreeRegistry = createKeyedRegistry<ExplorerTree>()

export function findFocusedExplorerTree(): ExplorerTree | null {
  const panel = document.activeElement?.closest<HTMLElement>('[data-explorer-panel]')
  return useExplorerTreeRegistry().get(panel?.dataset.explorerPanel)
}
