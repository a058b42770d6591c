/*
 * Follows the width of an element and derives the layout from it.
 */
import { useElementSize } from '@vueuse/core'
import { type Ref, ref, watch } from 'vue'
import { type ConversationLayout, conversationLayoutForWidth } from '@/model/pull-requests/pane-view-state.ts'

/** Returns "wide" if the details fit in a column beside the conversation. */
export function useConversationLayout(
  element: Readonly<Ref<HTMLElement | null>>,
): Readonly<Ref<ConversationLayout>> {
  const { width } = useElementSize(element, undefined, { box: 'border-box' })
  const layout = ref<ConversationLayout>('narrow')
  // The current layout goes into the calculation, so the result can depend on it as well as on the
  // width. The immediate run replaces the initial 'narrow' where needed.
  watch(width, now => (layout.value = conversationLayoutForWidth(now, layout.value)), {
    immediate: true,
    flush: 'sync',
  })
  return layout
}
