/*
 * Searches the settings by text, by a changed-only filter or by both, and handles the keyboard in
 * the result list. `query` and `changedOnly` drive `result`, which is grouped and then flattened
 * again, so that `activeIndex` counts rows in the order of the groups. If the assistant can be
 * asked, one more row follows the matches. Opening a match clears the search and calls `open`; the
 * assistant row calls `ask` and leaves the search as it is.
 */
import { computed, nextTick, reactive, ref, useId, watch } from 'vue'
import {
  EMPTY_SEARCH_RESULT,
  groupSettingsMatches,
  searchSettingsEntries,
  type SettingsSearchMatch,
  type SettingsSearchResult,
} from '@/settings/search/matcher.ts'
import type { SettingsSearchEntry } from '@/settings/search/entry.ts'
import type { SettingsTab } from '@/settings/settings-tabs.ts'
import { state } from '@/store/app/state.ts'
import { canUseAppAiAssistant } from '@/store/assistant/assistant-access.ts'
import { modifiedSettingsEntries, offeredSettingsEntries } from '@/store/settings/settings-entries.ts'

/**
 * Builds the result for the filter without a search text: each entry counts as a match with
 * nothing highlighted.
 */
function listAll(entries: readonly SettingsSearchEntry[]): SettingsSearchResult {
  const countByTab: Record<string, number> = {}
  for (const { tab } of entries) countByTab[tab] = (countByTab[tab] ?? 0) + 1
  const matches = entries.map((entry): SettingsSearchMatch => ({
    entry,
    labelRanges: [],
    descriptionRanges: [],
  }))
  return { matches, total: entries.length, countByTab }
}

export function useSettingsSearch(
  tabs: () => readonly SettingsTab[],
  open: (entry: SettingsSearchEntry) => void,
  ask: (question: string) => void,
) {
  const query = ref('')
  const changedOnly = ref(false)
  const activeIndex = ref(0)
  const resultsId = useId()

  const term = computed(() => query.value.trim())
  const searching = computed(() => term.value !== '' || changedOnly.value)
  const result = computed(() => {
    if (!searching.value) return EMPTY_SEARCH_RESULT
    const source = (changedOnly.value ? modifiedSettingsEntries : offeredSettingsEntries).value
    // Goes through the tabs one by one, so entries follow the tab order, and those of a tab not in
    // `tabs()` are dropped.
    const entries = tabs().flatMap(({ value }) => source.filter(({ tab }) => tab === value))
    if (!term.value) return listAll(entries)
    const tabLabels = Object.fromEntries(tabs().map(({ label, value }) => [value, label]))
    return searchSettingsEntries(entries, term.value, { tabLabels })
  })
  const groups = computed(() => groupSettingsMatches(result.value.matches))
  const flatMatches = computed(() => groups.value.flatMap(({ matches }) => matches))
  watch([query, changedOnly], () => (activeIndex.value = 0))
  /** Whether the last result offers to ask the assistant, because the query may be a question. */
  const canAskAppAi = computed(
    () => !changedOnly.value && term.value !== '' && canUseAppAiAssistant(state.settings),
  )
  // With 4 matches at indexes 0 to 3, the assistant row is 4. Without matches it is undefined, so
  // the arrow keys and Enter do not reach it.
  const askIndex = computed(() =>
    canAskAppAi.value && flatMatches.value.length ? flatMatches.value.length : undefined,
  )

  const rowId = (index: number) => `${resultsId}-${index}`
  function clear(): void {
    query.value = ''
    changedOnly.value = false
  }
  function move(step: 1 | -1): void {
    const optionCount = flatMatches.value.length + (askIndex.value === undefined ? 0 : 1)
    if (!optionCount) return
    // Wraps at both ends: with 3 options, going up from 0 gives (0 - 1 + 3) % 3 = 2. Without the
    // added count, the index would become -1.
    activeIndex.value = (activeIndex.value + step + optionCount) % optionCount
    void nextTick(() =>
      document.getElementById(rowId(activeIndex.value))?.scrollIntoView({ block: 'nearest' }),
    )
  }
  function askAppAi(): void {
    if (canAskAppAi.value) ask(term.value)
  }
  function openAt(index: number): void {
    if (index === askIndex.value) return askAppAi()
    const match = flatMatches.value[index]
    if (!match) return
    // `match` has to be read before this, because clearing the search also empties `flatMatches`.
    clear()
    open(match.entry)
  }
  return reactive({
    query,
    changedOnly,
    activeIndex,
    resultsId,
    term,
    searching,
    groups,
    total: computed(() => result.value.total),
    countByTab: computed(() => result.value.countByTab),
    activeDescendant: computed(() => (flatMatches.value.length ? rowId(activeIndex.value) : undefined)),
    // Compares by identity, so only a match object of the current result is found; others give -1.
    indexOf: (match: SettingsSearchMatch) => flatMatches.value.indexOf(match),
    rowId,
    clear,
    openAt,
    canAskAppAi,
    askIndex,
    askAppAi,
    handleKeydown(event: KeyboardEvent): void {
      const step = { ArrowDown: 1 as const, ArrowUp: -1 as const }[event.key]
      if (step && searching.value) {
        event.preventDefault()
        move(step)
      } else if (event.key === 'Enter') {
        event.preventDefault()
        openAt(activeIndex.value)
      } else if (event.key === 'Escape' && (query.value || changedOnly.value)) {
        event.preventDefault()
        // Keeps handlers further up from reacting to an Escape that is used here. With text and
        // filter set, the first Escape clears the text, the second the filter, and the third
        // passes through.
        event.stopPropagation()
        if (query.value) query.value = ''
        else changedOnly.value = false
      }
    },
  })
}
export type SettingsSearch = ReturnType<typeof useSettingsSearch>
