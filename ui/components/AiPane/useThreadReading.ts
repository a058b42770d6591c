import { computed, nextTick, watch } from 'vue'
import { usePaneScope } from '@/components/Common/Panes/pane-scope.ts'
import { markedUnreadThreads } from '@/store/ai/thread-summaries.ts'
import { useWindowInUse } from '@/platform/window-in-use.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import type { TranscriptScroll } from './Transcript/useTranscriptScroll.ts'
import type { AiThreadSession } from './useAiThreadSession.ts'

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

  const isSeen = computed(() => dataVisible.value && isPaneActive())
  // A thread that is shown in a pane counts as read. In a preview beside a list, the person must have seen its end.
  const isRead = computed(() => isSeen.value && (!isEmbedded || scroll.isPinned.value))
  function markRead(): void {
    markedUnreadThreads.delete(threadId())
    if (session.value?.unreadBadge) store.clearAiSessionBadge(sessionKey.value)
  }
  watch([isRead, sessionKey], () => isRead.value && markRead(), { immediate: true })
  // When a thread is shown, scroll to its end, unless the person had scrolled up or is pressing something in the transcript.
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
      // A finished answer counts as read if it is visible and the window has the focus. Questions and errors count only if their
      // pane is active as well.
      const isBeside = isEmbedded ? isRead.value : dataVisible.value
      const isNoticed = unreadBadge === 'completion' ? isBeside && isWindowInUse.value : isRead.value
      return !!unreadBadge && isNoticed && !archived && !markedUnreadThreads.has(threadId())
    },
    isNoticed => isNoticed && markRead(),
  )
}
