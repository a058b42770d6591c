import type { TerminalSearchOptions } from '@shared/terminals/search-pattern.ts'
import { buildSearchPattern } from '@shared/terminals/search-pattern.ts'
import type { Terminal } from '@xterm/xterm'
import { onScopeDispose, ref, type ShallowRef, watch } from 'vue'
import type { SearchEngine, TerminalSearchState } from '@/components/Common/Search/useTerminalSearchBar.ts'
import { hasBackend, invokeBackend } from '@/platform/backend-bridge.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import { type BufferMatch, findInTerminal } from './Emulator/terminal-buffer.ts'
import { createTerminalHighlights } from './Emulator/terminal-highlights.ts'
import { selectProgrammatically } from './Emulator/terminal-selection.ts'

export interface TerminalSearch extends SearchEngine {
  /** Drops the matches and repeats the search, because the terminal shows other output. */
  restartSearch: () => void
  refreshSearch: () => Promise<void>
}
interface SearchContext {
  terminal: ShallowRef<Terminal | null>
  runtimeKey: () => string | null
  visible: () => boolean
  onError: (error: unknown) => void
}

const NOTHING: TerminalSearchState = { index: -1, total: 0, activeVisible: false }

/** Searches all output that the backend keeps, and highlights the matches that are still in the widget. */
export function useTerminalSearch({ terminal, runtimeKey, visible, onError }: SearchContext): TerminalSearch {
  const searchMatches = ref(NOTHING)
  const { resolved } = useColorScheme()
  const highlights = createTerminalHighlights(
    () => terminal.value,
    () => resolved.value,
  )
  let term = ''
  let options: TerminalSearchOptions = { caseSensitive: false, wholeWord: false }
  let starts: number[] = []
  let index = -1
  /** Answers to requests of an earlier generation are dropped. */
  let generation = 0
  /** Resolves when the backend has answered. */
  let answered: Promise<unknown> = Promise.resolve()
  const asked = new Map<string, { generation: number; isDirty: boolean; done: Promise<void> }>()

  const requestKey = () => {
    const key = runtimeKey()
    return key && term ? JSON.stringify([key, term, options.caseSensitive, options.wholeWord]) : null
  }

  /** Marks the matches in the terminal widget. It has the latest part of the output, so these are the last ones of `starts`. */
  function publish(isMoving: boolean): void {
    const widget = terminal.value
    const pattern = visible() && widget ? buildSearchPattern(term, options) : null
    const shown = pattern ? findInTerminal(widget!, pattern) : []
    const match: BufferMatch | undefined =
      index < 0 ? undefined : shown[index - (starts.length - shown.length)]
    searchMatches.value = { index, total: starts.length, activeVisible: !!match }
    highlights.show(shown, match ?? null)
    if (!widget || !isMoving) return
    selectProgrammatically(widget, () => {
      if (match) widget.select(match.column, match.row, match.length)
      else widget.clearSelection()
    })
    if (match) widget.scrollToLine(Math.max(0, match.row - Math.floor(widget.rows / 2)))
  }
  function take(found: number[]): void {
    const held = starts[index]
    starts = found
    const same = held === undefined ? -1 : found.indexOf(held)
    // A new search starts at the latest match. If the current match has disappeared, the one next to it becomes current.
    if (same >= 0) index = same
    else index = held === undefined ? found.length - 1 : Math.min(index, found.length - 1)
    publish(same < 0)
  }

  async function ask(isCurrent: () => boolean): Promise<void> {
    // Wait for other changes in this turn, so that they share one request, and for the last answer. A single letter can have
    // millions of matches, and with those of each further letter on their way, the page would be too far behind to go on.
    await answered
    if (!isCurrent()) return
    const widget = terminal.value
    if (widget?.buffer.active.type === 'alternate') {
      // The output of a full-screen program is searched in the widget, because the backend can't tell what is visible.
      const pattern = buildSearchPattern(term, options)!
      return take(findInTerminal(widget, pattern).map(({ row, column }) => row * widget.cols + column))
    }
    if (!hasBackend()) return
    try {
      const answer = invokeBackend('search_terminal_pane', { key: runtimeKey()!, term, options })
      answered = answer.catch(() => {})
      const { matches } = await answer
      if (isCurrent()) take(matches.map(({ start }) => start))
    } catch (error) {
      if (!isCurrent()) return
      searchMatches.value = { ...searchMatches.value, pending: false }
      onError(error)
    }
  }
  /** Requests for the same query don't overlap. Calls meanwhile cause a single request afterwards. */
  async function run(isForced = false): Promise<void> {
    const key = requestKey()
    if (key === null || !visible()) return
    const running = asked.get(key)
    if (running) {
      running.isDirty ||= isForced || running.generation !== generation
      return running.done
    }
    const own = generation
    const request = { generation: own, isDirty: false, done: Promise.resolve() }
    asked.set(key, request)
    request.done = ask(() => own === generation && requestKey() === key && visible()).finally(() => {
      asked.delete(key)
      if (request.isDirty && requestKey() === key) void run()
    })
    return request.done
  }

  function restartSearch(): void {
    generation++
    starts = []
    index = -1
    searchMatches.value = { ...NOTHING, pending: term !== '' }
    highlights.show([], null)
    const widget = terminal.value
    if (widget) selectProgrammatically(widget, () => widget.clearSelection())
    void run()
  }
  function clearSearch(): void {
    term = ''
    restartSearch()
  }
  watch(runtimeKey, clearSearch)
  watch(visible, isVisible => {
    if (isVisible) return void run(true)
    generation++
    searchMatches.value = { ...searchMatches.value, activeVisible: false }
  })
  onScopeDispose(() => generation++)

  return {
    searchMatches,
    async setSearchQuery(nextTerm, next) {
      if (!nextTerm) return clearSearch()
      if (
        nextTerm !== term ||
        next.caseSensitive !== options.caseSensitive ||
        next.wholeWord !== options.wholeWord
      ) {
        generation++
        starts = []
        index = -1
        searchMatches.value = { ...NOTHING, pending: true }
      }
      term = nextTerm
      options = { ...next }
      await run()
    },
    gotoSearchMatch(direction) {
      if (!starts.length || !visible()) return
      index = (index + (direction === 'next' ? 1 : -1) + starts.length) % starts.length
      publish(true)
    },
    clearSearch,
    restartSearch,
    refreshSearch: () => run(true),
  }
}
