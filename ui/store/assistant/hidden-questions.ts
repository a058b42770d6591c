import { computed, effectScope, onScopeDispose, shallowReactive, watch, watchEffect } from 'vue'
import { aiInboxKey } from '@/model/ai/threads/session-keys.ts'
import { useToastQueue } from '@/platform/toast-queue.ts'
import { requestReveal } from '../inbox/reveal-requests.ts'
import { useVelmora } from '../useVelmora.ts'

interface Question {
  threadId: string
  requestId: string
  confirmation: { title: string }
}

/** Threads whose view is visible. In several places, a thread may be visible more than once. */
const visible = shallowReactive(new Map<object, string>())

/** Notes that a thread's view shows the assistant's questions, as long as `isVisible` returns true. */
export function noteQuestionPlace(threadId: () => string, isVisible: () => boolean): void {
  const place = {}
  watchEffect(() => {
    if (isVisible()) visible.set(place, threadId())
    else visible.delete(place)
  })
  onScopeDispose(() => visible.delete(place))
}

/** Shows a toast for each question of the assistant that nobody can see, for example because the settings cover its thread. */
export function tellHiddenQuestions(questions: () => Iterable<Question>): void {
  const toasts = useToastQueue()
  const idOf = (requestId: string) => `assistant-asks:${requestId}`
  const threadOf = ({ threadId }: Question) => threadId.replace(/^orvo-companion:/, '')
  async function show(threadId: string): Promise<void> {
    // A phone has pages of its own, and shows the thread there.
    if (requestReveal({ inboxKey: aiInboxKey(threadId) })) return
    const store = useVelmora()
    if (store.state.settingsOpen) await store.closeSettings()
    store.openRailThread(threadId)
  }
  effectScope(true).run(() => {
    const hidden = computed(() => {
      const shown = new Set(visible.values())
      return [...questions()].filter(question => !shown.has(threadOf(question)))
    })
    watch(
      hidden,
      (now, before) => {
        for (const { requestId } of before)
          if (!now.some(question => question.requestId === requestId)) toasts.remove(idOf(requestId))
        for (const question of now) {
          const { confirmation, requestId } = question
          if (before.some(known => known.requestId === requestId)) continue
          toasts.add({
            id: idOf(requestId),
            title: confirmation.title,
            description: 'The assistant waits for your answer.',
            icon: 'i-lucide-triangle-alert',
            color: 'warning',
            duration: 0,
            actions: [{ label: 'Show', color: 'neutral', onClick: () => void show(threadOf(question)) }],
          })
        }
      },
      // The thread's view may become visible in the same moment.
      { flush: 'post' },
    )
  })
}
