import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import type { CommandPaletteGroup, CommandPaletteItem } from '@/commands/palette/palette-item.ts'
import { prepareInIdleTime, type RankedItem, searchPaletteLists } from '@/commands/palette/search-ranking.ts'
import { useSettledValue } from '@/store/app/settled-value.ts'

/** Maximum number of items per group without a search term. */
const BROWSE_LIMIT = 32

export interface PaletteContent {
  /** Groups to show. A function is called only when the palette needs them, so that callers needn't follow each change. */
  groups: readonly CommandPaletteGroup[] | (() => readonly CommandPaletteGroup[])
  /** Project whose items come first among equally good matches. */
  prioritizedProjectId: string | null
  /** Returns further items for a search term: those that depend on it, or that are too many to list. */
  findMore?: (term: string) => readonly (readonly CommandPaletteItem[])[]
  leadGroup?: CommandPaletteGroup | null
  /** Returns groups to show after the matches, or instead if there are none. A `searchOrder` below 0 puts them first. */
  searchFallback?: (term: string, found: readonly CommandPaletteItem[]) => (CommandPaletteGroup | null)[]
}
export type PaletteRow =
  | { kind: 'heading'; id: string; label: string }
  | { kind: 'item'; id: string; entry: RankedItem; index: number }

const asFound = (item: CommandPaletteItem): RankedItem => ({
  item,
  ranges: { label: [], description: [], suffix: [] },
})

/** Leaves out settings, which are shown only as search results. */
function listFirst(items: readonly CommandPaletteItem[]): CommandPaletteItem[] {
  const first: CommandPaletteItem[] = []
  for (const item of items) {
    if (first.length === BROWSE_LIMIT) break
    if (item.kind !== 'setting') first.push(item)
  }
  return first
}

export function useShownPalette(
  content: () => PaletteContent,
  term: Readonly<Ref<string>>,
): {
  /** The opened items, the innermost last. The palette lists the children of the last one. */
  levels: Ref<readonly CommandPaletteItem[]>
  rows: ComputedRef<readonly PaletteRow[]>
  items: ComputedRef<readonly CommandPaletteItem[]>
} {
  const levels = shallowRef<readonly CommandPaletteItem[]>([])
  /**
   * Repositories and threads change often, so their groups are updated at most every 500 ms. Otherwise each key would search all
   * items again.
   */
  const offered = useSettledValue(() => {
    const { groups: given } = content()
    return typeof given === 'function' ? given() : null
  }, 500)
  const groups = computed((): readonly CommandPaletteGroup[] => {
    const level = levels.value.at(-1)
    if (level) return [{ id: level.id, label: level.label, items: level.children ?? [] }]
    const { groups: given } = content()
    return typeof given === 'function' ? (offered.value ?? []) : given
  })
  /** The items of each group. They are separate lists, so that a change in one group doesn't prepare the others again. */
  const searched = computed(() =>
    groups.value.toSorted((a, b) => (a.searchOrder ?? 0) - (b.searchOrder ?? 0)).map(({ items }) => items),
  )
  watch(searched, (lists, _, onCleanup) => onCleanup(prepareInIdleTime(lists)), { immediate: true })

  function browse(): { id: string; label: string; entries: RankedItem[] }[] {
    return groups.value.map(({ id, label, items }) => ({
      id,
      label,
      entries: listFirst(items).map(asFound),
    }))
  }
  function search(): ReturnType<typeof browse> {
    const { findMore, leadGroup, prioritizedProjectId, searchFallback } = content()
    const more = levels.value.length ? [] : (findMore?.(term.value) ?? [])
    const found = searchPaletteLists([...searched.value, ...more], term.value, {
      projectId: prioritizedProjectId,
    })
    if (levels.value.length) return [{ id: 'results', label: 'Results', entries: found }]
    const help = new Set(groups.value.find(({ id }) => id === 'help')?.items)
    const fallback =
      searchFallback?.(
        term.value,
        found.map(({ item }) => item),
      ) ?? []
    const whole = (group: CommandPaletteGroup | null | undefined) =>
      group ? [{ id: group.id, label: group.label, entries: group.items.map(asFound) }] : []
    const isBeforeMatches = (group: CommandPaletteGroup | null) => !!group && (group.searchOrder ?? 0) < 0
    return [
      ...[leadGroup, ...fallback.filter(isBeforeMatches)].flatMap(whole),
      { id: 'results', label: 'Results', entries: found.filter(({ item }) => !help.has(item)) },
      { id: 'help', label: 'Help', entries: found.filter(({ item }) => help.has(item)) },
      ...fallback.filter(group => !isBeforeMatches(group)).flatMap(whole),
    ]
  }
  const rows = computed(() => {
    let index = 0
    return (term.value.trim() ? search() : browse())
      .filter(({ entries }) => entries.length)
      .flatMap(({ id, label, entries }): PaletteRow[] => [
        { kind: 'heading', id: `heading:${id}`, label },
        ...entries.map(entry => ({
          kind: 'item' as const,
          id: `${id}:${entry.item.id}`,
          entry,
          index: index++,
        })),
      ])
  })
  return {
    levels,
    rows,
    items: computed(() => rows.value.flatMap(row => (row.kind === 'item' ? [row.entry.item] : []))),
  }
}
