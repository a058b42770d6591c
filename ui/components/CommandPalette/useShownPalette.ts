import { computed, type ComputedRef, type Ref, shallowRef, watch } from 'vue'
import type { CommandPaletteGroup, CommandPaletteItem } from '@/commands/palette/palette-item.ts'
import { prepareInIdleTime, type RankedItem, searchPaletteLists } from '@/commands/palette/search-ranking.ts'
import { useSettledValue } from '@/store/app/settled-value.ts'

/** Of each group, while nothing is typed. */
const BROWSE_LIMIT = 32

export interface PaletteContent {
  /** Asked for where they change by themselves: who hands them over needn't follow each change, too. */
  groups: readonly CommandPaletteGroup[] | (() => readonly CommandPaletteGroup[])
  /** Whose items go first among equals. */
  prioritizedProjectId: string | null
  /** What there is too much of to be listed, or made before a word can mean it. */
  findMore?: (term: string) => readonly (readonly CommandPaletteItem[])[]
  /** Goes before everything that is found. */
  leadGroup?: CommandPaletteGroup | null
  /** What to offer after what was found, or in place of it; with a `searchOrder` below 0 before it. */
  searchFallback?: (term: string, found: readonly CommandPaletteItem[]) => (CommandPaletteGroup | null)[]
}
export type PaletteRow =
  | { kind: 'heading'; id: string; label: string }
  | { kind: 'item'; id: string; entry: RankedItem; index: number }

const asFound = (item: CommandPaletteItem): RankedItem => ({
  item,
  ranges: { label: [], description: [], suffix: [] },
})

/** A setting is only listed when it is searched for. */
function listFirst(items: readonly CommandPaletteItem[]): CommandPaletteItem[] {
  const first: CommandPaletteItem[] = []
  for (const item of items) {
    if (first.length === BROWSE_LIMIT) break
    if (item.kind !== 'setting') first.push(item)
  }
  return first
}

/** What a palette shows for what is typed, at the level at which the person is. */
export function useShownPalette(
  content: () => PaletteContent,
  term: Readonly<Ref<string>>,
): {
  /** Items whose children are being looked through, the innermost last. */
  levels: Ref<readonly CommandPaletteItem[]>
  rows: ComputedRef<readonly PaletteRow[]>
  items: ComputedRef<readonly CommandPaletteItem[]>
} {
  const levels = shallowRef<readonly CommandPaletteItem[]>([])
  /** Repositories and threads change while somebody types, and each key would look through all that they hang on. */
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
  /** Group by group: a change in one leaves the others as they were prepared. */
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
    const isMeant = (group: CommandPaletteGroup | null) => !!group && (group.searchOrder ?? 0) < 0
    return [
      ...[leadGroup, ...fallback.filter(isMeant)].flatMap(whole),
      { id: 'results', label: 'Results', entries: found.filter(({ item }) => !help.has(item)) },
      { id: 'help', label: 'Help', entries: found.filter(({ item }) => help.has(item)) },
      ...fallback.filter(group => !isMeant(group)).flatMap(whole),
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
