import type {
  PendingAgentCall,
  PendingPermission,
  PendingPlan,
  PendingQuestion,
} from '@shared/ai/session-records.ts'
import { computed, type ComputedRef, ref, type Ref, shallowRef, watch } from 'vue'
import {
  type AttentionItem,
  attentionRequestIds,
  listAttentionItems,
} from '@/model/ai/requests/attention-items.ts'

export interface AttentionNav {
  position: { index: number; total: number }
  onNext: () => void
  onPrevious: () => void
}
export interface AttentionItems {
  item: ComputedRef<AttentionItem | null>
  requestId: ComputedRef<string | undefined>
  nav: ComputedRef<AttentionNav>
  questionFocus: Ref<{ requestId: string } | null>
  clearQuestionFocus: () => void
  setShownQuestionRequest: (requestId: string) => void
  /** Shows the item that contains the request. Returns false if no item does. */
  focusRequest: (requestId: string) => boolean
}

const identify = (item: AttentionItem) =>
  item.kind === 'question' ? item.kind : attentionRequestIds(item)[0]

export function useAttentionItems(pending: {
  permissions: () => readonly PendingPermission[]
  plan: () => PendingPlan | null
  questions: () => readonly PendingQuestion[]
  agentCalls?: () => readonly PendingAgentCall[]
  /** Whether the shown request has the focus. The person may be typing there. */
  isTaken?: () => boolean
}): AttentionItems {
  const wanted = ref(0)
  const shownQuestion = ref<string | null>(null)
  const questionFocus = shallowRef<{ requestId: string } | null>(null)

  const items = computed(() =>
    listAttentionItems({
      permissions: pending.permissions(),
      plan: pending.plan(),
      questions: pending.questions(),
      agentCalls: pending.agentCalls?.() ?? [],
    }),
  )
  const clamp = (place: number) => Math.max(0, Math.min(place, items.value.length - 1))
  // When an item is answered and disappears, the next one takes its place.
  const place = computed(() => clamp(wanted.value))
  const item = computed(() => items.value[place.value] ?? null)
  // When items are added or removed before the shown one, stay at that if the person navigated to it or has the focus in it.
  watch(
    items,
    (now, before) => {
      const shown = before[Math.min(wanted.value, before.length - 1)]
      const at = shown ? now.findIndex(other => identify(other) === identify(shown)) : -1
      if (at >= 0 && (wanted.value > 0 || pending.isTaken?.())) wanted.value = at
    },
    { flush: 'sync' },
  )
  const step = (by: number) => {
    wanted.value = clamp(place.value + by)
  }
  return {
    item,
    requestId: computed(() => {
      const ids = item.value ? attentionRequestIds(item.value) : []
      return ids.find(id => id === shownQuestion.value) ?? ids[0]
    }),
    nav: computed(() => ({
      position: { index: place.value + 1, total: Math.max(1, items.value.length) },
      onNext: () => step(1),
      onPrevious: () => step(-1),
    })),
    questionFocus,
    clearQuestionFocus: () => (questionFocus.value = null),
    setShownQuestionRequest: id => (shownQuestion.value = id),
    focusRequest(requestId) {
      const found = items.value.findIndex(other => attentionRequestIds(other).includes(requestId))
      const target = items.value[found]
      if (!target) return false
      wanted.value = found
      if (target.kind === 'question') {
        shownQuestion.value = requestId
        questionFocus.value = { requestId }
      }
      return true
    },
  }
}
