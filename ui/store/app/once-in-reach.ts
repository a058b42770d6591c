import { until } from '@vueuse/core'
import type { AppState } from '@/model/app/app-state.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'

/**
 * Asks again for what was lost on its way: whoever answers and pockets the phone believes that the agent works.
 * `refresh` brings what is known by then, as it may be answered already.
 */
export async function onceInReach<T>(
  state: Pick<AppState, 'backendHealth'>,
  ask: () => Promise<T>,
  refresh?: () => Promise<unknown>,
): Promise<T> {
  for (;;) {
    try {
      return await ask()
    } catch (error) {
      if (!isRequestLost(error)) throw error
    }
    await until(() => state.backendHealth.status).toBe('ready')
    await refresh?.().catch(() => {})
  }
}
