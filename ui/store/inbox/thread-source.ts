import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { computed, shallowRef, watch } from 'vue'
import type { InboxItem, UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import type { AppState } from '@/model/app/app-state.ts'
import { resolveThreadReason } from '@/model/inbox/resolutions.ts'
import { buildThreadInboxItems, hasInboxItems } from '@/model/inbox/thread-items.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { computedEach } from '../app/computed-each.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxSource } from './inbox-source.ts'

/** Whether the item's thread has unsent text or files. Undefined if its session isn't loaded. */
export function hasUnsentWords({ aiSessions }: AppState, { source }: InboxItem): boolean | undefined {
  const session = source.kind === 'ai' ? aiSessions[source.sessionKey] : undefined
  if (!session?.composer) return undefined
  const { composer, pendingAttachments } = session
  return !!composer.text.trim() || composer.attachments.length > 0 || !!pendingAttachments?.length
}

export interface ThreadSource extends InboxSource {
  /** Keeps the item in the inbox until the message that is being written is sent or deleted. */
  keepWritten: (item: InboxItem) => void
}

export function createThreadSource(store: Velmora): ThreadSource {
  const { state } = store
  // Busy agents update their summary many times a second, but that rarely changes an inbox item.
  const isTelling = computedEach(hasInboxItems)
  /** Threads that have inbox items. They are only a few of possibly thousands. */
  const threads = computed(() => Object.values(state.aiThreadSummaries).filter(isTelling))
  const itemsOf = computedEach((thread: AiThreadSummary) =>
    buildThreadInboxItems(thread, () => store.getProjectIdForCwd(thread.projectRootPath ?? thread.cwd)),
  )
  /** Items with unsent messages, by key. Each is stored as it was when the writing began. */
  const written = shallowRef<ReadonlyMap<string, InboxItem>>(new Map())
  watch(
    () => [...written.value.values()].filter(item => hasUnsentWords(state, item) === false),
    sent => {
      if (!sent.length) return
      written.value = new Map([...written.value].filter(([, item]) => !sent.includes(item)))
    },
  )
  function writtenItems(others: readonly UndatedInboxItem[]): UndatedInboxItem[] {
    const isThere = ({ key, source }: InboxItem) =>
      source.kind === 'ai' &&
      state.aiThreadSummaries[source.threadId]?.archived === false &&
      !others.some(other => other.key === key)
    return [...written.value.values()].filter(isThere)
  }
  const items = computed<readonly UndatedInboxItem[]>(before => {
    const telling = threads.value.flatMap(itemsOf)
    return keepEqualItems(before, [...telling, ...writtenItems(telling)])
  })
  return {
    keepWritten(item) {
      const kept = { ...item, kind: 'aiCompletion', bucket: 'update', subtitle: 'Unsent message' } as const
      written.value = new Map([...written.value, [item.key, kept]])
    },
    prefixes: ['ai:', 'notify:'],
    items: () => items.value,
    isLoaded: () => store.areAiThreadsComplete.value,
    explain(item, replacement) {
      // Read from the summary, because the session may have been released with its pane.
      const summary = item.source.kind === 'ai' ? state.aiThreadSummaries[item.source.threadId] : undefined
      const latest = summary?.lastPendingInputResolution
      return resolveThreadReason(item, {
        replacement,
        // An archived thread counts as unknown, because archiving it doesn't answer its question.
        isKnown: !!summary && !summary.archived,
        wentOn: !summary || summary.busy || summary.archived,
        answers: latest ? [latest] : [],
      })
    },
  }
}
