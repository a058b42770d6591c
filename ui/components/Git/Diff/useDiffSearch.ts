/*
 * Finds the matches of a query in the opened sections of a diff and steps through them. A new
 * query replaces the pattern, and `run` collects the matches, picks a current one, reveals it and
 * requests a limited batch of the files whose text is still missing. When those files arrive, the
 * rows or states change, so the throttled watcher runs the search again, which requests the next
 * batch. The search bar shows the resulting counts and calls back to step or clear.
 */
import { buildSearchPattern } from '@shared/terminals/search-pattern.ts'
import { watchThrottled } from '@vueuse/core'
import { computed, type ComputedRef, nextTick, ref, shallowRef } from 'vue'
import {
  type TerminalSearchBar,
  type TerminalSearchState,
  useTerminalSearchBar,
} from '@/components/Common/Search/useTerminalSearchBar.ts'
import { type DiffMatch, findDiffMatches, isSameDiffMatch } from '@/model/git/diff/diff-search.ts'
import type { DiffFileEntry } from '@/model/git/diff-types.ts'
import type { DiffStates } from './useDiffFileTexts.ts'
import type { DiffNavigation } from './useDiffNavigation.ts'
import type { DiffScrollAnchor } from './useDiffScrollAnchor.ts'
import type { DiffViewerRows } from './useDiffViewerRows.ts'

const AGAIN_MS = 200
/** Maximum number of files loaded for the search at a time, so that files that scroll into view needn't wait. */
const MOST_LOADING = 12

interface DiffSearchOptions {
  paneId: string
  viewer: DiffViewerRows
  anchor: DiffScrollAnchor
  navigation: DiffNavigation
  files: () => readonly DiffFileEntry[]
  states: () => DiffStates
  requestFiles: (keys: readonly string[]) => void
  focusDiff: () => unknown
  isHidden: () => boolean
}
export interface DiffSearch extends TerminalSearchBar {
  searchMatches: ComputedRef<TerminalSearchState>
  gotoSearchMatch: (direction: 'next' | 'previous') => void
  matches: ComputedRef<readonly DiffMatch[]>
  active: ComputedRef<DiffMatch | undefined>
}

/** Searches all files of a diff, including collapsed and unloaded ones. */
export function useDiffSearch(options: DiffSearchOptions): DiffSearch {
  const { anchor, files, navigation, states, viewer } = options
  const pattern = shallowRef<RegExp | null>(null)
  const found = shallowRef<readonly DiffMatch[]>([])
  const index = ref(-1)
  const active = computed((): DiffMatch | undefined => found.value[index.value])

  // Files that may still bring matches. Failed files count as finished, because `pending` would
  // otherwise stay true for as long as the error lasts.
  const missing = computed(() =>
    files().filter(({ file, key }) => {
      const status = states().get(key)?.status
      return status !== 'ready' && status !== 'error' && file.kind !== 'deleted'
    }),
  )
  const searchMatches = computed((): TerminalSearchState => ({
    index: index.value,
    total: found.value.length,
    activeVisible: true,
    pending: missing.value.length > 0,
  }))

  function reveal(): void {
    const match = active.value
    if (match) void navigation.revealLine(match.fileKey, match.side, match.line)
  }
  // Picks the first match at or after the reading position, by line number within the same file
  // and by the order of `files()` beyond it. Without a known file, the fallback −1 lies before the
  // whole list. If nothing follows, the search wraps to match 0; without matches, the result is
  // −1.
  function findNearest(): number {
    const read = anchor.findReadLine()
    const order = new Map(files().map(({ key }, at) => [key, at]))
    const next = found.value.findIndex(({ fileKey, line }) =>
      fileKey === read?.fileKey
        ? line >= read.line
        : order.get(fileKey)! > (order.get(read?.fileKey ?? '') ?? -1),
    )
    return next < 0 && found.value.length ? 0 : next
  }
  function run(isNew: boolean): void {
    const before = isNew ? undefined : active.value
    const { value: wanted } = pattern
    found.value = wanted ? viewer.listOpened().flatMap(section => findDiffMatches(section, wanted)) : []
    // Files loaded further up shift the indexes: if five new matches appear before match 3, the
    // same match is now number 8.
    const same = before ? found.value.findIndex(match => isSameDiffMatch(match, before)) : -1
    index.value = same < 0 ? findNearest() : same
    // A match that was already active isn't revealed again, so loading files doesn't move the
    // view. If there was none, the first one found later is revealed.
    if (!before) reveal()
    if (wanted) options.requestFiles(missing.value.slice(0, MOST_LOADING).map(({ key }) => key))
  }
  // Without a pattern the source is null, and changed rows cause no search. `trailing` ensures
  // that the last change within an interval is searched too.
  watchThrottled(
    () => pattern.value && [viewer.rows.value, states()],
    now => now && run(false),
    { throttle: AGAIN_MS, trailing: true },
  )

  function gotoSearchMatch(direction: 'next' | 'previous'): void {
    const { length } = found.value
    if (!length) return
    // Adding `length` keeps the remainder from becoming negative: going back from index 0 of 5
    // gives (0 − 1 + 5) % 5 = 4.
    index.value = (index.value + (direction === 'next' ? 1 : -1) + length) % length
    reveal()
  }
  async function setSearchQuery(
    term: string,
    asked = { caseSensitive: false, wholeWord: false },
  ): Promise<void> {
    pattern.value = buildSearchPattern(term, asked)
    run(true)
    await nextTick()
  }
  const bar = useTerminalSearchBar({
    paneId: options.paneId,
    searchMatches,
    gotoSearchMatch,
    setSearchQuery,
    clearSearch: () => void setSearchQuery(''),
    focusTerminal: options.focusDiff,
    isCovered: options.isHidden,
    binding: () => null,
  })
  return { ...bar, searchMatches, gotoSearchMatch, matches: computed(() => found.value), active }
}
