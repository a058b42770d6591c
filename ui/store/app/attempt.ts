import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'

/** Does something for the person, who is told on the page if it fails. Says whether it went well. */
export async function attempt(
  state: Pick<AppState, 'error'>,
  work: Promise<unknown> | (() => unknown),
): Promise<boolean> {
  try {
    await (typeof work === 'function' ? work() : work)
    return true
  } catch (error) {
    state.error = toErrorMessage(error)
    return false
  }
}
