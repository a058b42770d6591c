import type { TerminalSearchOptions } from '@shared/terminals/search-pattern.ts'
import { type Ref, ref, watch } from 'vue'
import { useTerminalSearchPanes } from '@/commands/shortcuts/terminal-search-handles.ts'

export interface TerminalSearchState {
  /** -1 without a match. */
  index: number
  total: number
  /** False when the match lies further back than what is shown reaches. */
  activeVisible: boolean
  /** It isn't known yet whether there is one. */
  pending?: boolean
}
/** What searches for the bar. */
export interface SearchEngine {
  searchMatches: Ref<TerminalSearchState>
  setSearchQuery: (term: string, options: TerminalSearchOptions) => Promise<void>
  gotoSearchMatch: (direction: 'next' | 'previous') => void
  clearSearch: () => void
}
interface SearchBarOptions extends SearchEngine {
  paneId: string
  focusTerminal: () => unknown
  /** A program that fills the screen searches itself, and has a use for the key. */
  isCovered: () => boolean
  /** A change of it closes the bar. */
  binding: () => unknown
}
export interface TerminalSearchBar {
  searchOpen: Ref<boolean>
  /** How often it was asked for: each time it takes the keyboard, also when it was open already. */
  searchOpenings: Ref<number>
  /** Stays when the bar is closed, as do the two below. */
  searchTerm: Ref<string>
  searchCaseSensitive: Ref<boolean>
  searchWholeWord: Ref<boolean>
  openSearch: () => void
  closeSearch: () => void
}

/** What stands in a pane's search bar, whatever searches for it. */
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
    open() {
      if (options.isCovered()) return false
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
  return {
    searchOpen,
    searchOpenings,
    searchTerm,
    searchCaseSensitive,
    searchWholeWord,
    openSearch: () => void useTerminalSearchPanes().get(paneId)?.open(),
    closeSearch,
  }
}
