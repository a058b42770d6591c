import type { TerminalLink, TerminalSize } from '@shared/contract/terminals.ts'
import { isTerminalBinding } from '@shared/workspace/pane-bindings.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import type { Terminal } from '@xterm/xterm'
import { useEventListener, watchDebounced } from '@vueuse/core'
import { computed, nextTick, onMounted, onScopeDispose, type Ref, ref, type ShallowRef, watch } from 'vue'
import { handleShortcutEvent } from '@/commands/shortcuts/dispatcher.ts'
import { formatShortcutLabel, useShortcutBindings } from '@/commands/shortcuts/shortcut-labels.ts'
import { mayTakeKeyboard } from '@/commands/shortcuts/pane-keyboard.ts'
import { usePaneDataVisibility } from '@/components/Common/Panes/usePaneDataVisibility.ts'
import type { TerminalAttachPhase, TerminalAttachSinks } from '@/model/terminals/terminal-attach-client.ts'
import { isRemoteControlClient } from '@/platform/backend-bridge.ts'
import { copyText } from '@/platform/clipboard.ts'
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

export interface TerminalEmulatorOptions {
  paneId: string
  container: Readonly<Ref<HTMLElement | null>>
  /** What was sent last never got there. Answers whether it is written anew. */
  onInputLost?: () => boolean
  readLine?: TerminalAttachSinks['readLine']
  claimInput?: TerminalAttachSinks['claimInput']
  onError: (error: unknown) => void
  /** Whether the view shows the terminal as it is. */
  onLive?: (isLive: boolean) => void
  onLinksChanged: (links: TerminalLink[]) => void
  openLink: (link: TerminalLink, event?: MouseEvent) => void
  /** In rows; the person's setting without it. */
  scrollback?: () => number | null
  /** Changes what is typed before it is sent. */
  transformInput?: (text: string) => string
  /** Hears every byte of the output once, in its order, before it is drawn. */
  onBytes?: TerminalAttachSinks['onBytes']
  /** What of the output is drawn; all without it. */
  filterBytes?: (bytes: Uint8Array) => Uint8Array
  /** What is shown of the output above the widget. */
  printedAbove?: () => readonly PrintedText[]
}
export interface TerminalEmulator extends TerminalSearch {
  terminal: ShallowRef<Terminal | null>
  terminalSize: ShallowRef<TerminalSize | null>
  connectionPhase: Ref<TerminalAttachPhase>
  hoveredFileLink: Ref<TerminalLink | null>
  hoveredUrlLink: Ref<TerminalLink | null>
  /** Sends text as it is; null when nobody there would hear it. */
  writeTerminalData: (text: string) => string | null
  /** Sends what was typed. */
  sendTerminalInput: (text: string) => void
  /** Empties the screen and fills it anew with what the backend keeps. */
  clearTerminal: () => void
  /** The same, but what is shown stays until then. */
  refillTerminal: () => void
  /** Whether the pane could take the keyboard. */
  focusTerminal: () => boolean
  autoFocusTerminal: () => boolean
  copySelection: () => Promise<void>
  pasteFromClipboard: () => Promise<void>
  applicationCursorKeys: () => boolean
  readRecentOutput: () => string
  findAllLinks: () => Promise<TerminalLink[]>
}

/** The live terminal of one pane: a widget, its connection with the backend, and what belongs to both. */
export function useTerminalEmulator(options: TerminalEmulatorOptions): TerminalEmulator {
  const { paneId, container, onError, openLink } = options
  const store = useVelmora()
  const { state } = store
  const connectionPhase = ref<TerminalAttachPhase>('detached')
  const hoveredFileLink = ref<TerminalLink | null>(null)
  const hoveredUrlLink = ref<TerminalLink | null>(null)

  const binding = computed(() => store.getPaneBinding(paneId))
  const runtimeKey = computed(() => getBindingRuntimeKey(binding.value, paneId))
  const snapshot = computed(() => state.terminalPanes[paneId] ?? null)
  // The inbox shows a pane that is open elsewhere, too.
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
        if (!isProgrammaticSelection(widget)) selected = widget.getSelection()
      })
      widget.onKey(() => (selected = ''))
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
    claimInput: options.claimInput,
    onError,
  })

  /** A line at a prompt is given to the next shell. What a program was to read may be a password, and is only to be copied. */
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
    if (!visible.value || store.activePaneId.value !== paneId) return false
    return host.focus()
  }
  const { isMobile } = useLayoutMode()
  /** On a phone the keyboard on the screen comes with a tap. */
  const autoFocusTerminal = () => !isMobile.value && focusTerminal()
  onMounted(async () => {
    // The pane itself takes the keyboard first.
    await nextTick()
    if (!terminal.value && mayTakeKeyboard(paneId)) autoFocusTerminal()
  })

  const isStarting = () => store.isScriptStarting(paneId)
  /** A script that has ended hears nothing, which is no failure. */
  const isHeard = () =>
    binding.value?.kind === 'shell' || snapshot.value?.status === 'running' || isStarting()
  /** For the run that is about to begin, and not for the one that ends with it. */
  let early = ''
  function writeTerminalData(text: string): string | null {
    if (!isHeard()) return null
    if (!isStarting()) return view.writeTerminalData(text)
    early += text
    return text
  }
  const bindings = useShortcutBindings()
  const noteUnheard = createUnheardWords({
    paneId,
    title: () => store.getPaneTitle(paneId),
    runKeys: () => formatShortcutLabel(bindings.value.runCurrentPane) ?? '',
  })
  function writeTyped(text: string): void {
    writeTerminalData(text)
    if (snapshot.value && !isHeard()) noteUnheard(text)
  }
  watch(isStarting, () => {
    const typed = early
    early = ''
    // A short script may have ended by now.
    if (typed) writeTyped(typed)
  })
  function sendTerminalInput(text: string): void {
    writeTyped(options.transformInput?.(text) ?? text)
  }
  /** What the person has selected since they typed. It may have left the widget by now, or been drawn over. */
  let selected = ''
  /** As in what other commands have printed, the first Ctrl+C copies, and the next one stops the program. */
  function copies(event: KeyboardEvent): boolean {
    const { altKey, ctrlKey, key, metaKey, shiftKey, type } = event
    const isMeant = ctrlKey && !altKey && !metaKey && !shiftKey && key === 'c' && type === 'keydown'
    if (!isMeant || !(selected || event.repeat) || getShortcutPlatform() === 'mac') return false
    event.preventDefault()
    // A key that is held must not stop the program after the copy.
    if (event.repeat) return true
    void copyText(selected)
    selected = ''
    terminal.value!.clearSelection()
    return true
  }
  /**
   * Pastes as in the line for commands: the page does it when the widget leaves the key alone. A program that fills the screen
   * has a use of its own for it.
   */
  function pastes({ altKey, ctrlKey, key, metaKey, shiftKey }: KeyboardEvent): boolean {
    const isMeant = ctrlKey && !altKey && !metaKey && !shiftKey && key.toLowerCase() === 'v'
    return isMeant && getShortcutPlatform() !== 'mac' && terminal.value?.buffer.active.type === 'normal'
  }
  /** Programs undo or comment by Ctrl+/, which the widget doesn't know. */
  function sendsSlash(event: KeyboardEvent): boolean {
    if (event.key !== '/' || !event.ctrlKey || event.altKey || event.metaKey) return false
    event.preventDefault()
    sendTerminalInput('\x1f')
    return true
  }
  /** True when the key was ours and the program in the terminal must not get it. */
  function handleKey(event: KeyboardEvent): boolean {
    if (copies(event)) return true
    // Tab belongs to the program, and only without one to the way through the page's controls.
    if (event.key === 'Tab' && !event.ctrlKey && !event.altKey && !event.metaKey) {
      if (!isHeard()) return true
      event.preventDefault()
    }
    if (event.type !== 'keydown') return false
    if (!handleShortcutEvent(event, { inTerminal: true, hasProgram: isHeard() }))
      return pastes(event) || sendsSlash(event)
    event.stopPropagation()
    return true
  }

  let enteredAt = -Infinity
  useEventListener(container, 'focusin', ({ relatedTarget, timeStamp }) => {
    if (!container.value!.contains(relatedTarget as Node | null)) enteredAt = timeStamp
  })
  /** A press that brings the keyboard back is no press for a program that follows the mouse: it would move its cursor by that. */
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
  /** Text that runs on can't be selected: it would leave the widget under the pointer. */
  useEventListener(container, 'mousedown', ({ button }) => {
    if (button === 0 && terminal.value?.modes.mouseTrackingMode === 'none') view.setHeld(true)
  })
  // Once the widget has taken what was selected.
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
      // What another run has printed may no longer be there, such as the address of a server.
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
    clearTerminal() {
      host.reset()
      resetFindings()
      view.resync()
    },
    focusTerminal,
    autoFocusTerminal,
    async copySelection() {
      if (selected) await copyText(selected)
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
