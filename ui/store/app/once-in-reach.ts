import { until } from '@vueuse/core'
import type { AppState } from '@/model/app/app-state.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'

/**
 * Gives an answer again when it was lost on its way: whoever answers and pockets the phone believes that the agent works.
 * `refresh` brings what is known by then, as it may be answered already.
 */
export async function onceInReach(
  state: Pick<AppState, 'backendHealth'>,
  answer: () => Promise<unknown>,
  refresh: () => Promise<unknown>,
): Promise<void> {
  for (;;) {
    try {
      await answer()
      return
    } catch (error) {
      if (!isRequestLost(error)) throw error
    }
    await until(() => state.backendHealth.status).toBe('ready')
    await refresh().catch(() => {})
  }
}
