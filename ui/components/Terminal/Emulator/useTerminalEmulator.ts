import type { TerminalLink, TerminalSize } from '@shared/contract/terminals.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Terminal } from '@xterm/xterm'
import { useEventListener, watchDebounced } from '@vueuse/core'
import { computed, nextTick, onMounted, onScopeDispose, type Ref, ref, type ShallowRef, watch } from 'vue'
import { handleShortcutEvent } from '@/commands/shortcuts/dispatcher.ts'
import { keyEventMatchesBinding } from '@/commands/shortcuts/key-events.ts'
import { formatShortcutLabel, useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { mayTakeKeyboard } from '@/commands/shortcuts/pane-keyboard.ts'
import { requirePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import type { TerminalAttachPhase, TerminalAttachSinks } from '@/model/terminals/terminal-attach-client.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { copyText } from '@/platform/clipboard.ts'
import { getHostPlatform } from '@/platform/host-system.ts'
import { useLayoutMode } from '@/store/app/layout-mode.ts'
import { keepText } from '@/store/app/kept-texts.ts'
import { bindTerminalView } from '@/store/terminals/bind-terminal-view.ts'
import { getShortcutPlatform } from '@/settings/shortcuts/binding-text.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { installTerminalLinks, readRecentTerminalLines } from './terminal-buffer.ts'
import { copySelectionOfTerminal, pasteClipboardIntoTerminal } from './terminal-clipboard-keys.ts'
import { isProgrammaticSelection } from './terminal-selection.ts'
import { type PrintedText, useTerminalLinkScan } from '../useTerminalLinkScan.ts'
import { type TerminalSearch, useTerminalSearch } from '../useTerminalSearch.ts'
import { createUnheardWords } from './unheard-words.ts'
import { useTerminalWidgetHost } from './useTerminalWidgetHost.ts'

const RECENT_ROWS = 200

/** Returns the texts that terminals send for certain keys on this system. */
const getKeyTexts = (): Readonly<Record<string, string>> => ({
  // Many programs undo or comment a line with this key.
  'Ctrl+/': '\x1f',
  // Shells move the cursor by a word or to the ends of the line, and delete up to its start.
  ...(getShortcutPlatform() === 'mac' && {
    'Alt+ArrowLeft': '\x1bb',
    'Alt+ArrowRight': '\x1bf',
    'Mod+ArrowLeft': '\x01',
    'Mod+ArrowRight': '\x05',
    'Mod+Backspace': '\x15',
  }),
})

export interface TerminalEmulatorOptions {
  paneId: string
  container: Readonly<Ref<HTMLElement | null>>
  /** Called when the last input was lost before it reached the shell. Returns whether the composer has restored it. */
  onInputLost?: () => boolean
  readLine?: TerminalAttachSinks['readLine']
  onError: (error: unknown) => void
  /** Called when the terminal becomes connected and shows all output, and when it no longer does. */
  onLive?: (isLive: boolean) => void
  onLinksChanged: (links: TerminalLink[]) => void
  openLink: (link: TerminalLink, event?: MouseEvent) => void
  /** Number of lines to keep. Without it, the number in the settings applies. */
  scrollback?: () => number | null
  /** Changes typed text before it is sent. */
  transformInput?: (text: string) => string
  /** Receives all output once and in order, before it is drawn. */
  onBytes?: TerminalAttachSinks['onBytes']
  /** Returns the part of the output to draw. Without this function, everything is drawn. */
  filterBytes?: (bytes: Uint8Array) => Uint8Array
  /** Output of earlier commands, which is shown above the terminal widget. Links are searched there, too. */
  printedAbove?: () => readonly PrintedText[]
}
export interface TerminalEmulator extends TerminalSearch {
  terminal: ShallowRef<Terminal | null>
  terminalSize: ShallowRef<TerminalSize | null>
  connectionPhase: Ref<TerminalAttachPhase>
  hoveredFileLink: Ref<TerminalLink | null>
  hoveredUrlLink: Ref<TerminalLink | null>
  /** Sends text unchanged. Returns null if no program is running that could read it. */
  writeTerminalData: (text: string) => string | null
  sendTerminalInput: (text: string) => void
  /** Loads the output from the backend again, and keeps the current content until then. */
  refillTerminal: () => void
  /** Returns whether the terminal took the focus. */
  focusTerminal: () => boolean
  autoFocusTerminal: () => boolean
  copySelection: () => Promise<void>
  pasteFromClipboard: () => Promise<void>
  applicationCursorKeys: () => boolean
  readRecentOutput: () => string
  findAllLinks: () => Promise<TerminalLink[]>
}

export function useTerminalEmulator(options: TerminalEmulatorOptions): TerminalEmulator {
  const { paneId, container, onError, openLink } = options
  const store = useVelmora()
  const { state } = store
  const scope = requirePaneScope()
  const connectionPhase = ref<TerminalAttachPhase>('detached')
  const hoveredFileLink = ref<TerminalLink | null>(null)
  const hoveredUrlLink = ref<TerminalLink | null>(null)

  const binding = computed(() => store.getPaneBinding(paneId))
  const runtimeKey = computed(() => getBindingRuntimeKey(binding.value, paneId))
  const snapshot = computed(() => state.terminalPanes[paneId] ?? null)
  // The inbox can show a pane that belongs to another tab.
  const visible = usePaneDataVisibility(
    () => store.visiblePaneIds.value.has(paneId) || store.state.inboxPaneId === paneId,
  )
  const cwd = () => snapshot.value?.liveCwd || snapshot.value?.cwd || ''

  const host = useTerminalWidgetHost({
    container,
    scrollback: () => options.scrollback?.() ?? state.settings.terminalScrollbackLines,
    fitGate: () => visible.value,
    hasEnded: () => snapshot.value !== null && snapshot.value.status !== 'running',
    onData: sendTerminalInput,
    onKeyEvent: handleKey,
    onWriteParsed: () => links.scan(),
    onMounted(widget) {
      installTerminalLinks(widget, { cwd, open: openLink, hover })
      widget.onSelectionChange(() => {
        if (!isProgrammaticSelection(widget)) selectedText = widget.getSelection()
      })
      widget.onKey(() => (selectedText = ''))
      if (mayTakeKeyboard(paneId)) autoFocusTerminal()
    },
    onDisposed() {
      view.reset()
      resetFindings()
    },
    foreignSize: () => (isRemoteControlClient() ? (snapshot.value?.size ?? null) : null),
    onFit: size => view.syncTerminalView(size),
  })
  const { terminal } = host
  const links = useTerminalLinkScan({
    terminal,
    cwd,
    visible: () => visible.value,
    above: () => options.printedAbove?.() ?? [],
    detected: () => snapshot.value?.detectedLinks ?? [],
    onLinks: options.onLinksChanged,
  })
  const search = useTerminalSearch({
    terminal,
    runtimeKey: () => runtimeKey.value,
    visible: () => visible.value,
    onError,
  })
  const view = bindTerminalView({
    paneId,
    binding: () => (isTerminalBinding(binding.value) ? binding.value : null),
    heldLines: () =>
      (options.scrollback?.() || state.settings.terminalScrollbackLines) + (terminal.value?.rows ?? 0),
    writeBytes: (bytes, done) => host.writeBytes(options.filterBytes?.(bytes) ?? bytes, done),
    recreateRenderer: host.recreate,
    onPhase(phase) {
      connectionPhase.value = phase
      options.onLive?.(phase === 'live')
      if (phase === 'live') void search.refreshSearch()
    },
    onState: next => store.handleTerminalState({ state: next }),
    claimScriptOwner: store.claimScriptOwner,
    get onBytes() {
      return options.onBytes
    },
    onInputLost: keepLost,
    readLine: options.readLine,
    onError,
  })

  /** Offers lost input for copying. It may be a password for a program. A line at a prompt isn't lost: the next shell gets it. */
  function keepLost(typed: string): void {
    if (options.onInputLost?.() || (options.readLine?.() ?? null) !== null) return
    const text = typed.trim()
    if (text.length > 1) keepText(state, text, { isSecret: true })
  }

  function hover(link: TerminalLink | null): void {
    hoveredFileLink.value = link?.kind === 'file' ? link : null
    hoveredUrlLink.value = link?.kind === 'url' ? link : null
  }
  function resetFindings(): void {
    hover(null)
    links.reset()
    search.restartSearch()
  }

  function focusTerminal(): boolean {
    if (!visible.value || !scope.active) return false
    return host.focus()
  }
  const { isMobile } = useLayoutMode()
  /** On a phone, the on-screen keyboard opens only after a tap. */
  const autoFocusTerminal = () => !isMobile.value && focusTerminal()
  onMounted(async () => {
    // Wait until the pane has taken the focus, and then move it to the terminal.
    await nextTick()
    if (!terminal.value && mayTakeKeyboard(paneId)) autoFocusTerminal()
  })

  const isStarting = () => store.isScriptStarting(paneId)
  /** Whether a program can read the input. A script that has ended can't. */
  const hasReader = () =>
    binding.value?.kind === 'shell' || snapshot.value?.status === 'running' || isStarting()
  /** Text typed while a script is being started. It is kept for the new run, because the previous one might still read it. */
  let earlyInput = ''
  function writeTerminalData(text: string): string | null {
    if (!hasReader()) return null
    if (!isStarting()) return view.writeTerminalData(text)
    earlyInput += text
    return text
  }
  const bindings = useShortcutBindings()
  const noteLostText = createUnheardWords({
    paneId,
    title: () => store.getPaneTitle(paneId),
    runKeys: () => formatShortcutLabel(bindings.value.runCurrentPane) ?? '',
  })
  function writeTyped(text: string): void {
    writeTerminalData(text)
    if (snapshot.value && !hasReader()) noteLostText(text)
  }
  watch(isStarting, () => {
    const typed = earlyInput
    earlyInput = ''
    // If the script has ended already, a notice offers the text for copying.
    if (typed) writeTyped(typed)
  })
  function sendTerminalInput(text: string): void {
    writeTyped(options.transformInput?.(text) ?? text)
  }
  /**
   * Text selected since the last key. The program may have overwritten it, or it has scrolled away, but Ctrl+C still copies it.
   */
  let selectedText = ''
  /** As in the blocks, the first Ctrl+C copies the selected text, and the next one stops the program. */
  function copies(event: KeyboardEvent): boolean {
    const isMeant = event.type === 'keydown' && keyEventMatchesBinding(event, 'Ctrl+C')
    if (!isMeant || !(selectedText || event.repeat) || getShortcutPlatform() === 'mac') return false
    event.preventDefault()
    // Holding the key must not stop the program after the copy.
    if (event.repeat) return true
    void copyText(selectedText)
    selectedText = ''
    terminal.value!.clearSelection()
    return true
  }
  /**
   * Ctrl+V pastes, as in the composer. The browser does this if the widget ignores the key. A full-screen program gets the key
   * itself, except on Windows, where Ctrl+V pastes in all programs.
   */
  function pastes(event: KeyboardEvent): boolean {
    if (getShortcutPlatform() === 'mac' || !keyEventMatchesBinding(event, 'Ctrl+V')) return false
    return getHostPlatform() === 'windows' || terminal.value?.buffer.active.type === 'normal'
  }
  /** Sends keys that the widget doesn't send, or not as shells know them. */
  function sendsItself(event: KeyboardEvent): boolean {
    const text = Object.entries(getKeyTexts()).find(([keys]) => keyEventMatchesBinding(event, keys))?.[1]
    if (!text) return false
    event.preventDefault()
    sendTerminalInput(text)
    return true
  }
  /** Returns true if the key was handled here, so that the program must not get it. */
  function handleKey(event: KeyboardEvent): boolean {
    if (copies(event)) return true
    // Tab goes to the program. After the program's end, Tab moves the focus through the page.
    if (event.key === 'Tab' && !event.ctrlKey && !event.altKey && !event.metaKey) {
      if (!hasReader()) return true
      event.preventDefault()
    }
    if (event.type !== 'keydown') return false
    if (!handleShortcutEvent(event, { inTerminal: true, hasProgram: hasReader() }))
      return pastes(event) || sendsItself(event)
    event.stopPropagation()
    return true
  }

  let enteredAt = -Infinity
  useEventListener(container, 'focusin', ({ relatedTarget, timeStamp }) => {
    if (!container.value!.contains(relatedTarget as Node | null)) enteredAt = timeStamp
  })
  /** A click that only returns the focus isn't sent to a program that handles the mouse, because it would move its cursor. */
  useEventListener(
    container,
    'mousedown',
    event => {
      const isHere = container.value!.contains(document.activeElement) && enteredAt < event.timeStamp
      if (isHere || terminal.value?.modes.mouseTrackingMode === 'none') return
      event.preventDefault()
      event.stopPropagation()
      terminal.value?.focus()
    },
    { capture: true },
  )
  /** Output waits while the mouse button is held, because text would scroll away under the pointer before it is selected. */
  useEventListener(container, 'mousedown', ({ button }) => {
    if (button === 0 && terminal.value?.modes.mouseTrackingMode === 'none') view.setHeld(true)
  })
  // Draw the waiting output when the widget has read the selection.
  useEventListener(window, ['mouseup', 'blur'], () => view.setHeld(false))
  watch(
    visible,
    async isVisible => {
      view.setHidden(!isVisible)
      await nextTick()
      if (visible.value) host.fit()
    },
    { immediate: true, flush: 'post' },
  )
  watch(runtimeKey, async () => {
    view.reset()
    host.reset()
    resetFindings()
    await nextTick()
    host.fit()
  })
  watch(
    () => snapshot.value?.sessionId,
    () => {
      search.restartSearch()
      // Forget the links of the previous run, such as the address of a server. They may no longer work.
      links.reset()
      links.scan()
    },
  )
  if (isRemoteControlClient()) watch(() => Object.values(snapshot.value?.size ?? {}).join(), host.fit)
  watchDebounced(
    () => snapshot.value?.endOffset,
    () => void search.refreshSearch(),
    { debounce: 250, maxWait: 500 },
  )
  watch(
    () => state.paneFocusRequest,
    request => request?.paneId === paneId && autoFocusTerminal(),
    { flush: 'post' },
  )
  onScopeDispose(view.dispose)

  return {
    ...search,
    terminal,
    terminalSize: host.size,
    connectionPhase,
    hoveredFileLink,
    hoveredUrlLink,
    writeTerminalData,
    sendTerminalInput,
    refillTerminal: view.resync,
    focusTerminal,
    autoFocusTerminal,
    async copySelection() {
      if (selectedText) await copyText(selectedText)
      else if (terminal.value) await copySelectionOfTerminal(terminal.value)
    },
    async pasteFromClipboard() {
      if (terminal.value) await pasteClipboardIntoTerminal(terminal.value, onError)
    },
    applicationCursorKeys: () => terminal.value?.modes.applicationCursorKeysMode ?? false,
    readRecentOutput: () => (terminal.value ? readRecentTerminalLines(terminal.value, RECENT_ROWS) : ''),
    findAllLinks: links.findAll,
  }
}
