/*
 * Turns requests to reveal an inbox item into navigation in the mobile layout. The registered
 * handler only stores the target, and a watcher routes it once the app state is ready and the
 * navigation is hydrated, so an early request waits instead of getting lost. A thread then leads
 * to the assistant, the agents or the "more" tab, depending on its purpose and on what the
 * settings permit.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { isAssistantThreadPurpose } from '@/model/ai/threads/thread-purposes.ts'
import { toErrorMessage } from '@shared/errors.ts'
import { canUseAppAiAssistant } from '@/store/assistant/assistant-access.ts'
import { registerRevealHandler, type RevealTarget } from '@/store/inbox/reveal-requests.ts'
import { requestThreadItemFocus } from '@/store/inbox/thread-item-focus.ts'
import { useMobileNavigation } from '@/store/mobile/mobile-navigation.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useMobileThreadSubPage } from './Agents/useMobileThreadSubPage.ts'

export function useMobileRevealRouting(): void {
  const store = useVelmora()
  const { state } = store
  const { hydrated, openMorePanel, setActiveTab } = useMobileNavigation()
  const { openThreadSubPage } = useMobileThreadSubPage()
  const waiting = shallowRef<RevealTarget | null>(null)

  async function showThread(threadId: string, requestId?: string): Promise<void> {
    // Requested before the checks below, so the focus is set even if the person ends up on the
    // "more" tab.
    if (requestId) requestThreadItemFocus(state, threadId, requestId)
    if (isAssistantThreadPurpose(store.getAiThreadSummary(threadId)?.purpose)) {
      if (!canUseAppAiAssistant(state.settings)) return setActiveTab('more')
      store.openRailThread(threadId)
      return setActiveTab('orvo')
    }
    if (!hasRemoteControlPermission(state.settings, 'allowAiSessions')) return setActiveTab('more')
    setActiveTab('agents')
    try {
      if (!(await openThreadSubPage(threadId, { answer: !!requestId }))) state.error = 'Thread unavailable'
    } catch (error) {
      state.error = toErrorMessage(error)
    }
  }
  function reveal({ inboxKey, requestId }: RevealTarget): void {
    // Everything after the first colon is the thread ID: `ai:a:b` gives `a:b`. Other keys leave
    // `threadId` undefined.
    const [, threadId] = /^(?:ai|notify):(.+)$/s.exec(inboxKey) ?? []
    if (threadId) void showThread(threadId, requestId)
    else if (inboxKey.startsWith('pr:')) openMorePanel('pullRequests')
    else setActiveTab(hasRemoteControlPermission(state.settings, 'allowAiSessions') ? 'agents' : 'more')
  }
  onScopeDispose(
    registerRevealHandler(target => {
      // There is one slot, so a newer target replaces one that is still waiting.
      waiting.value = target
      return true
    }),
  )
  watch(
    () => (state.ready && hydrated.value ? waiting.value : null),
    target => {
      if (!target) return
      // Emptied before routing. Otherwise, revealing the same target object again would not count
      // as a change.
      waiting.value = null
      reveal(target)
    },
    { immediate: true },
  )
}
