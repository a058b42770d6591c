import { computed, type ComputedRef, ref } from 'vue'
import { type ThreadPlaceholder, useShownThread } from '@/components/AiPane/SideChat/useShownThread.ts'

export function useEmbeddedAiSessionPane(source: {
  sessionThreadId: () => string | null
  fallback: () => ThreadPlaceholder
}): {
  embeddedThreadId: ComputedRef<string | null>
  showSession: () => void
  hideSession: () => void
} {
  const asked = ref<string | null>(null)
  const embeddedThreadId = computed(() => (asked.value === source.sessionThreadId() ? asked.value : null))
  useShownThread(() => embeddedThreadId.value, source.fallback)
  return {
    embeddedThreadId,
    showSession: () => void (asked.value = source.sessionThreadId()),
    hideSession: () => void (asked.value = null),
  }
}
