/*
 * Offers the chat state of a pane as two writable refs, open and size, which read one shared
 * normalized value and write through the store.
 */
import type { LayoutLeaf } from '@shared/workspace/layout-types.ts'
import { computed, type WritableComputedRef } from 'vue'
import { normalizeChatState, type PullRequestChatState } from '@/model/pull-requests/pane-view-state.ts'
import { useVelmora } from '@/store/useVelmora.ts'

export function usePullRequestChatState(pane: () => LayoutLeaf): {
  [Field in keyof PullRequestChatState]: WritableComputedRef<PullRequestChatState[Field]>
} {
  const store = useVelmora()
  const chat = computed(() => normalizeChatState(pane()))
  const field = <Field extends keyof PullRequestChatState>(name: Field) =>
    computed<PullRequestChatState[Field]>({
      get: () => chat.value[name],
      // The store receives the whole chat object, so a change of open also sends the current size.
      set: value => store.setPullRequestChat(pane().id, { ...chat.value, [name]: value }),
    })
  return { open: field('open'), size: field('size') }
}
