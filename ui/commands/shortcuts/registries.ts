import type { DropdownMenuItem } from '@nuxt/ui'
import type { ExplorerRowVerb } from '@/model/explorer/row-verbs.ts'
import { onScopeDispose, ref, shallowRef } from 'vue'
import type { ShortcutScopeName } from '@/settings/shortcuts/shortcut-scopes.ts'

export interface KeyedRegistry<T> {
  /** Until the surrounding component ends. A newer one under the same key goes first. */
  register: (key: string, handle: T) => void
  get: (key: string | null | undefined) => T | null
}

/** What panes and other parts of the page offer to commands while they are there. */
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

/** Each answers whether there was anything to do. */
export interface TerminalPaneHandle {
  clear: () => boolean
  edit: () => boolean
  scrollToTop: () => boolean
  scrollToBottom: () => boolean
  selectAll: () => boolean
  openLinks: () => boolean
  /** Offers what may stand next in the command that is being written. */
  completeCommand: () => boolean
  /** Lets an agent write a command. */
  suggestCommand: () => boolean
  /** Interrupts what a shell runs. */
  stopCommand: () => boolean
  copySelection: () => boolean
  paste: () => boolean
  /** Shows a shell's commands behind the program that fills the screen. */
  peekBlocks: () => boolean
  /** Changes between a shell's commands and the plain terminal. */
  toggleRawMode: () => boolean
  /** A command was begun that doesn't run yet. */
  isHalfWritten: () => boolean
}
export const useTerminalPaneHandles = createKeyedRegistry<TerminalPaneHandle>()
export const useTaskPaneHandles = createKeyedRegistry<{
  /** Why the person can't take the next step; null when they can. */
  findObstacle: () => string | null
  advance: () => boolean
}>()
export const usePaneRenameHandles = createKeyedRegistry<{ rename: () => boolean }>()

/** Scopes that a pane lends to keys pressed with the keyboard nowhere, while it is the active one. */
export const usePaneExtraShortcutScopes = createKeyedRegistry<readonly ShortcutScopeName[]>()

/** The pane to which a key has just led, so that it can show itself; another object every time. */
export const keyboardFocusPulse = shallowRef<{ paneId: string } | null>(null)

/** Asked for by the full-screen command while no pane is in full screen. */
export const windowFullscreenRequested = ref(false)

/** The list of tabs, which lets a tab's name be written where there is room for it. */
export const useTabRenameHandles = createKeyedRegistry<{
  requestTabRename: (tabId: string) => boolean
}>()

export interface ExplorerTree {
  /** On the row of the focused pane, unless another one is wanted. */
  focus: (rowId?: string | null) => void
  /** Opens what the row of the focused pane lies in, and goes to it. */
  revealActive: () => void
  /** Does this with the row that has the keyboard. */
  actOnRow: (verb: ExplorerRowVerb) => boolean
  /** Of the row that has the keyboard. */
  focusedRowProjectId: () => string | null
  /** Reads anew what the panel lists; absent where nothing needs it. */
  refresh?: () => unknown
  /** Opens or closes all rows; none when there is nothing to open. */
  treeExpansionMenuItems: () => DropdownMenuItem[]
  /** Whether the row of the focused pane is among its rows. */
  showsActiveRow: () => boolean
}
/** The panels of the explorer, by their id. */
export const useExplorerTreeRegistry = createKeyedRegistry<ExplorerTree>()

/** The panel of the explorer that has the keyboard. */
export function findFocusedExplorerTree(): ExplorerTree | null {
  const panel = document.activeElement?.closest<HTMLElement>('[data-explorer-panel]')
  return useExplorerTreeRegistry().get(panel?.dataset.explorerPanel)
}
