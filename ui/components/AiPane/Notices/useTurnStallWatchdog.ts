/*
 * Measures how long a session has been silent and offers to stop the turn or send its prompt
 * again. A watcher resets the clock at each sign of progress, and an interval moves it on. The
 * turn counts as stalled only while nothing else explains the silence. Stop and retry share one
 * busy flag, so they never overlap.
 */
import { until, useIntervalFn } from '@vueuse/core'
import { computed, type ComputedRef, ref, type Ref, watch } from 'vue'
import { isAiSessionView } from '@/model/ai/page-session.ts'
import { withMentionedThreads } from '@/store/ai/prompts/mentioned-threads.ts'
import { readSentTurn } from '@/store/ai/prompts/sent-prompts.ts'
import { useVelmora } from '@/store/useVelmora.ts'

const TICK_MS = 15_000
/**
 * 240 s are 16 ticks of 15 s. As the clock moves only with the ticks, a stall shows up to one tick
 * late, with silentMinutes at 4.
 */
const STALL_MS = 240_000
const STOP_TIMEOUT_MS = 10_000

export interface TurnStallWatchdog {
  stalled: ComputedRef<boolean>
  silentMinutes: ComputedRef<number>
  canRetry: ComputedRef<boolean>
  busy: Ref<boolean>
  stop: () => Promise<void>
  /** Stops the turn and sends its prompt again. */
  retry: () => Promise<void>
}

/** Detects a turn that is running but has shown no progress for minutes. */
export function useTurnStallWatchdog(sessionKey: () => string): TurnStallWatchdog {
  const store = useVelmora()
  const session = computed(() => store.state.aiSessions[sessionKey()])
  const view = computed(() => (isAiSessionView(session.value) ? session.value : null))
  const [heardAt, now, busy] = [ref(Date.now()), ref(Date.now()), ref(false)]
  useIntervalFn(() => (now.value = Date.now()), TICK_MS)
  // Switching to another session also restarts the count, so silence from the previous one isn't
  // carried over.
  watch(
    () => [sessionKey(), view.value?.revision, session.value?.status],
    () => (heardAt.value = now.value = Date.now()),
  )

  const canStall = computed(() => {
    const current = session.value
    if (current?.status !== 'streaming' && current?.status !== 'submitted') return false
    const { pendingPermissions, pendingPlan, pendingQuestions, turns } = current
    // Here the agent waits for the person or the client, so silence is expected.
    if (pendingPermissions.length || pendingQuestions.length || pendingPlan || view.value?.pendingClientTool)
      return false
    // A tool call that is still streaming may be quiet for long, so it doesn't count as a stall.
    const last = turns.findLast(({ role }) => role === 'assistant')
    return !last?.items.some(item => item.kind === 'tool' && item.call.streaming)
  })
  const lastPrompt = computed(() => session.value?.turns.findLast(({ role }) => role === 'user'))

  async function attempt(work: () => Promise<unknown>): Promise<void> {
    // A second call while one is at work is dropped, not queued. The flag is cleared on failure
    // too, and the error reaches the caller.
    if (busy.value) return
    busy.value = true
    try {
      await work()
    } finally {
      busy.value = false
    }
  }
  return {
    busy,
    stalled: computed(() => canStall.value && now.value - heardAt.value >= STALL_MS),
    silentMinutes: computed(() => Math.floor((now.value - heardAt.value) / 60_000)),
    canRetry: computed(() => !!lastPrompt.value?.items.length),
    stop: () => attempt(() => store.stopAiSession(sessionKey())),
    async retry() {
      const prompt = lastPrompt.value
      // Key and prompt are read before the first await, as the pane may show another session by
      // the time the prompt is sent.
      const key = sessionKey()
      if (!prompt) return
      await attempt(async () => {
        await store.stopAiSession(key)
        const isRunning = () =>
          ['streaming', 'submitted', 'cancelling'].includes(store.state.aiSessions[key]?.status ?? '')
        // On timeout this resolves without throwing, so the prompt is sent after 10 s at the
        // latest.
        await until(isRunning).toBe(false, { timeout: STOP_TIMEOUT_MS })
        const { attachments, parts, text } = readSentTurn(prompt)
        const { contexts = [], displaySegments = [], text: displayText } = parts ?? {}
        const all = await withMentionedThreads(contexts, displaySegments)
        await store.sendAiPrompt(key, text, [...attachments], {
          ...(parts && { displaySegments, displayText, historyText: text, contexts: all }),
        })
      })
    },
  }
}
