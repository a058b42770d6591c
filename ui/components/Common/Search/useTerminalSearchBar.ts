import type { TerminalSearchOptions } from '@shared/terminals/search-pattern.ts'
import { type Ref, ref, watch } from 'vue'
import { useTerminalSearchPanes } from '@/commands/shortcuts/terminal-search-handles.ts'

export interface TerminalSearchState {
  /** Index of the current match; -1 if there is none. */
  index: number
  total: number
  activeVisible: boolean
  pending?: boolean
}
export interface SearchEngine {
  searchMatches: Ref<TerminalSearchState>
  setSearchQuery: (term: string, options: TerminalSearchOptions) => Promise<void>
  gotoSearchMatch: (direction: 'next' | 'previous') => void
  clearSearch: () => void
}
interface SearchBarOptions extends SearchEngine {
  paneId: string
  focusTerminal: () => unknown
  /** Whether the searched content is hidden behind something else. The search ends then. */
  isCovered: () => boolean
  /** Binding of the terminal. If it changes, the search bar is closed. */
  binding: () => unknown
}
export interface TerminalSearchBar {
  searchOpen: Ref<boolean>
  /** How often the search was opened. Each time the field takes the focus, even if the bar was open already. */
  searchOpenings: Ref<number>
  /** The search term and the two options below are kept when the bar is closed. */
  searchTerm: Ref<string>
  searchCaseSensitive: Ref<boolean>
  searchWholeWord: Ref<boolean>
  closeSearch: () => void
}

export function useTerminalSearchBar(options: SearchBarOptions): TerminalSearchBar {
  const { paneId, searchMatches, gotoSearchMatch } = options
  const searchOpen = ref(false)
  const searchOpenings = ref(0)
  const searchTerm = ref('')
  const searchCaseSensitive = ref(false)
  const searchWholeWord = ref(false)

  function closeSearch(): void {
    searchOpen.value = false
    options.clearSearch()
    options.focusTerminal()
  }
  const goTo = (direction: 'next' | 'previous') => () => {
    if (!searchOpen.value || !searchTerm.value || !searchMatches.value.total) return false
    gotoSearchMatch(direction)
    return true
  }
  const toggle = (option: Ref<boolean>) => () => {
    if (searchOpen.value) option.value = !option.value
    return searchOpen.value
  }
  const handle = {
    isCovered: options.isCovered,
    open() {
      searchOpenings.value++
      return (searchOpen.value = true)
    },
    findNext: goTo('next'),
    findPrevious: goTo('previous'),
    toggleCaseSensitive: toggle(searchCaseSensitive),
    toggleWholeWord: toggle(searchWholeWord),
  }
  useTerminalSearchPanes().register(paneId, handle)

  watch([searchOpen, searchTerm, searchCaseSensitive, searchWholeWord], () => {
    if (!searchOpen.value) return
    const asked = { caseSensitive: searchCaseSensitive.value, wholeWord: searchWholeWord.value }
    void options.setSearchQuery(searchTerm.value, asked)
  })
  watch(options.binding, () => searchOpen.value && closeSearch())
  // The search is ended, not only hidden. If it came back later, it would take the focus from the terminal in which the person types.
  watch(options.isCovered, isCovered => {
    if (!isCovered || !searchOpen.value) return
    searchOpen.value = false
    options.clearSearch()
  })
  return {
    searchOpen,
    searchOpenings,
    searchTerm,
    searchCaseSensitive,
    searchWholeWord,
    closeSearch,
  }
}
