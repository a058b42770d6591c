import type { AiThreadSummary } from '@shared/ai/thread-summary.ts'
import { computed } from 'vue'
import type { UndatedInboxItem } from '@/model/inbox/inbox-item.ts'
import { resolveThreadReason } from '@/model/inbox/resolutions.ts'
import { buildThreadInboxItems, hasInboxItems } from '@/model/inbox/thread-items.ts'
import { keepEqualItems } from '@/model/inbox/keep-equal-items.ts'
import { computedEach } from '../app/computed-each.ts'
import type { Velmora } from '../store-slices.ts'
import type { InboxSource } from './inbox-source.ts'

/** What threads ask, what they have finished, and what their agents tell. */
export function createThreadSource(store: Velmora): InboxSource {
  const { state } = store
  // An agent at work tells of its thread many times a second; hardly ever does that change anything here.
  const isTelling = computedEach(hasInboxItems)
  /** Of thousands of threads, the few that have something to tell. */
  const threads = computed(() => Object.values(state.aiThreadSummaries).filter(isTelling))
  const itemsOf = computedEach((thread: AiThreadSummary) =>
    buildThreadInboxItems(thread, () => store.getProjectIdForCwd(thread.projectRootPath ?? thread.cwd)),
  )
  const items = computed<readonly UndatedInboxItem[]>(before =>
    keepEqualItems(before, threads.value.flatMap(itemsOf)),
  )
  return {
    prefixes: ['ai:', 'notify:'],
    items: () => items.value,
    isLoaded: () => store.areAiThreadsComplete.value,
    explain(item, replacement) {
      // Its session may be gone with the pane that showed it.
      const summary = item.source.kind === 'ai' ? state.aiThreadSummaries[item.source.threadId] : undefined
      const latest = summary?.lastPendingInputResolution
      return resolveThreadReason(item, {
        replacement,
        // What an archived thread asks isn't answered by that.
        isKnown: !!summary && !summary.archived,
        wentOn: !summary || summary.busy || summary.archived,
        answers: latest ? [latest] : [],
      })
    },
  }
}
