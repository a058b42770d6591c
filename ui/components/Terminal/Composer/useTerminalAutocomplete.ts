import type { ViewUpdate } from '@codemirror/view'
import type { TerminalAutocompleteSuggestion } from '@shared/contract/terminal-prompt.ts'
import { currentShellWord, findCommandReplacementStart } from '@shared/terminals/composer/shell-line.ts'
import { computed, type ComputedRef, type Ref, ref, shallowRef } from 'vue'
import { visibleViewportBox } from '@/components/Common/visible-viewport.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'

const LIMIT = 200
/** Longer lines are completed only on request, so that typing after a long paste isn't slowed down. */
const MAX_COMPLETED = 10_000
const ROOM_BELOW = 240

export interface PromptLine {
  text: string
  cursor: number
}
/** How the line was changed. 'completed': by accepting a suggestion; 'recalled': by taking a command from the history. */
export type LineChange = 'typed' | 'completed' | 'recalled'
export interface AutocompleteAnchor {
  x: number
  y: number
  flipUp: boolean
}
export interface AutocompleteOptions {
  enabled: () => boolean
  runtimeKey: () => string | null
  projectId: () => string | null
  sessionId: () => string | null
  applyEdit: (change: { from: number; to: number; insert: string }) => void
  readCaret: () => { left: number; top: number; bottom: number } | null
  /** Whether the shell edits the line, as in a plain terminal. It gets Tab unless a suggestion is selected. */
  isShellsOwn?: boolean
}
export interface TerminalAutocomplete {
  line: Readonly<Ref<PromptLine>>
  isOpen: ComputedRef<boolean>
  items: Ref<readonly TerminalAutocompleteSuggestion[]>
  /** Index of the selected suggestion, or -1. Without one, Tab selects the first, as a shell does if several names fit. */
  selectedIndex: Ref<number>
  anchor: Ref<AutocompleteAnchor | null>
  ghostText: ComputedRef<string>
  /** Whether the ghost text shows the selected row of the list instead of an earlier command. */
  isGhostMarked: ComputedRef<boolean>
  /** Whether the person has moved in the list or opened it. Enter then accepts the selected row; otherwise, it runs the line. */
  isChosen: Readonly<Ref<boolean>>
  /** Whether the line comes from the history. Nothing is suggested until the person edits it. */
  isRecalled: Readonly<Ref<boolean>>
  onEditorUpdate: (update: ViewUpdate) => void
  followLine: (line: PromptLine, change: LineChange) => void
  handleKeyEvent: (event: KeyboardEvent) => boolean
  /** Returns false if no command can be completed now. */
  openManually: () => boolean
  /** Waits for a completion requested by Tab. Resolves to false if the person has typed meanwhile. Null if there is none. */
  whenCompleted: () => Promise<boolean> | null
  /** Selects a row by pointer. Enter still runs the line. */
  setSelectedIndex: (index: number) => void
  acceptAt: (index: number) => void
  close: () => void
}

/** Suggests how the current command may go on. Accepting a suggestion never runs the command. */
export function useTerminalAutocomplete(options: AutocompleteOptions): TerminalAutocomplete {
  const items = shallowRef<readonly TerminalAutocompleteSuggestion[]>([])
  const selectedIndex = ref(0)
  const anchor = shallowRef<AutocompleteAnchor | null>(null)
  const line = shallowRef<PromptLine>({ text: '', cursor: 0 })
  const isRecalled = ref(false)
  const isChosen = ref(false)
  let requests = 0
  let typedChanges = 0
  /** ID of the request whose answer the list is waiting for. */
  let awaitedRequest = 0
  /** The accepted folder, whose files are suggested once the line ends with it. A shell shows the line only a little later. */
  let enteredFolder: string | null = null
  /** Whether Tab was pressed before the suggestions arrived. They are then used as soon as they do. */
  let isTabPending = false

  const isOpen = computed(() => items.value.length > 0 && anchor.value !== null)
  const prefix = () => line.value.text.slice(0, line.value.cursor)
  /** The part of the line that a suggestion replaces. */
  function replacedBy({ source }: TerminalAutocompleteSuggestion): { from: number; to: number } {
    const { cursor, text } = line.value
    if (source !== 'history') return { from: cursor - currentShellWord(prefix()).length, to: cursor }
    const start = findCommandReplacementStart(prefix())
    return cursor === text.length && start > 0 ? { from: start, to: cursor } : { from: 0, to: text.length }
  }
  function restOf(item: TerminalAutocompleteSuggestion): string {
    const { from, to } = replacedBy(item)
    const written = line.value.text.slice(from, to)
    const fits = written !== '' && item.value.toLowerCase().startsWith(written.toLowerCase())
    return fits ? item.value.slice(written.length) : ''
  }
  /** Whether Tab may insert the suggestion. Earlier commands may contain much more than the current word. */
  function endsWord(item: TerminalAutocompleteSuggestion): boolean {
    // The cursor is behind a space or slash, so the person hasn't begun a name that Tab could complete.
    if (/(^|\/)$/.test(currentShellWord(prefix()))) return false
    return item.source !== 'history' || /^[^\s;|&/]+$/.test(restOf(item))
  }
  const isOldLine = (item: TerminalAutocompleteSuggestion) => item.source === 'history' && !endsWord(item)
  const ghostItem = computed(() => {
    const marked = items.value[selectedIndex.value]
    if (isChosen.value) return marked
    return items.value.find(item => item.source === 'history' && restOf(item)) ?? marked
  })
  const ghostText = computed(() => {
    const { cursor, text } = line.value
    return isOpen.value && ghostItem.value && cursor === text.length ? restOf(ghostItem.value) : ''
  })

  function close(): void {
    requests++
    isTabPending = false
    items.value = []
    selectedIndex.value = 0
    isChosen.value = false
  }
  function place(): void {
    const caret = options.readCaret()
    if (!caret) return void (anchor.value = null)
    const flipUp = caret.bottom + ROOM_BELOW > visibleViewportBox().bottom
    anchor.value = { x: caret.left, y: flipUp ? caret.top : caret.bottom, flipUp }
  }
  let answering = Promise.resolve()
  const query = (manual?: 'keys' | 'tab') => (answering = ask(manual))
  async function ask(manual?: 'keys' | 'tab'): Promise<void> {
    const runtimeKey = options.runtimeKey()
    const isLong = line.value.text.length > MAX_COMPLETED && !manual
    if (!options.enabled() || !runtimeKey || !hasBackend() || isLong) return close()
    const request = (awaitedRequest = ++requests)
    isTabPending = manual === 'tab'
    const asked = {
      sessionId: options.sessionId(),
      runtimeKey,
      projectId: options.projectId(),
      prefix: prefix(),
      currentWord: currentShellWord(prefix()),
      limit: LIMIT,
      ...(manual && { manual: true as const }),
    } as const
    const answer = await invokeBackend('list_terminal_autocomplete_suggestions', { request: asked }).catch(
      (error: unknown) => {
        console.warn('[terminal-autocomplete] backend aggregate failed:', error)
        return []
      },
    )
    if (request !== requests || !options.enabled()) return
    awaitedRequest = 0
    if (isTabPending && !manual && answer.every(isOldLine)) return ask('tab')
    show(answer)
    place()
    const isTab = isTabPending
    isTabPending = false
    if (manual === 'keys' && answer.length) mark(0)
    else if (!isTab) return
    // If several names fit, only select the first one, so that the person sees the list before anything is inserted.
    else if (
      new Set(
        answer
          .filter(item => !isOldLine(item))
          .map(restOf)
          .filter(Boolean),
      ).size > 1
    )
      markName()
    else complete()
  }
  function show(found: readonly TerminalAutocompleteSuggestion[]): void {
    const words = found.filter(endsWord)
    items.value = [...words, ...found.filter(item => !words.includes(item))]
    selectedIndex.value = words.length ? 0 : -1
    isChosen.value = false
  }
  function mark(index: number): void {
    // Drop the answer to a pending request, which would put another suggestion into the selected row.
    requests++
    selectedIndex.value = index
    isChosen.value = true
  }
  function markName(): void {
    const index = items.value.findIndex(item => !isOldLine(item))
    if (index >= 0) mark(index)
  }
  /** Tab as in a shell: completes the word, or selects the first of several names. Earlier commands must be selected first. */
  function complete(): void {
    const [name, other] = items.value.filter(item => !isOldLine(item))
    if (selectedIndex.value >= 0) acceptAt(selectedIndex.value)
    else if (name && !other) accept(name)
    else markName()
  }
  /** Keeps the suggestions that still fit until the answer comes, so that the list doesn't flicker with each character. */
  function narrow(): void {
    const fitting = items.value.filter(item => {
      const { from, to } = replacedBy(item)
      const written = line.value.text.slice(from, to)
      return item.value !== written && item.value.startsWith(written)
    })
    show(fitting)
  }
  const acceptAt = (index: number) => accept(items.value[index])
  function accept(item: TerminalAutocompleteSuggestion | undefined): void {
    if (!item) return
    const place = replacedBy(item)
    close()
    enteredFolder = item.source === 'file' && item.value.endsWith('/') ? item.value : null
    options.applyEdit({ ...place, insert: item.value })
  }
  function move(step: number): void {
    const { length } = items.value
    mark((selectedIndex.value + step + length) % length)
  }

  function followLine(next: PromptLine, change: LineChange): void {
    const isChanged = next.text !== line.value.text
    // A click at the cursor's position must not close the list.
    if (!isChanged && next.cursor === line.value.cursor) return
    if (isChanged) isRecalled.value = change === 'recalled' && next.text !== ''
    line.value = next
    if (change === 'typed') typedChanges++
    const isEntered = change === 'completed' && enteredFolder !== null && prefix().endsWith(enteredFolder)
    if (!isChanged || !(change === 'typed' || isEntered) || !next.text.trim()) return close()
    narrow()
    void query()
  }

  return {
    line,
    isOpen,
    items,
    selectedIndex,
    anchor,
    ghostText,
    isGhostMarked: computed(() => ghostItem.value === items.value[selectedIndex.value]),
    isChosen,
    isRecalled,
    onEditorUpdate({ docChanged, selectionSet, state, transactions }) {
      if (!docChanged && !selectionSet) return
      const isBy = (event: string) => transactions.some(one => one.isUserEvent(event))
      const isTyped = isBy('input') || isBy('delete')
      const change = isBy('input.complete') ? 'completed' : isTyped ? 'typed' : 'recalled'
      followLine({ text: state.doc.toString(), cursor: state.selection.main.head }, change)
    },
    followLine,
    handleKeyEvent({ altKey, ctrlKey, key, metaKey, shiftKey }) {
      if (ctrlKey || metaKey || altKey || shiftKey) return false
      if (key === 'Tab') {
        const isAtEnd = line.value.cursor === line.value.text.length
        if (options.isShellsOwn && !(isOpen.value && isAtEnd && selectedIndex.value >= 0)) return false
        // If only earlier commands are listed, request names of files and subcommands.
        if (isOpen.value && (isChosen.value || !items.value.every(isOldLine))) complete()
        else if (awaitedRequest && awaitedRequest === requests) isTabPending = true
        else void query('tab')
        return true
      }
      if (!isOpen.value) return false
      // The list has opened by itself with its first row selected, so ArrowUp leads to the history.
      if (key === 'ArrowUp' && !isChosen.value) {
        close()
        return false
      }
      if (key === 'ArrowDown' || key === 'ArrowUp') move(key === 'ArrowDown' ? 1 : -1)
      else if (key === 'Escape') close()
      else if (key === 'Enter' && isChosen.value) acceptAt(selectedIndex.value)
      else if (key === 'ArrowRight' && ghostText.value) accept(ghostItem.value)
      else {
        if (key === 'Enter') close()
        return false
      }
      return true
    },
    openManually() {
      if (!options.enabled()) return false
      isRecalled.value = false
      void query('keys')
      return true
    },
    whenCompleted() {
      const before = typedChanges
      return isTabPending ? answering.then(() => typedChanges === before) : null
    },
    setSelectedIndex: index => void (selectedIndex.value = index),
    acceptAt,
    close,
  }
}
