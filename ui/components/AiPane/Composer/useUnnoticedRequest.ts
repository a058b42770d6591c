import { useEventListener } from '@vueuse/core'
import { reactive, watch } from 'vue'
import { hasGoneToRequest } from '@/commands/held-keys/answer-or-sentence.ts'
import { hasLedTo } from '@/commands/shortcuts/way-to-request.ts'
import { isAiSessionView, type PageAiSession } from '@/model/ai/page-session.ts'

const REQUEST = '[data-shortcut-scope="aiPendingInput"]'
const findThread = (element: Element | null | undefined) =>
  element?.closest<HTMLElement>('[data-ai-thread-surface]')?.dataset.threadId

/** What somebody was there for as it was asked, or has gone to since. */
const noticed = reactive(new Set<string>())
/** The thread that has the keyboard, and since when. */
let here = { threadId: undefined as string | undefined, since: 0 }
globalThis.document?.addEventListener('focusin', ({ target }) => {
  const threadId = findThread(target as Element)
  if (threadId !== here.threadId) here = { threadId, since: Date.now() }
})
globalThis.window?.addEventListener('focus', () => (here.since = Date.now()))

/**
 * Whether an agent has asked to do something while the person was elsewhere, who may have come back with a message in mind and have
 * written that without looking up. Where the keyboard is put by itself says nothing.
 */
export function useUnnoticedRequest(
  session: () => PageAiSession | undefined,
  thread: () => HTMLElement | null | undefined,
): { isUnnoticed: () => boolean; notice: () => void } {
  const list = (): { requestId: string; createdAtMs?: number }[] => {
    const now = session()
    return [...(now?.pendingPermissions ?? []), ...(isAiSessionView(now) ? now.pendingAgentCalls : [])]
  }
  const notice = () => list().forEach(({ requestId }) => noticed.add(requestId))
  watch(
    () =>
      list()
        .map(({ requestId }) => requestId)
        .join(' '),
    () => {
      if (!document.hasFocus() || !here.threadId || here.threadId !== findThread(thread())) return
      // A thread that was out of sight tells only now what it has asked meanwhile.
      for (const { createdAtMs = Infinity, requestId } of list())
        if (createdAtMs >= here.since) noticed.add(requestId)
    },
  )
  const isRequest = ({ target }: Event) => (target as Element).closest(REQUEST) !== null
  useEventListener(thread, 'pointerdown', event => isRequest(event) && notice(), { capture: true })
  useEventListener(thread, 'focusin', event => isRequest(event) && hasGoneToRequest() && notice())
  return {
    isUnnoticed: () => !hasLedTo(thread()) && list().some(({ requestId }) => !noticed.has(requestId)),
    notice,
  }
}
