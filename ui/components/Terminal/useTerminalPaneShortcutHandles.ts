/*
 * Registers the actions that shortcuts can call on one terminal pane. Some are passed through as
 * given; the others choose between the list of blocks around the terminal and the terminal widget
 * itself. Several return whether they had something to act on, and slow work is started without
 * waiting for it.
 */
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Terminal } from '@xterm/xterm'
import { useTerminalPaneHandles } from '@/commands/shortcuts/registries.ts'
import { type CopiedText, copyText } from '@/platform/clipboard.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { TerminalEmulator } from './Emulator/useTerminalEmulator.ts'

interface HandleOptions {
  paneId: string
  emulator: TerminalEmulator
  readForAgent: () => Promise<string>
  openLinks: () => void
  completeCommand: () => boolean
  suggestCommand: () => boolean
  stopCommand: () => boolean
  /** Selected text in the blocks around the terminal; null without blocks. */
  readSelection: () => CopiedText | null
  /** The list of blocks that ends with the terminal; null if the terminal stands alone or fills the pane. */
  list: () => { selectAll: () => void; scrollToTop: () => void; scrollToBottom: () => void } | null
  peekBlocks: () => boolean
  toggleRawMode: () => boolean
  isHalfWritten: () => boolean
  paste: () => Promise<void>
  onError: (error: unknown) => void
}

export function useTerminalPaneShortcutHandles({
  paneId,
  emulator,
  readForAgent,
  openLinks,
  completeCommand,
  suggestCommand,
  stopCommand,
  readSelection,
  list,
  peekBlocks,
  toggleRawMode,
  isHalfWritten,
  paste,
  onError,
}: HandleOptions): void {
  const store = useVelmora()
  const { terminal } = emulator

  async function clear(): Promise<void> {
    await store.clearTerminalPane(paneId)
    // The binding is read after the pane has been cleared, so the key belongs to what the pane
    // holds by then. Shells are left out of the status reset.
    const binding = store.getPaneBinding(paneId)
    const key = getBindingRuntimeKey(binding, paneId)
    if (key && binding?.kind !== 'shell') store.resetScriptStatus(key)
  }
  // Builds a handler for either direction. The list of blocks goes first, because the terminal is
  // only its last part and scrolling the widget alone wouldn't reach the blocks above.
  const scroll = (move: (area: Pick<Terminal, 'scrollToTop' | 'scrollToBottom'>) => void) => () => {
    const around = list()
    if (around) {
      move(around)
      return true
    }
    const widget = terminal.value
    // The alternate buffer of a full-screen program has no scrollback, so false reports that
    // nothing was scrolled.
    if (!widget || widget.buffer.active.type === 'alternate') return false
    move(widget)
    return true
  }
  useTerminalPaneHandles().register(paneId, {
    clear() {
      void clear().catch(onError)
      return true
    },
    edit() {
      // Looked up at each call, since the pane may be bound to something else by then. A custom
      // script opens its editor, a shell its rename prompt, and other bindings return false.
      const binding = store.getPaneBinding(paneId)
      if (binding?.kind === 'customScript') store.editCustomScript(paneId)
      else if (binding?.kind === 'shell') store.promptRenameShell(binding)
      else return false
      return true
    },
    scrollToTop: scroll(area => area.scrollToTop()),
    scrollToBottom: scroll(area => area.scrollToBottom()),
    selectAll() {
      const all = list() ?? terminal.value
      all?.selectAll()
      return !!all
    },
    openLinks() {
      // Without a widget there is nothing to search. Otherwise the links open only after the whole
      // output has been searched, so the list isn't shown half filled.
      if (!terminal.value) return false
      void emulator.findAllLinks().then(openLinks)
      return true
    },
    completeCommand,
    suggestCommand,
    stopCommand,
    peekBlocks,
    toggleRawMode,
    isHalfWritten,
    readForAgent,
    copySelection() {
      // Text selected in the blocks wins over a selection in the widget. True is returned even if
      // neither has one.
      const text = readSelection()
      if (text) void copyText(text)
      else if (terminal.value?.hasSelection()) void emulator.copySelection()
      return true
    },
    paste() {
      // This calls the `paste` option, not the method around it: a method in an object literal
      // adds no name to its own scope.
      void paste()
      return true
    },
  })
}
