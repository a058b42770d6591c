import { threadIdOfInboxKey } from '@/model/ai/threads/session-keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { type InboxResolution, resolutionsOfToday } from '@/model/inbox/resolutions.ts'
import type { SnoozeOptions } from '@/model/inbox/snooze-presets.ts'
import type { InboxMark, InboxTriageState } from '@/model/inbox/triage-state.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxItems } from './inbox-items.ts'
import { changeTriage } from './triage.ts'

/** Actions on inbox items. Pass the items as they were shown: an item that has changed since then stays in the list. */
export interface InboxTriage {
  markInboxDone: (items: readonly InboxItem[]) => void
  undoInboxDone: (keys: readonly string[]) => void
  /** Hides the items until a certain time. Does nothing if that time has already passed. */
  snoozeInbox: (items: readonly InboxItem[], options: SnoozeOptions) => void
  unsnoozeInbox: (keys: readonly string[]) => void
}

function without<T>(record: Readonly<Record<string, T>>, keys: readonly string[]): Record<string, T> {
  const gone = new Set(keys)
  return Object.fromEntries(Object.entries(record).filter(([key]) => !gone.has(key)))
}
const keysOf = (items: readonly InboxItem[]) => items.map(({ key }) => key)

export function createInboxTriage(store: Velmora, items: InboxItems): InboxTriage {
  const { triage } = items
  const change = (next: Partial<InboxTriageState>) => changeTriage(store.state, next)
  /** Updates the inbox's time and runs an action with it. Does nothing on devices without an inbox. */
  function act(deal: (nowMs: number) => void): void {
    if (store.inboxEnabled.value) deal((items.nowMs.value = Date.now()))
  }
  function stillThere(shown: readonly InboxItem[]): readonly InboxItem[] {
    const present = new Set(keysOf(items.inboxItems.value))
    return shown.filter(({ key }) => present.has(key))
  }
  /**
   * Returns the threads of "finished" items. They also have an unread mark outside of the inbox, which must change with the item.
   */
  const finishedThreads = (chosen: readonly { key: string; kind: string }[]) =>
    chosen.flatMap(({ key, kind }) => (kind === 'aiCompletion' && threadIdOfInboxKey(key)) || [])

  return {
    markInboxDone: shown =>
      act(atMs => {
        const chosen = stillThere(shown)
        const resolved = chosen.map(
          ({ key, kind, occurrence, projectId, title }): [string, InboxResolution] => [
            key,
            { occurrence, kind, title, projectId, reason: 'markedDone', atMs },
          ],
        )
        const done = chosen.map(({ key, occurrence }): [string, InboxMark] => [key, { occurrence, atMs }])
        change({
          resolved: resolutionsOfToday({ ...triage.value.resolved, ...Object.fromEntries(resolved) }, atMs),
          done: { ...triage.value.done, ...Object.fromEntries(done) },
        })
        store.markAiThreadsRead(finishedThreads(chosen))
      }),
    undoInboxDone: keys =>
      act(() => {
        const { done, resolved } = triage.value
        const taken = keys.filter(key => resolved[key]?.reason === 'markedDone')
        change({ done: without(done, keys), resolved: without(resolved, taken) })
        const threads = finishedThreads(taken.map(key => ({ key, kind: resolved[key]!.kind })))
        for (const threadId of threads) store.markAiThreadUnread(threadId)
      }),
    snoozeInbox: (shown, options) =>
      act(nowMs => {
        const untilMs = 'untilMs' in options ? options.untilMs : null
        if (untilMs !== null && !(Number.isFinite(untilMs) && untilMs > nowMs)) return
        const chosen = stillThere(shown)
        const entries = chosen.map(({ key, occurrence }) => [
          key,
          { occurrence, untilMs, untilChange: untilMs === null },
        ])
        const { done, snoozed } = triage.value
        change({
          snoozed: { ...snoozed, ...Object.fromEntries(entries) },
          done: without(done, keysOf(chosen)),
        })
      }),
    unsnoozeInbox: keys => act(() => change({ snoozed: without(triage.value.snoozed, keys) })),
  }
}
