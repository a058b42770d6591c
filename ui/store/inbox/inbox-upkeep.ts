/*
 * Keeps the stored triage state in step with the current inbox items and the clock. One watcher
 * prunes marks and dates new items, a second compares the items with those it remembers to record
 * why some have gone, and a third sets a timer that moves `nowMs` on when something is due. They
 * write through `changeTriage` and skip the write if nothing has changed, since the third watches
 * part of the same state. Call `keepInboxInStep` in an effect scope, which ends the watchers and
 * the timer.
 */
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { pullRequestNumber } from '@shared/pull-requests/pull-request-id.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { type InboxResolution, resolutionsOfToday } from '@/model/inbox/resolutions.ts'
import { sameOccurrence } from '@/model/inbox/triage-filters.ts'
import {
  type InboxMark,
  type InboxTriageState,
  pruneInboxTriage,
  startOfDay,
} from '@/model/inbox/triage-state.ts'
import { onAppStateReset } from '../app/state-reset.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxItems } from './inbox-items.ts'
import { changeTriage } from './triage.ts'

/** The time is checked at least this often, because timers are late after a sleep or a change of the clock. */
const LONGEST_WAIT_MS = 60_000

type Store = Pick<Velmora, 'state' | 'inboxEnabled'>

/** Gives marks that an earlier version stored by a pull request's number alone to the item with that number. */
function adoptNumberedMarks(triage: InboxTriageState, items: readonly InboxItem[]): InboxTriageState {
  // Maps the key an item would have under the number alone to its present key, so that a mark at
  // `pr:p#3:review` goes to the item whose pull request is number 3. If two items share a number,
  // the later one in the list gets the marks.
  const keys = new Map(
    items.flatMap(({ key, source }) =>
      source.kind === 'pullRequest'
        ? [[key.replace(source.pullId, String(pullRequestNumber(source.pullId))), key]]
        : [],
    ),
  )
  // Returns the same object if there is nothing to adopt, because `followItems` compares by
  // identity to see whether it must write.
  if (!Object.keys(triage.firstSeen).some(key => keys.has(key))) return triage
  const adopt = <T>(marks: Readonly<Record<string, T>>): Record<string, T> =>
    Object.fromEntries(Object.entries(marks).map(([key, mark]) => [keys.get(key) ?? key, mark]))
  const { done, firstSeen, seen, snoozed } = triage
  return {
    ...triage,
    done: adopt(done),
    firstSeen: adopt(firstSeen),
    seen: adopt(seen),
    snoozed: adopt(snoozed),
  }
}

/** Removes stored records about items that no longer exist, and stores when new items were first seen. */
function followItems(store: Store, items: InboxItems): void {
  const { state, inboxEnabled } = store
  const { allInboxItems, sourceOf } = items
  watch(
    [allInboxItems, items.loadedSources, inboxEnabled, () => state.ready],
    () => {
      if (!inboxEnabled.value || !state.ready) return
      const nowMs = Date.now()
      const present = new Set(allInboxItems.value.map(({ key }) => key))
      const before = items.triage.value
      const pruned = pruneInboxTriage(adoptNumberedMarks(before, allInboxItems.value), {
        isPresent: key => present.has(key),
        // A key without a source counts as not loaded.
        isLoaded: key => sourceOf(key)?.isLoaded(key) ?? false,
        nowMs,
      })
      // An item with a new occurrence counts as new and gets a new time; with the same occurrence
      // it keeps its first.
      const fresh = allInboxItems.value
        .filter(({ key, occurrence }) => pruned.firstSeen[key]?.occurrence !== occurrence)
        .map(({ key, occurrence }): [string, InboxMark] => [key, { occurrence, atMs: nowMs }])
      if (state.inbox && pruned === before && !fresh.length) return
      const firstSeen = fresh.length
        ? { ...pruned.firstSeen, ...Object.fromEntries(fresh) }
        : pruned.firstSeen
      changeTriage(state, { ...pruned, firstSeen })
    },
    { immediate: true },
  )
}

/** Records why items have disappeared. The inbox lists those that were handled today. */
function recordResolutions(store: Store, items: InboxItems): void {
  const { state, inboxEnabled } = store
  const { allInboxItems, sourceOf, triage } = items
  /** The items as they were last seen. Includes items that are missing now, as long as the reason is unknown. */
  let remembered = new Map<string, InboxItem>()
  const forget = () => (remembered = new Map())
  onAppStateReset(state, forget)

  // Returns null if there is nothing to record yet. If the item is missing, the caller then goes
  // on remembering it and tries again at the next change.
  function resolve(old: InboxItem, now: InboxItem | undefined, atMs: number): InboxResolution | null {
    const source = sourceOf(old.key)
    if (!source?.isLoaded(old.key)) return null
    const { kind, occurrence, projectId, title } = old
    // The thread still waits for answers: only some of its requests were answered, or there are new ones.
    const goesOn =
      now && old.source.kind === 'ai' && kind !== 'aiCompletion' && sameOccurrence(occurrence, now.occurrence)
    if (goesOn) return null
    return { occurrence, kind, title, projectId, reason: source.explain?.(old, now) ?? 'resolved', atMs }
  }
  watch(
    [allInboxItems, items.loadedSources, inboxEnabled],
    ([all]) => {
      if (!inboxEnabled.value) return forget()
      const nowMs = Date.now()
      const current = new Map(all.map(item => [item.key, item]))
      const before = triage.value.resolved
      const resolved = { ...before }
      const unexplained: InboxItem[] = []
      for (const old of remembered.values()) {
        const now = current.get(old.key)
        if (now?.occurrence === old.occurrence) continue
        const entry = resolve(old, now, nowMs)
        if (!entry) {
          if (!now) unexplained.push(old)
          continue
        }
        const known = resolved[old.key]
        // An entry made by `markInboxDone` for the same occurrence stays, as `undoInboxDone` looks
        // for its reason.
        const isByHand = known?.reason === 'markedDone' && known.occurrence === old.occurrence
        if (!isByHand) resolved[old.key] = entry
      }
      remembered = new Map([...unexplained, ...all].map(item => [item.key, item]))
      const today = resolutionsOfToday(resolved, nowMs)
      // `resolved` is a fresh copy at each run, so the contents are compared. Comparing by
      // identity would write every time and set off the watcher in `wakeInTime`.
      if (JSON.stringify(today) !== JSON.stringify(before)) changeTriage(state, { resolved: today })
    },
    { immediate: true, flush: 'post' },
  )
}

/** Updates the inbox's time when a snooze, a usage limit or the day ends. */
function wakeInTime(store: Store, items: InboxItems): void {
  const { state, inboxEnabled } = store
  const { allInboxItems, nowMs, triage } = items
  let timer: ReturnType<typeof setTimeout> | undefined

  // Returns the times still ahead at which something ends. A snooze until the next change has no
  // time; it becomes 0 and is filtered out. Times already past must go too, or the timer would
  // fire at once, again and again. The day's end is found by date, since a day can have 23 or 25
  // hours.
  function nextTimes(now: number): number[] {
    const { resolved, snoozed } = triage.value
    const tomorrow = new Date(startOfDay(now))
    tomorrow.setDate(tomorrow.getDate() + 1)
    return [
      ...Object.values(snoozed).map(({ untilMs }) => untilMs ?? 0),
      ...(Object.keys(resolved).length ? [tomorrow.getTime()] : []),
      ...allInboxItems.value.flatMap(({ kind, occurrence }) =>
        kind === 'usageLimit' ? Number(occurrence) : [],
      ),
    ].filter(time => time > now)
  }
  function schedule(): void {
    clearTimeout(timer)
    if (!inboxEnabled.value) return
    const now = Date.now()
    // Without times, `Math.min` gives Infinity and no timer is set. A snooze that ends in 150 s is
    // reached by waits of 60, 60 and 30 s.
    const next = Math.min(...nextTimes(now))
    if (Number.isFinite(next)) timer = setTimeout(wake, Math.min(next - now, LONGEST_WAIT_MS))
  }
  function wake(): void {
    nowMs.value = Date.now()
    const { resolved } = triage.value
    const today = resolutionsOfToday(resolved, nowMs.value)
    if (Object.keys(today).length < Object.keys(resolved).length) changeTriage(state, { resolved: today })
    schedule()
  }
  // A change of the items alone sets the timer anew but leaves `nowMs` as it is, because sources
  // may compute their items from it.
  watch(
    [() => triage.value.snoozed, () => triage.value.resolved, inboxEnabled, allInboxItems],
    ([snoozed, resolved, enabled], [snoozedBefore, resolvedBefore, enabledBefore]) => {
      if (snoozed !== snoozedBefore || resolved !== resolvedBefore || enabled !== enabledBefore)
        nowMs.value = Date.now()
      schedule()
    },
    { immediate: true },
  )
  useEventListener(window, 'focus', wake)
  useEventListener(document, 'visibilitychange', () => document.visibilityState === 'visible' && wake())
  onScopeDispose(() => clearTimeout(timer))
}

/**
 * The watchers also run at once when set up, so the order matters: if the state is ready, old
 * marks are adopted and pruned before resolutions are compared.
 */
export function keepInboxInStep(store: Store, items: InboxItems): void {
  followItems(store, items)
  recordResolutions(store, items)
  wakeInTime(store, items)
}
