import { until } from '@vueuse/core'
import type { AppState } from '@/model/app/app-state.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'

/**
 * Repeats a request whose connection was lost, because the user may not look at the phone again. `refresh` runs first, as the
 * request may have been answered meanwhile.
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
