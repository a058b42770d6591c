import { toErrorMessage } from '@shared/errors.ts'
import type { AppState } from '@/model/app/app-state.ts'

/**
 * Runs an action for the user and shows an error if it fails. The message may appear late, so `failure` names the action. Returns
 * whether the action succeeded.
 */
export async function attempt(
  state: Pick<AppState, 'error'>,
  work: Promise<unknown> | (() => unknown),
  failure = '',
): Promise<boolean> {
  try {
    await (typeof work === 'function' ? work() : work)
    // The action has succeeded this time, so its earlier error is removed.
    if (failure && state.error.startsWith(failure)) state.error = ''
    return true
  } catch (error) {
    state.error = `${failure} ${toErrorMessage(error)}`.trim()
    return false
  }
}
