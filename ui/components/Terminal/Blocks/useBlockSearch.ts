/*
 * Searches the commands and output of a terminal's blocks and keeps one match active. `setQuery`
 * sets the pattern and calls `run`, which collects matches from the rows at hand and passes one
 * block without rows to `searchNext`. That renders the block and calls `run` again, until no such
 * block is left. While a pattern is set, changes to the list, the width or the live rows repeat
 * the search at a limited rate. The marks in the widget follow `found` and `index` after a short
 * delay.
 */
import { buildSearchPattern, type TerminalSearchOptions } from '@shared/terminals/search-pattern.ts'
import { getBindingRuntimeKey } from '@shared/workspace/runtime-keys.ts'
import { useDebounceFn, watchThrottled } from '@vueuse/core'
import type { Terminal } from '@xterm/xterm'
import { computed, type ComputedRef, nextTick, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import {
  type BlockMatch,
  COMMAND_ROW,
  findBlockMatches,
  findCommandMatches,
  isSameMatch,
} from '@/model/terminals/blocks/block-search.ts'
import type { HeldTerminalBlock } from '@/model/terminals/blocks/held-block.ts'
import { type BlockRows, NO_ROWS } from '@/model/terminals/blocks/packed-rows.ts'
import { useColorScheme } from '@/store/settings/useColorScheme.ts'
import { findInTerminal } from '../Emulator/terminal-buffer.ts'
import { createTerminalHighlights } from '../Emulator/terminal-highlights.ts'
import type { TerminalSearch } from '../useTerminalSearch.ts'
import {
  type TerminalSearchBar,
  type TerminalSearchState,
  useTerminalSearchBar,
} from '@/components/Common/Search/useTerminalSearchBar.ts'
import type { BlocksViewModel } from './useBlocksViewModel.ts'

/**
 * Limits how often changing output is searched again, and how long steady output can put off the
 * marking.
 */
const AGAIN_MS = 200
/** Delay before matches are marked in the terminal widget. By then, it usually shows the same rows as were searched. */
const MARK_MS = 50
const NONE: readonly BlockMatch[] = []

interface BlockSearchOptions {
  paneId: string
  model: BlocksViewModel
  terminal: () => Terminal | null
  reveal: (match: BlockMatch) => void
  focusTerminal: () => unknown
  isCovered: () => boolean
  onError: (error: unknown) => void
}
export interface BlockSearch
  extends TerminalSearchBar, Pick<TerminalSearch, 'searchMatches' | 'gotoSearchMatch'> {
  matchesIn: (blockId: string) => readonly BlockMatch[]
  active: ComputedRef<BlockMatch | undefined>
}

export function useBlockSearch(options: BlockSearchOptions): BlockSearch {
  const { model } = options
  const scope = usePaneScope()
  const pattern = shallowRef<RegExp | null>(null)
  const found = shallowRef<ReadonlyMap<string, readonly BlockMatch[]>>(new Map())
  const index = ref(-1)
  /** Matches of each block, with the rows that were searched. A block is searched again only when its rows have changed. */
  let known = new Map<string, { rows: BlockRows; matches: readonly BlockMatch[] }>()
  // Blocks that could not be rendered. They are skipped until the next query, because `searchNext`
  // and `run` would otherwise retry them without end.
  const failed = new Set<string>()
  // Only one block is rendered at a time. A block passed in meanwhile is ignored here, and the
  // `run` after the rendering finds it again.
  let isRendering = false

  const matches = computed(() => [...found.value.values()].flat())
  const active = computed((): BlockMatch | undefined => matches.value[index.value])
  const searchMatches = computed((): TerminalSearchState => ({
    index: index.value,
    total: matches.value.length,
    activeVisible: true,
  }))

  function reveal(): void {
    const match = active.value
    if (!match) return
    // A match in the command doesn't need the output, so its block may stay folded.
    const wasFolded = match.row !== COMMAND_ROW && model.reveal(match.blockId)
    void nextTick(() => options.reveal(match))
    // Unfolding changes the list, so the match is revealed once more a tick later, in case its
    // position has moved.
    if (wasFolded) void nextTick(() => nextTick(() => options.reveal(match)))
  }
  function search(block: HeldTerminalBlock, rows: BlockRows): readonly BlockMatch[] {
    const before = known.get(block.id)
    if (before?.rows === rows) return before.matches
    const own = pattern.value ? findBlockMatches(block.id, rows, pattern.value) : NONE
    known.set(block.id, { rows, matches: own })
    return own
  }
  /** Searches the blocks that have no rendered rows yet, one by one. */
  async function searchNext(pending: HeldTerminalBlock | undefined): Promise<void> {
    if (!pending || isRendering) return
    isRendering = true
    try {
      // `search` reads the pattern and `known` after the await, so a query that changed during the
      // rendering gets matches for the new pattern.
      search(pending, await model.freezeRows(pending))
    } catch (error) {
      failed.add(pending.id)
      options.onError(error)
    }
    isRendering = false
    run(false)
  }
  // Rebuilds all results. `isNew` is true for a new query, which drops the active match, and false
  // for a repeated search, which tries to keep it. The active match has to be read before `found`
  // is replaced, because it is computed from `found`.
  function run(isNew: boolean): void {
    const held = active.value
    const next = new Map<string, readonly BlockMatch[]>()
    let pending: HeldTerminalBlock | undefined
    if (pattern.value)
      for (const block of model.blocks.value) {
        const isLive = block.id === model.live.blockId.value
        const rows = isLive ? model.live.rows.value : model.rowsOf(block)
        const own = findCommandMatches(block.id, block.command, pattern.value)
        // A finished block with lines but no rows hasn't been rendered, or its rows were dropped.
        // A running block without rows is simply searched as empty.
        const isMissing = rows === NO_ROWS && block.status !== 'running' && block.lineCount > 0
        // A block that was searched earlier keeps its known matches when its rows are gone, which
        // saves rendering it again.
        if (isMissing && !known.has(block.id)) {
          // Later blocks overwrite earlier ones, so the last block without rows is rendered first.
          if (!failed.has(block.id)) pending = block
        } else own.push(...(isMissing ? known.get(block.id)!.matches : search(block, rows)))
        if (own.length) next.set(block.id, own)
      }
    found.value = next
    // The active match is looked up by identity, as matches found in earlier blocks shift its
    // index. If it is gone, the last match becomes active, and with no matches the index is -1.
    const same = isNew || !held ? -1 : matches.value.findIndex(match => isSameMatch(match, held))
    index.value = same >= 0 ? same : matches.value.length - 1
    // A repeated search doesn't reveal a match that was already active, so new output can't scroll
    // the list away from the reader.
    if (isNew || !held) reveal()
    void searchNext(pending)
  }
  function setQuery(term: string, asked?: TerminalSearchOptions): void {
    pattern.value = term && asked ? buildSearchPattern(term, asked) : null
    // Known matches belong to the old pattern, even where the rows are unchanged.
    known = new Map()
    failed.clear()
    run(true)
  }
  // Without a pattern the source reads nothing else, so output costs no search. The trailing call
  // makes sure that the last change is searched too.
  watchThrottled(
    () => pattern.value && [model.list.value, model.cols.value, model.live.rows.value],
    now => now && run(false),
    { throttle: AGAIN_MS, trailing: true },
  )

  const { resolved } = useColorScheme()
  const highlights = createTerminalHighlights(options.terminal, () => resolved.value)
  /** Marks the matches in the terminal widget. It shows the latest output, so its matches are the last ones of all. */
  const markLive = useDebounceFn(
    () => {
      const widget = options.terminal()
      const isShown = model.live.blockId.value !== null && widget?.buffer.active.type === 'normal'
      const shown = isShown && pattern.value ? findInTerminal(widget, pattern.value) : []
      // Counts from the end, because the widget holds the last matches. With 9 matches, index 7
      // and 3 shown, 3 - 9 + 7 = 1 is the middle one. Index 1 gives -5, which is off the screen
      // and becomes null.
      highlights.show(shown, shown[shown.length - matches.value.length + index.value] ?? null)
    },
    MARK_MS,
    { maxWait: AGAIN_MS },
  )
  watch([found, index], markLive)
  watch(
    options.terminal,
    (widget, _, onCleanup) => {
      // The widget can parse output after the search has finished, so its marks are also renewed
      // after each parsed write.
      const listener = widget?.onWriteParsed(() => pattern.value && markLive())
      onCleanup(() => listener?.dispose())
    },
    { immediate: true },
  )
  // With the pattern gone, a delayed `markLive` finds nothing and can't put marks back.
  onScopeDispose(() => {
    pattern.value = null
    highlights.show([], null)
  })

  function gotoSearchMatch(direction: 'next' | 'previous'): void {
    const { length } = matches.value
    if (!length) return
    // Adding `length` keeps the sum from going negative. With 5 matches, going back from index 0
    // gives (0 - 1 + 5) % 5 = 4.
    index.value = (index.value + (direction === 'next' ? 1 : -1) + length) % length
    reveal()
  }
  const bar = useTerminalSearchBar({
    paneId: options.paneId,
    searchMatches,
    gotoSearchMatch,
    setSearchQuery: (term, asked) => Promise.resolve(setQuery(term, asked)),
    // Blocks that were unfolded only to show a match are folded again once the search ends.
    clearSearch() {
      setQuery('')
      model.concealRevealed()
    },
    focusTerminal: options.focusTerminal,
    isCovered: options.isCovered,
    binding: () => scope && getBindingRuntimeKey(scope.pane.binding, options.paneId),
  })
  return {
    ...bar,
    searchMatches,
    gotoSearchMatch,
    matchesIn: blockId => found.value.get(blockId) ?? NONE,
    active,
  }
}
