/*
 * Opens the row of an agent on the phone, or allows its pending request once. Opening leads either
 * to the "orvo" tab or to the thread's own page. Allowing looks the request up again in the shared
 * state and answers only if it is still the one in the row.
 */
import { aiThreadSessionKey } from '@/model/ai/threads/session-keys.ts'
import { canAllowOnceInline, type MobileAgentRowModel } from '@/model/mobile/agent-groups.ts'
import { attempt } from '@/store/app/attempt.ts'
import { onceInReach } from '@/store/app/once-in-reach.ts'
import { useMobileNavigation } from '@/store/mobile/mobile-navigation.ts'
import { hasRemoteControlPermission } from '@/store/mobile/remote-permissions.ts'
import { useVelmora } from '@/store/useVelmora.ts'
import { useMobileThreadSubPage } from './useMobileThreadSubPage.ts'

export function useMobileAgentActions(): {
  canAllowOnce: (row: MobileAgentRowModel) => boolean
  open: (row: MobileAgentRowModel, answer?: boolean) => void
  allowOnce: (row: MobileAgentRowModel) => Promise<boolean>
} {
  const store = useVelmora()
  const { state } = store
  const { setActiveTab } = useMobileNavigation()
  const { openThreadSubPage } = useMobileThreadSubPage()
  const canAllowOnce = ({ pending }: MobileAgentRowModel) =>
    canAllowOnceInline(pending) && hasRemoteControlPermission(state.settings, 'allowAiGrantPermissions')
  return {
    canAllowOnce,
    // `answer` matters only for the thread's own page. The other branch ignores it.
    open({ orvo, summary: { threadId } }, answer = false) {
      if (!orvo) return void attempt(state, openThreadSubPage(threadId, { answer }))
      store.openRailThread(threadId)
      setActiveTab('orvo')
    },
    async allowOnce(row) {
      const { pending, summary } = row
      async function answer(): Promise<void> {
        // The row may be outdated. Allow only the request that it shows, not a newer one.
        const now = state.aiThreadSummaries[summary.threadId]?.pending.find(
          ({ requestId }) => requestId === pending?.requestId,
        )
        // The key and the option are compared too, so a request that kept its id but offers
        // another option isn't answered.
        const isSame = now && now.key === pending?.key && now.allowOnceOptionId === pending.allowOnceOptionId
        // The permission is checked again, since the settings may have changed after the row was
        // drawn. If anything differs, this ends quietly without a response.
        if (!isSame || !canAllowOnce(row) || !canAllowOnceInline(now)) return
        const key = aiThreadSessionKey(summary.threadId)
        await store.respondPermission(key, now.allowOnceOptionId!, now.requestId)
      }
      return attempt(state, onceInReach(state, answer, store.loadAiThreadSummaries))
    },
  }
}
