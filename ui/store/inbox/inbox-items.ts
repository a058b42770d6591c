/*
 * Merges the items of the built-in and the offered sources into one sorted list and derives
 * narrower lists from it. Items without a time are dated first, then kinds that are switched off
 * are removed, and the rest is filtered by the triage records. The steps are computed values, so a
 * change in the state or in `nowMs` passes through them in this order.
 */
import { computed, type ComputedRef, ref, type Ref } from 'vue'
import { type InboxItem, sortInboxItems } from '@/model/inbox/inbox-item.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { activeInboxItems, snoozedInboxItems } from '@/model/inbox/triage-filters.ts'
import { EMPTY_TRIAGE, type InboxTriageState } from '@/model/inbox/triage-state.ts'
import { INBOX_OCCURRENCE_WINDOW_MS } from '@/model/inbox/item-kinds.ts'
import { isInboxSourceEnabled } from '@/settings/inbox-source-modes.ts'
import { notificationKindCategory } from '@/settings/notification-rules.ts'
import type { Velmora } from '../store-slices.ts'
import { createAutomationSource } from './automation-source.ts'
import { createDiskSource } from './disk-source.ts'
import { type InboxSource, offeredInboxSources } from './inbox-source.ts'
import { createPullRequestSource } from './pull-request-source.ts'
import { createScriptSource } from './script-source.ts'
import { createThreadSource, type ThreadSource } from './thread-source.ts'

export interface InboxItems extends Pick<ThreadSource, 'keepWritten'> {
  triage: ComputedRef<InboxTriageState>
  /** The time used to sort and hide items. Updated by each action, and when a snooze or usage limit ends. */
  nowMs: Ref<number>
  /** All items, including kinds that are switched off in the settings. The settings need those to offer them again. */
  allInboxItems: ComputedRef<readonly InboxItem[]>
  inboxItems: ComputedRef<readonly InboxItem[]>
  inboxVisibleItems: ComputedRef<readonly InboxItem[]>
  inboxSnoozedItems: ComputedRef<readonly InboxItem[]>
  sourceOf: (key: string) => InboxSource | undefined
  /** Changes when a source has loaded more data. An item that was missing until then may still exist. */
  loadedSources: ComputedRef<string>
}

export function createInboxItems(store: Velmora): InboxItems {
  const { state } = store
  const threads = createThreadSource(store)
  const own = [
    threads,
    createPullRequestSource(store),
    createScriptSource(store),
    createAutomationSource(store),
    createDiskSource(store),
  ]
  const sources = computed(() => [...own, ...offeredInboxSources()])
  const triage = computed(() => state.inbox ?? EMPTY_TRIAGE)
  // Separate values, so that a change in one record doesn't update the lists that only use another.
  const firstSeen = computed(() => triage.value.firstSeen)
  const done = computed(() => triage.value.done)
  const snoozed = computed(() => triage.value.snoozed)
  const nowMs = ref(Date.now())

  // The time is passed as a function, so this list depends on `nowMs` only if a source reads it.
  const undated = computed(() => sources.value.flatMap(source => source.items(() => nowMs.value)))
  const allInboxItems = computed<readonly InboxItem[]>(before => {
    const dated = undated.value.map((item): InboxItem => {
      if (item.atMs !== undefined) return item as InboxItem
      const known = firstSeen.value[item.key]
      // A stored time only counts for the same occurrence. With a record of occurrence `a` at
      // 1000, an item with occurrence `b` is dated `nowMs`, and that date moves with `nowMs` until
      // `firstSeen` has a matching record.
      return { ...item, atMs: known?.occurrence === item.occurrence ? known.atMs : nowMs.value }
    })
    // An `aiNotification` exactly as old as the window is kept. `nowMs` isn't a running clock, so
    // an expired one disappears at its next update.
    const fresh = dated.filter(
      ({ atMs, kind }) => kind !== 'aiNotification' || nowMs.value - atMs <= INBOX_OCCURRENCE_WINDOW_MS,
    )
    return keepEqualItems(before, sortInboxItems(fresh))
  })
  const inboxItems = computed<readonly InboxItem[]>(before => {
    const { settings } = state
    const wanted = allInboxItems.value.filter(({ kind, projectId }) => {
      const category = notificationKindCategory[kind]
      // Kinds without a category can't be switched off. For the others, the setting may differ by
      // project.
      return !category || isInboxSourceEnabled(settings, projectId, category)
    })
    return keepEqualItems(before, wanted)
  })
  const among = (pick: typeof activeInboxItems) =>
    computed<readonly InboxItem[]>(before =>
      keepEqualItems(
        before,
        pick(inboxItems.value, { done: done.value, snoozed: snoozed.value }, nowMs.value),
      ),
    )
  // `loadedSources` is a string so that watchers compare its content: flags that were rebuilt but
  // are equal cause no update. The functions of a source are called without their object here, so
  // they must not use `this`.
  return {
    keepWritten: threads.keepWritten,
    triage,
    nowMs,
    allInboxItems,
    inboxItems,
    inboxVisibleItems: among(activeInboxItems),
    inboxSnoozedItems: among(snoozedInboxItems),
    loadedSources: computed(() =>
      JSON.stringify(
        sources.value.map(({ isLoaded, loadedParts, prefixes }) => loadedParts?.() ?? isLoaded(prefixes[0]!)),
      ),
    ),
    // The first match wins, so a built-in source takes precedence over an offered one with an
    // overlapping prefix.
    sourceOf: key => sources.value.find(({ prefixes }) => prefixes.some(prefix => key.startsWith(prefix))),
  }
}
