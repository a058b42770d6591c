import { computed, nextTick, watch } from 'vue'
import { usePaneScope } from '@/components/Workspace/Panes/pane-scope.ts'
import { markedUnreadThreads } from '@/store/ai/thread-summaries.ts'
import { useWindowInUse } from '@/platform/window-in-use.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { TranscriptScroll } from './Transcript/useTranscriptScroll.ts'
import type { AiThreadSession } from './useAiThreadSession.ts'

/** Takes what a person sees of a thread as read, and shows them the newest when they come back. */
export function useThreadReading(options: {
  thread: AiThreadSession
  threadId: () => string
  isPaneActive: () => boolean
  scroll: Pick<TranscriptScroll, 'isPinned' | 'scrollRef' | 'scrollToBottom'>
}): void {
  const { isPaneActive, scroll, threadId } = options
  const { dataVisible, session, sessionKey } = options.thread
  const store = useVelmora()
  const isEmbedded = usePaneScope()?.host.kind === 'embedded'

  // What the person sees is no longer new, unless they want to come back to it.
  const isSeen = computed(() => dataVisible.value && isPaneActive())
  // So may those who only go through what waits; who works there, at the thread's end, has read it.
  const isRead = computed(() => isSeen.value && (!isEmbedded || scroll.isPinned.value))
  function markRead(): void {
    markedUnreadThreads.delete(threadId())
    if (session.value?.unreadBadge) store.clearAiSessionBadge(sessionKey.value)
  }
  watch([isRead, sessionKey], () => isRead.value && markRead(), { immediate: true })
  // Whoever comes back sees the newest, unless they had scrolled to what they write about now; a press in the transcript is
  // about what is read there.
  watch(
    isSeen,
    async seen => {
      await nextTick()
      const isReading = !scroll.isPinned.value || scroll.scrollRef.value?.matches(':active')
      if (seen && dataVisible.value && !isReading) scroll.scrollToBottom()
    },
    { immediate: true },
  )
  const isWindowInUse = useWindowInUse()
  watch(
    () => {
      const { archived, unreadBadge } = session.value ?? {}
      // An answer is read beside the pane at work as well, but not from another program; a question wants somebody to come.
      const isBeside = isEmbedded ? isRead.value : dataVisible.value
      const isNoticed = unreadBadge === 'completion' ? isBeside && isWindowInUse.value : isRead.value
      return !!unreadBadge && isNoticed && !archived && !markedUnreadThreads.has(threadId())
    },
    isNoticed => isNoticed && markRead(),
  )
}
