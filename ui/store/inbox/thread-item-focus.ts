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

/** Moves the focus to a thread's request as soon as its pane shows it. */
export function requestThreadItemFocus(state: object, threadId: string, requestId: string): void {
  requestOf(state).value = { threadId, requestId }
}

/** Lets the view of a thread focus requests that were opened from elsewhere. */
export function useThreadItemFocus(
  state: object,
  threadId: () => string,
  navigator: {
    /** The view's items; the request is searched again whenever they change. */
    items: () => unknown
    /** False if the view doesn't contain the request. */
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
