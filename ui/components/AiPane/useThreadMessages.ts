import { useThrottleFn } from '@vueuse/core'
import { nextTick, type ShallowRef, shallowRef, watch } from 'vue'
import { type MessageCache, threadToChatMessages } from '@/model/ai/transcript/chat-messages.ts'
import type { PageAiSession } from '@/model/ai/page-session.ts'
import type { UiMessage } from '@/model/ai/ui-message.ts'

const STREAM_MS = 100
const MAX_STREAM_MS = 1000
/** If an update takes long, the next one waits at least this many times as long. */
const REST = 8

/**
 * The messages to show for a session. While an answer is streamed, they are updated every 100 ms at most, since each update goes
 * through the whole thread. If updates are slow, they are made less often, so that the page stays responsive.
 */
export function useThreadMessages(
  session: () => PageAiSession | undefined,
): Readonly<ShallowRef<readonly UiMessage[]>> {
  const cache: MessageCache = new Map()
  const messages = shallowRef<readonly UiMessage[]>([])
  let interval = STREAM_MS
  function update(): void {
    const shown = session()
    messages.value = shown ? threadToChatMessages(shown, cache) : []
  }
  const updateSoon = useThrottleFn(
    async () => {
      const started = performance.now()
      update()
      await nextTick()
      const took = performance.now() - started
      interval = Math.min(MAX_STREAM_MS, Math.max(STREAM_MS, took * REST))
    },
    () => interval,
    true,
  )
  watch(
    () => {
      const {
        agentRuns,
        dispatchingPrompts,
        mode,
        optimisticSubmittedTurn,
        queuedPrompts,
        status,
        threadId,
        turns,
      } = session() ?? {}
      return [
        threadId,
        status,
        turns?.length,
        turns,
        queuedPrompts,
        mode,
        dispatchingPrompts,
        optimisticSubmittedTurn,
        agentRuns,
      ]
    },
    (now, before) => {
      const isOnlyWritten = now[1] === 'streaming' && [0, 1, 2].every(i => now[i] === before?.[i])
      if (isOnlyWritten) void updateSoon()
      else update()
    },
    { immediate: true },
  )
  return messages
}
