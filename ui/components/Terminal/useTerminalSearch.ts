import { buildSearchPattern } from '@shared/terminals/search-pattern.ts'
import { watchDebounced } from '@vueuse/core'
import type { Terminal } from '@xterm/xterm'
import { reactive, ref, type ShallowRef, watch } from 'vue'
import { invokeBackend } from '@/platform/backend-bridge.ts'
import { findInTerminal } from './terminal-buffer.ts'

export interface TerminalSearch {
  open: boolean
  term: string
  caseSensitive: boolean
  wholeWord: boolean
  /** -1 without a match. */
  index: number
  total: number
  /** False when the match lies further back than the widget reaches. */
  activeVisible: boolean
  goTo: (step: 1 | -1) => boolean
  close: () => void
}

interface SearchOptions {
  terminal: ShallowRef<Terminal | null>
  key: () => string | null
  /** Grows with the output. */
  outputEnd: () => number
  onError: (error: unknown) => void
  focusTerminal: () => void
}

/** Searches all output that the backend keeps, and shows in the widget what is still there. */
export function useTerminalSearch(options: SearchOptions): TerminalSearch {
  const starts = ref<number[]>([])
  const search: TerminalSearch = reactive({
    open: false,
    term: '',
    caseSensitive: false,
    wholeWord: false,
    index: -1,
    total: 0,
    activeVisible: false,
    goTo(step) {
      const { total } = search
      if (!search.open || !total) return false
      search.index = (search.index + step + total) % total
      reveal()
      return true
    },
    close() {
      search.open = false
      options.terminal.value?.clearSelection()
      options.focusTerminal()
    },
  })

  /** The widget holds the newest part of the output: its last match is the last of all. */
  function reveal(): void {
    const terminal = options.terminal.value
    const pattern = buildSearchPattern(search.term, search)
    if (!terminal || !pattern) return
    const shown = findInTerminal(terminal, pattern)
    const match = shown[search.index - (search.total - shown.length)]
    search.activeVisible = !!match
    if (!match) return terminal.clearSelection()
    terminal.select(match.column, match.row, match.length)
    terminal.scrollToLine(Math.max(0, match.row - Math.floor(terminal.rows / 2)))
  }

  let running = 0
  async function run(isNew: boolean): Promise<void> {
    const key = options.key()
    const { term, caseSensitive, wholeWord } = search
    const own = ++running
    const held = isNew ? undefined : starts.value[search.index]
    let found: number[] = []
    const terminal = options.terminal.value
    if (search.open && terminal?.buffer.active.type === 'alternate') {
      // What a full-screen program shows is nowhere but in the widget.
      const pattern = buildSearchPattern(term, search)
      const shown = pattern ? findInTerminal(terminal, pattern) : []
      found = shown.map(({ row, column }) => row * terminal.cols + column)
    } else if (search.open && key && term)
      try {
        const { matches } = await invokeBackend('search_terminal_pane', {
          key,
          term,
          options: { caseSensitive, wholeWord },
        })
        found = matches.map(({ start }) => start)
      } catch (error) {
        options.onError(error)
      }
    if (own !== running) return
    starts.value = found
    search.total = found.length
    const same = held === undefined ? -1 : found.indexOf(held)
    search.index = same < 0 ? found.length - 1 : same
    if (isNew || same < 0) reveal()
  }
  watchDebounced(
    () => [search.open, search.term, search.caseSensitive, search.wholeWord],
    () => run(true),
    { debounce: 60 },
  )
  watchDebounced(options.outputEnd, () => search.open && run(false), { debounce: 250, maxWait: 500 })
  watch(options.key, () => (search.open = false))
  return search
}
