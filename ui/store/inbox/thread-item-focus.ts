import { nextTick, type ShallowRef, shallowRef, watch } from 'vue'

interface ItemFocus {
  threadId: string
  requestId: string
}
const requests = new WeakMap<object, ShallowRef<ItemFocus | null>>()
function requestOf(state: object): ShallowRef<ItemFocus | null> {
  const held = requests.get(state) ?? shallowRef(null)
  requests.set(state, held)
  return held
}

/** Leads to what a thread asks, as soon as its pane shows it. */
export function requestThreadItemFocus(state: object, threadId: string, requestId: string): void {
  requestOf(state).value = { threadId, requestId }
}

/** For the view of a thread: goes where somebody was sent who came from elsewhere. */
export function useThreadItemFocus(
  state: object,
  threadId: () => string,
  navigator: {
    /** What can be gone to; whatever changes it may bring the wanted item. */
    items: () => unknown
    /** False when there is no such item. */
    focusRequest: (requestId: string) => boolean
  },
): void {
  const request = requestOf(state)
  watch(
    [request, threadId, navigator.items],
    async () => {
      await nextTick()
      const wanted = request.value
      if (wanted?.threadId === threadId() && navigator.focusRequest(wanted.requestId)) request.value = null
    },
    { immediate: true },
  )
}
