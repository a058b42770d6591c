import type { DropdownMenuItem } from '@nuxt/ui'
import type { ExplorerRowVerb } from '@/model/explorer/row-verbs.ts'
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { ShortcutScopeName } from '@/settings/shortcuts/shortcut-scopes.ts'

export interface KeyedRegistry<T> {
  /** Registers a handle until the surrounding component is unmounted. The newest one for a key is used. */
  register: (key: string, handle: T) => void
  get: (key: string | null | undefined) => T | null
}

/** Registry through which components offer actions to shortcuts while they are mounted. */
export function createKeyedRegistry<T extends object>(): () => KeyedRegistry<T> {
  const handles = new Map<string, T[]>()
  const registry: KeyedRegistry<T> = {
    get: key => (key && handles.get(key)?.at(-1)) || null,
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

/** Shortcut actions of a terminal. Each returns false if there is nothing to do. */
export interface TerminalPaneHandle {
  clear: () => boolean
  edit: () => boolean
  scrollToTop: () => boolean
  scrollToBottom: () => boolean
  selectAll: () => boolean
  openLinks: () => boolean
  completeCommand: () => boolean
  /** Asks an AI agent for a command. */
  suggestCommand: () => boolean
  stopCommand: () => boolean
  copySelection: () => boolean
  paste: () => boolean
  /** Shows the shell's command blocks while a full-screen program covers them. */
  peekBlocks: () => boolean
  /** Switches between command blocks and the plain terminal. */
  toggleRawMode: () => boolean
  /** A command was typed but not run. */
  isHalfWritten: () => boolean
}
export const useTerminalPaneHandles = createKeyedRegistry<TerminalPaneHandle>()
export const useTaskPaneHandles = createKeyedRegistry<{
  /** Why the task can't advance; null if it can. */
  findObstacle: () => string | null
  advance: () => boolean
}>()
export const usePaneRenameHandles = createKeyedRegistry<{ rename: () => boolean }>()

/** Scopes that the active pane adds for keys that are pressed without a focused element. */
export const usePaneExtraShortcutScopes = createKeyedRegistry<readonly ShortcutScopeName[]>()

/** The pane that a shortcut has just focused, which is then highlighted. A new object each time. */
export const keyboardFocusPulse = shallowRef<{ paneId: string } | null>(null)

/** Set by the full-screen command if no pane is in full screen. */
export const windowFullscreenRequested = ref(false)

/** The tab bar, in which a tab can be renamed. */
export const useTabRenameHandles = createKeyedRegistry<{
  requestTabRename: (tabId: string) => boolean
}>()

export interface ExplorerTree {
  /** Focuses a row; by default that of the active pane. */
  focus: (rowId?: string | null) => void
  /** Expands the parents of the active pane's row and focuses it. */
  revealActive: () => void
  actOnRow: (verb: ExplorerRowVerb) => boolean
  focusedRowProjectId: () => string | null
  /** Reads the panel's data again; absent if the panel is always up to date. */
  refresh?: () => unknown
  /** Items that expand or collapse all rows; empty if there is nothing to expand. */
  treeExpansionMenuItems: () => DropdownMenuItem[]
  /** Whether the active pane has a row here. */
  showsActiveRow: () => boolean
}
/** Explorer panels by id. */
export const useExplorerTreeRegistry = createKeyedRegistry<ExplorerTree>()

export function findFocusedExplorerTree(): ExplorerTree | null {
  const panel = document.activeElement?.closest<HTMLElement>('[data-explorer-panel]')
  return useExplorerTreeRegistry().get(panel?.dataset.explorerPanel)
}
