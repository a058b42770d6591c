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

/** Moves the focus to a thread's question or approval as soon as a pane shows it. */
export function requestThreadItemFocus(state: object, threadId: string, requestId: string): void {
  requestOf(state).value = { threadId, requestId }
}

/** Used by the view of a thread. It then focuses requests that are opened from elsewhere, such as a notification. */
export function useThreadItemFocus(
  state: object,
  threadId: () => string,
  navigator: {
    /** The view's items. The request is searched for again whenever they change. */
    items: () => unknown
    /** Focuses a request. Returns false if the view doesn't contain it. */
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
