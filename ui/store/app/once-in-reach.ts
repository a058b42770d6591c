import { until } from '@vueuse/core'
import type { AppState } from '@/model/app/app-state.ts'
import { isRequestLost } from '@/platform/remote/lost-request.ts'

/**
 * Sends a request, and repeats it after a reconnection if the connection was lost: the user may have put the phone away.
 * `refresh` runs before each repetition, to learn what has changed meanwhile.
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
