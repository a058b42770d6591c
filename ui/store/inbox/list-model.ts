import { computed, type ComputedRef, shallowRef, watch, type WritableComputedRef } from 'vue'
import { sameList } from '@/model/app/lists.ts'
import { compareInboxAges, type InboxItem } from '@/model/inbox/inbox-item.ts'
import {
  filterInboxItems,
  groupInboxItems,
  type InboxListGroup,
  sortInboxList,
} from '@/model/inbox/list-groups.ts'
import { inboxCounts, isSnoozeActive, sameOccurrence } from '@/model/inbox/triage-filters.ts'
import type { InboxTriageState } from '@/model/inbox/triage-state.ts'
import type { Velmora } from '../store-slices.ts'
import { orderedProjects } from '../workspace/projects/ordered-projects.ts'
import type { InboxItems } from './inbox-items.ts'
import { hasUnsentWords } from './thread-source.ts'
import { changeTriage } from './triage.ts'

/** After this time, in milliseconds, a source that hasn't loaded is regarded as switched off or signed out. */
const MAX_WAIT_MS = 5000

type Setting<K extends keyof InboxTriageState> = WritableComputedRef<InboxTriageState[K]>

export interface InboxListModel {
  inboxFilter: Setting<'filter'>
  inboxProjectFilter: Setting<'projectFilter'>
  inboxKindFilter: Setting<'kindFilter'>
  inboxUnreadOnly: Setting<'unreadOnly'>
  inboxGroupBy: Setting<'groupBy'>
  inboxSort: Setting<'sort'>
  /** The items that match the filters. Snoozed ones are excluded. */
  inboxFilteredItems: ComputedRef<readonly InboxItem[]>
  inboxListSnoozedItems: ComputedRef<readonly InboxItem[]>
  inboxListCounts: ComputedRef<{ needsYou: number; updates: number }>
  inboxListGroups: ComputedRef<readonly InboxListGroup[]>
  /** The items of the list, in the displayed order. */
  inboxListItems: ComputedRef<readonly InboxItem[]>
  selectedInboxKey: ComputedRef<string | null>
  /** Selects an item of the list and marks it as seen. */
  setSelectedInboxKey: (key: string) => void
  /** Pass true while the item's pane has the focus. The item then keeps its place in the list, even if it changes. */
  keepInboxSelection: (isKept: boolean) => void
  /** Call when the user moves on. If the selected item is only listed because it is selected, it is removed. */
  leaveInboxSelection: () => void
  /** Selects an item. If a filter hides it, the filter is reset. */
  revealInboxKey: (key: string) => void
  inboxCheckedKeys: ComputedRef<ReadonlySet<string>>
  inboxCheckedItems: ComputedRef<readonly InboxItem[]>
  toggleInboxChecked: (key: string) => void
  /** Ticks all items from the one that was ticked last to `key`. If none is ticked, begins at `anchorKey`. */
  extendInboxChecked: (anchorKey: string, key: string) => void
  checkInboxGroup: (key: string) => void
  clearInboxChecked: () => void
}

export function createInboxListModel(store: Velmora, items: InboxItems): InboxListModel {
  const { state, inboxEnabled, inboxOpen } = store
  const { inboxSnoozedItems, inboxVisibleItems, sourceOf, triage } = items
  const change = (next: Partial<InboxTriageState>) => inboxEnabled.value && changeTriage(state, next)
  const setting = <K extends keyof InboxTriageState>(name: K): Setting<K> =>
    computed({
      get: () => triage.value[name],
      set: value => change({ [name]: value } as Partial<InboxTriageState>),
    })
  const filter = setting('filter')
  const projectFilter = setting('projectFilter')
  const kindFilter = setting('kindFilter')
  const unreadOnly = setting('unreadOnly')
  const groupBy = setting('groupBy')
  const sort = setting('sort')

  const held = shallowRef<{ key: string; occurrence: string } | null>(null)
  // Only the filter for unread items reads which items were seen. Otherwise, reading an item would compute the list again.
  const seen = computed(() => (unreadOnly.value ? triage.value.seen : {}))
  const narrow = (source: ComputedRef<readonly InboxItem[]>) =>
    computed<readonly InboxItem[]>(before => {
      const filters = {
        projectFilter: projectFilter.value,
        kindFilter: kindFilter.value,
        unreadOnly: unreadOnly.value,
        seen: seen.value,
      }
      const now = filterInboxItems(source.value, filters, held.value)
      return before && sameList(before, now) ? before : now
    })
  const filtered = narrow(inboxVisibleItems)
  const filteredSnoozed = narrow(inboxSnoozedItems)
  const projects = computed(() => orderedProjects(store))
  const selectedKey = computed(() => triage.value.selected)

  /** Whether the user is finished with the item: it was marked as done or snoozed, or the user moved on. */
  function isDealtWith(item: InboxItem): boolean {
    const { resolved, snoozed } = triage.value
    const known = resolved[item.key]
    const isDone = known?.reason === 'markedDone' && sameOccurrence(item.occurrence, known.occurrence)
    return isDone || item === left.value || isSnoozeActive(item, snoozed[item.key], Date.now())
  }
  const isKept = shallowRef(false)
  const left = shallowRef<InboxItem | null>(null)
  const ofTab = computed<readonly InboxItem[]>(() =>
    ({
      snoozed: () => filteredSnoozed.value,
      needsYou: () => filtered.value.filter(({ bucket }) => bucket === 'needsYou'),
      updates: () => filtered.value.filter(({ bucket }) => bucket === 'update'),
      all: () => filtered.value,
    })[filter.value](),
  )
  const byKey = (found: readonly InboxItem[], wanted: string | null) =>
    found.find(({ key }) => key === wanted)
  /** Returns the item's current content, but with its previous position, so that its row doesn't move. */
  function inItsPlace(known: InboxItem): InboxItem {
    const { atMs, bucket, key } = known
    const now = byKey(ofTab.value, key) ?? byKey(filtered.value, key) ?? known
    return now.atMs === atMs && now.bucket === bucket ? now : { ...now, atMs, bucket }
  }
  const isWorking = computed(() => {
    const source = keptItem.value?.source
    return source?.kind === 'ai' && store.getAiThreadSummary(source.threadId)?.busy === true
  })
  /** After an answer, the thread works and has no item until it is finished. Its row then shows "Working". */
  function asItIs(item: InboxItem): InboxItem {
    const asks = [inboxVisibleItems, inboxSnoozedItems].some(({ value }) => byKey(value, item.key))
    return !asks && isWorking.value ? { ...item, subtitle: 'Working' } : item
  }
  /**
   * The selected item at its previous place, even if it needs no answer any more. So no row moves until another item is selected.
   */
  const keptItem = computed<InboxItem | null>(before => {
    if (!inboxOpen.value) return null
    const key = selectedKey.value
    const item = byKey(ofTab.value, key)
    const known = before?.key === key ? before : undefined
    // A thread stays selected after it was answered, so that the next message goes to the same agent.
    if (item && !isKept.value && item.source.kind !== 'ai') return null
    const isLeft = !known || known === left.value || (!item && isDealtWith(known))
    return isLeft ? (item ?? null) : inItsPlace(known)
  })
  /** With another tab or filter, the whole list changes, so the selected item needn't keep its place. */
  function leavePlace(): void {
    const kept = keptItem.value
    left.value = kept && byKey(ofTab.value, kept.key) === kept ? null : kept
  }
  watch([inboxOpen, filter, projectFilter, kindFilter, unreadOnly], leavePlace, { flush: 'sync' })
  /** If the selected item is a thread with an unsent message, its key. Otherwise null. */
  const writtenKey = computed(() => {
    const item = keptItem.value
    return item?.key.startsWith('ai:') && hasUnsentWords(state, item) ? item.key : null
  })
  watch(writtenKey, key => {
    const item = keptItem.value
    if (!key || item?.key !== key) return
    items.keepWritten(item)
    change({ seen: { ...triage.value.seen, [key]: item.occurrence } })
  })
  const groups = computed(() => {
    const kept = keptItem.value
    const standing = kept && asItIs(kept)
    /** Whether the item is only listed because it is selected. The group's count then excludes it. */
    function isLeaving(item: InboxItem): boolean {
      if (item !== standing) return false
      const now = byKey(ofTab.value, item.key)
      return !now || (groupBy.value === 'urgency' && now.bucket !== item.bucket)
    }
    const shown = standing
      ? [...ofTab.value.filter(({ key }) => key !== standing.key), standing]
      : ofTab.value
    return groupInboxItems(sortInboxList(shown, sort.value), groupBy.value, projects.value, isLeaving)
  })
  const list = computed(() => groups.value.flatMap(group => group.items))
  const positions = computed(() => new Map(list.value.map(({ key }, index) => [key, index])))

  function select(key: string): void {
    const item = list.value[positions.value.get(key) ?? -1]
    if (!item) return
    const { occurrence } = item
    if (unreadOnly.value) held.value = { key, occurrence }
    const known = triage.value.seen
    const isSeen = known[key] === occurrence
    if (isSeen && selectedKey.value === key) return
    change({ selected: key, seen: isSeen ? known : { ...known, [key]: occurrence } })
  }
  watch([inboxOpen, unreadOnly, selectedKey], ([isOpen, only, key]) => {
    if (!isOpen || !only || key !== held.value?.key) held.value = null
  })

  let leftAtMs = Date.now()
  /**
   * When the inbox opens, selects the newest request that has arrived since it was closed. If the old item stayed selected, an
   * answer to the new request could go there.
   */
  function goToNewRequest(): void {
    const asks = ({ atMs, bucket, source }: InboxItem) =>
      source.kind === 'ai' && bucket === 'needsYou' && atMs > leftAtMs
    const newest = list.value.filter(asks).toSorted(compareInboxAges)[0]
    if (newest) change({ selected: newest.key })
  }
  const hasWaited = shallowRef(false)
  let waiting: ReturnType<typeof setTimeout> | undefined
  watch(
    inboxOpen,
    isOpen => {
      clearTimeout(waiting)
      isKept.value = hasWaited.value = false
      if (!isOpen) return void (leftAtMs = Date.now())
      waiting = setTimeout(() => (hasWaited.value = true), MAX_WAIT_MS)
      goToNewRequest()
    },
    { immediate: true, flush: 'sync' },
  )
  // Keeps an item selected. If the selected item disappears, the one that takes its place is selected.
  watch(
    () =>
      [
        inboxOpen.value,
        list.value,
        selectedKey.value,
        hasWaited.value || items.loadedSources.value,
        filter.value,
        projectFilter.value,
        kindFilter.value,
        unreadOnly.value,
      ] as const,
    ([isOpen, now, key, , ...filters], before) => {
      if (!isOpen) return
      const [, previous = [], , , ...filtersBefore] = before ?? []
      const hasOtherFilters = !sameList(filters, filtersBefore)
      const at = previous.findIndex(item => item.key === key)
      if (
        key !== null &&
        !hasWaited.value &&
        !hasOtherFilters &&
        at < 0 &&
        !positions.value.has(key) &&
        !sourceOf(key)?.isLoaded(key)
      )
        return
      // The next item is found by its place. Rows above the selected one may have disappeared at the same time, so they aren't
      // counted.
      const isAbove = ({ key: other }: InboxItem, index: number) => index < at && positions.value.has(other)
      const place = hasOtherFilters ? 0 : previous.filter(isAbove).length
      const next = now[positions.value.get(key ?? '') ?? Math.min(place, now.length - 1)]
      if (!next) {
        if (key !== null) change({ selected: null })
      } else if (!unreadOnly.value) select(next.key)
      // With the filter for unread items, the item isn't marked as seen, because that would remove it from the list.
      else if (next.key !== key) change({ selected: next.key })
    },
    { immediate: true },
  )

  /** Ticked items by key, each with the occurrence that was ticked. An item with a newer occurrence is no longer ticked. */
  const checked = shallowRef<ReadonlyMap<string, string>>(new Map())
  let anchor: string | null = null
  const tick = (chosen: readonly InboxItem[], kept: ReadonlyMap<string, string> = new Map()) =>
    (checked.value = new Map([...kept, ...chosen.map(item => [item.key, item.occurrence] as const)]))
  function clearChecked(): void {
    if (checked.value.size) checked.value = new Map()
    anchor = null
  }
  watch([list, inboxOpen], ([now, isOpen]) => {
    if (!isOpen) return clearChecked()
    const kept = [...checked.value].filter(([key, occurrence]) => {
      const item = now[positions.value.get(key) ?? -1]
      return item && sameOccurrence(item.occurrence, occurrence)
    })
    if (kept.length < checked.value.size) checked.value = new Map(kept)
    if (anchor !== null && !positions.value.has(anchor)) anchor = null
  })

  return {
    inboxFilter: filter,
    inboxProjectFilter: projectFilter,
    inboxKindFilter: kindFilter,
    inboxUnreadOnly: unreadOnly,
    inboxGroupBy: groupBy,
    inboxSort: sort,
    inboxFilteredItems: filtered,
    inboxListSnoozedItems: filteredSnoozed,
    inboxListCounts: computed(() => inboxCounts(filtered.value)),
    inboxListGroups: groups,
    inboxListItems: list,
    selectedInboxKey: selectedKey,
    setSelectedInboxKey: select,
    keepInboxSelection: kept => void (isKept.value = kept),
    leaveInboxSelection() {
      left.value = byKey(ofTab.value, selectedKey.value) ? null : keptItem.value
    },
    revealInboxKey(key) {
      const isSnoozed = inboxSnoozedItems.value.some(item => item.key === key)
      const item = [...inboxVisibleItems.value, ...inboxSnoozedItems.value].find(other => other.key === key)
      if (item && !positions.value.has(key)) {
        const shown = isSnoozed ? filteredSnoozed : filtered
        if (!shown.value.includes(item)) change({ projectFilter: [], kindFilter: [], unreadOnly: false })
        const own = item.bucket === 'needsYou' ? 'needsYou' : 'updates'
        if (isSnoozed) filter.value = 'snoozed'
        else if (filter.value !== 'all' && filter.value !== own) filter.value = 'all'
      }
      select(key)
    },
    inboxCheckedKeys: computed(() => new Set(checked.value.keys())),
    inboxCheckedItems: computed(() =>
      checked.value.size ? list.value.filter(({ key }) => checked.value.has(key)) : [],
    ),
    toggleInboxChecked(key) {
      const item = list.value[positions.value.get(key) ?? -1]
      if (!inboxOpen.value || !item) return
      const others = new Map(checked.value)
      if (others.delete(key)) checked.value = others
      else tick([item], others)
      anchor = key
    },
    extendInboxChecked(anchorKey, key) {
      if (!inboxOpen.value) return
      anchor ??= anchorKey
      const [from, to] = [positions.value.get(anchor), positions.value.get(key)]
      if (from === undefined || to === undefined) return
      tick(list.value.slice(Math.min(from, to), Math.max(from, to) + 1))
    },
    checkInboxGroup(key) {
      const group = groups.value.find(({ items: found }) => found.some(item => item.key === key))
      if (!inboxOpen.value || !group) return
      tick(group.items, checked.value)
      anchor = key
    },
    clearInboxChecked: clearChecked,
  }
}
