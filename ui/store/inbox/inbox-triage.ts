import { threadIdOfInboxKey } from '@/model/ai/threads/session-keys.ts'
import type { InboxItem } from '@/model/inbox/inbox-item.ts'
import { type InboxResolution, resolutionsOfToday } from '@/model/inbox/resolutions.ts'
import type { SnoozeOptions } from '@/model/inbox/snooze-presets.ts'
import type { InboxMark, InboxTriageState } from '@/model/inbox/triage-state.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxItems } from './inbox-items.ts'
import { changeTriage } from './triage.ts'

/** What the person does with items, by their keys. */
export interface InboxTriage {
  markInboxDone: (keys: readonly string[]) => void
  undoInboxDone: (keys: readonly string[]) => void
  /** Nothing happens when the time is over already. */
  snoozeInbox: (keys: readonly string[], options: SnoozeOptions) => void
  unsnoozeInbox: (keys: readonly string[]) => void
}

const without = <T>(record: Readonly<Record<string, T>>, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)))

export function createInboxTriage(store: Velmora, items: InboxItems): InboxTriage {
  const { triage } = items
  const change = (next: Partial<InboxTriageState>) => changeTriage(store.state, next)
  /** Of what is still there; it gives the time at which it is done. */
  function withItems(
    keys: readonly string[],
    act: (chosen: readonly InboxItem[], nowMs: number) => void,
  ): void {
    if (!store.inboxEnabled.value) return
    const nowMs = (items.nowMs.value = Date.now())
    act(
      items.inboxItems.value.filter(({ key }) => keys.includes(key)),
      nowMs,
    )
  }
  /** Whether a thread was finished is known by its mark, which other places show as well. */
  const finishedThreads = (chosen: readonly { key: string; kind: string }[]) =>
    chosen.flatMap(({ key, kind }) => (kind === 'aiCompletion' && threadIdOfInboxKey(key)) || [])

  return {
    markInboxDone: keys =>
      withItems(keys, (chosen, atMs) => {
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
      withItems(keys, () => {
        const { done, resolved } = triage.value
        const taken = keys.filter(key => resolved[key]?.reason === 'markedDone')
        change({ done: without(done, keys), resolved: without(resolved, taken) })
        const threads = finishedThreads(taken.map(key => ({ key, kind: resolved[key]!.kind })))
        for (const threadId of threads) store.markAiThreadUnread(threadId)
      }),
    snoozeInbox: (keys, options) =>
      withItems(keys, (chosen, nowMs) => {
        const untilMs = 'untilMs' in options ? options.untilMs : null
        if (untilMs !== null && !(Number.isFinite(untilMs) && untilMs > nowMs)) return
        const entries = chosen.map(({ key, occurrence }) => [
          key,
          { occurrence, untilMs, untilChange: untilMs === null },
        ])
        const { done, snoozed } = triage.value
        change({ snoozed: { ...snoozed, ...Object.fromEntries(entries) }, done: without(done, keys) })
      }),
    unsnoozeInbox: keys => withItems(keys, () => change({ snoozed: without(triage.value.snoozed, keys) })),
  }
}
